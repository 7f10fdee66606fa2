import { existsSync } from 'node:fs';
import { join } from 'node:path';
import cookie from '@fastify/cookie';
import cors from '@fastify/cors';
import multipart from '@fastify/multipart';
import staticFiles from '@fastify/static';
import fastify, { type FastifyInstance, type FastifyRequest } from 'fastify';
import { v4 as randomId } from 'uuid';
import { Body } from './bodies.ts';
import { identifyRequest, lineOf } from './callers.ts';
import { answerCall, sendFile } from './calls.ts';
import { readInTurns, watchConnections } from './connections.ts';
import { refuse } from './failures.ts';
import { fail, Fault, Faults } from './faults.ts';
import { FileAnswer, registered, serviceBase as base } from './handle.ts';
import { findMailAttachment, outboxPage, requireOutboxKey } from './outbox.ts';
import { protocols, userAgentOf } from './protocols.ts';
import { notFound, Refusal } from './refusal.ts';
import type { Service } from './service.ts';
import { isOverfull, largestBodyOf, usualBody } from './sizes.ts';
import { myShortTurn } from './turns.ts';
import { readInput } from './validation.ts';
import { follow, type Visit } from './visits.ts';

export type ServerSettings = {
  service: Service;
  /** The built page; without it only the service answers, as beside a development server. */
  pageFolder?: string;
  /** Origins beside its own and "app:" whose pages may call, such as the desktop window's stand-in. */
  origins?: string[];
  /** Lets tests order faults and checks every answer against its contract. */
  test?: boolean;
};

export async function createServer({ service, pageFolder, origins = [], test = false }: ServerSettings) {
  const app = fastify({
    genReqId: () => randomId(),
    // Contracts say where more may come, and protocols name their own limit.
    bodyLimit: usualBody,
    // Browsers keep idle connections open for a minute; stopping doesn't wait for them.
    forceCloseConnections: true,
    routerOptions: { maxParamLength: 500 },
    frameworkErrors: (error, request, reply) => refuse(service, error, request, reply)
  });
  app.setErrorHandler((error, request, reply) => refuse(service, error, request, reply));
  await app.register(cookie);
  watchConnections(app.server);
  app.addHook('onRequest', (request) => {
    const line = lineOf(service, request);
    readInTurns(request.raw.socket, line);
    // Whoever sends hundreds of files can look at others meanwhile.
    return myShortTurn(request.method === 'GET' ? { ...line, line: `${line.line} reads` } : line);
  });
  await app.register(multipart);
  app.addHook('preParsing', (request, _reply, payload, done) =>
    done(null, request.method === 'GET' ? payload : new Body(service, request))
  );
  const parseJson = app.getDefaultJsonParser('error', 'error');
  app.addContentTypeParser<string>('application/json', { parseAs: 'string' }, (request, text, done) => {
    if (!isOverfull(text)) return parseJson(request, text, done);
    done(Object.assign(new Error('This request holds too many values'), { statusCode: 413 }), undefined);
  });
  app.addContentTypeParser('application/timestamp-query', { parseAs: 'buffer' }, (_request, body, done) =>
    done(null, body)
  );

  service.pageOrigins.push(...origins);
  await guardOrigins(app, origins);
  addCalls(app, service, test);
  addOutbox(app, service);
  for (const protocol of protocols) await app.register(async (own) => protocol(own, service));
  await addPage(app, pageFolder);
  return app;
}

/** A strange page must not act with the user's cookies, nor reach this service by a name of its own. */
async function guardOrigins(app: FastifyInstance, origins: string[]) {
  const isWelcome = (request: FastifyRequest) => {
    const { origin, host = '' } = request.headers;
    if (!origin) return true;
    return origin.startsWith('app://') || origins.includes(origin) || URL.parse(origin)?.host === host;
  };
  await app.register(cors, {
    delegator: (request, done) =>
      done(null, {
        origin: isWelcome(request),
        credentials: true,
        methods: ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'],
        allowedHeaders: [
          ...['Authorization', 'Content-Type', 'company_id', 'dir'],
          ...['X-Device-Fingerprint', 'X-App-Version']
        ],
        exposedHeaders: [
          'Content-Disposition',
          'x-request-id',
          'x-velmora-error-report',
          'x-velmora-error-fingerprint',
          'Retry-After'
        ],
        maxAge: 600
      })
  });
  app.addHook('onRequest', (request, reply, done) => {
    void reply.headers({
      'x-request-id': request.id,
      'X-Content-Type-Options': 'nosniff',
      'Referrer-Policy': 'strict-origin-when-cross-origin',
      'Content-Security-Policy': "frame-ancestors 'self'"
    });
    const welcome = isWelcome(request) && isLocalName(request.headers.host ?? '');
    done(welcome ? undefined : new Refusal(403, 'ORIGIN_REFUSED', 'This page may not call the service'));
  });
}

/** A call under a foreign name comes from a page that has bent its own name to this machine. */
function isLocalName(host: string) {
  const name = host.replace(/:\d+$/, '');
  return name === 'localhost' || name === '127.0.0.1' || name === '[::1]' || name === '';
}

/** Everything that features have registered by now. */
function addCalls(app: FastifyInstance, service: Service, test: boolean) {
  const faults = new Faults();
  if (test) {
    app.post(`${base}/test/faults`, (request) => {
      faults.order(readInput(Fault, request.body, 'body') as Fault);
      return {};
    });
    app.delete(`${base}/test/faults`, () => {
      faults.clear();
      return {};
    });
  }
  for (const entry of registered) {
    const bodyLimit = largestBodyOf(entry.endpoint);
    app.route({
      method: entry.endpoint.method,
      url: base + entry.endpoint.path,
      bodyLimit,
      // Larger bodies aren't even read before it is known who sends them.
      onRequest: async (request) => {
        if (bodyLimit > usualBody) identifyRequest(service, request, new Date().toISOString());
      },
      onSend: test ? (request) => faults.holdBack(request) : undefined,
      handler: async (request, reply) => {
        const visit: Visit = {
          endpoint: entry.endpoint,
          requestId: request.id,
          at: new Date().toISOString(),
          params: request.params as Record<string, string>,
          ip: request.ip,
          userAgent: userAgentOf(request)
        };
        follow(service.db, visit, reply.raw);
        try {
          const fault = test ? faults.take(request) : undefined;
          if (fault) await fail(fault);
          const answer = await service.files.storeDuring((storeFile) =>
            answerCall(service, entry, request, reply, { storeFile, visit, checkAnswers: test })
          );
          if (fault?.kind === 'lost-answer') return reply.hijack().raw.destroy();
          return answer;
        } catch (error) {
          visit.error = error;
          return refuse(service, error, request, reply, visit);
        }
      }
    });
  }
  app.get(`${base}/health`, () => ({ ok: true }));
}

function addOutbox(app: FastifyInstance, service: Service) {
  type Keyed = { Querystring: { key?: string }; Params: { mailId: string; index: string } };
  app.get<Keyed>('/outbox', ({ query }, reply) => {
    requireOutboxKey(service.db, query.key);
    return reply.type('text/html; charset=utf-8').send(outboxPage(service.db));
  });
  app.get<Keyed>('/outbox/:mailId/:index', ({ query, params }, reply) => {
    requireOutboxKey(service.db, query.key);
    const file = findMailAttachment(service.db, params.mailId, Number(params.index));
    if (!file) throw notFound('This attachment');
    return sendFile(service, reply, new FileAnswer(file.name, file.type, { hash: file.hash }));
  });
}

/** The page finds its way by itself, so each of its addresses answers the same file. */
async function addPage(app: FastifyInstance, pageFolder: string | undefined) {
  app.setNotFoundHandler((request, reply) => {
    const [path = ''] = request.url.split('?');
    // Sealed links, such as "/evidence/{id}.{signature}", have a point as files do, but no such short ending.
    const isFile = /\.[a-z0-9]{1,12}$/i.test(path);
    const isPage = request.method === 'GET' && !path.startsWith(base) && !isFile;
    if (isPage && pageFolder && existsSync(join(pageFolder, 'index.html'))) {
      return reply.header('Cache-Control', 'no-cache').sendFile('index.html');
    }
    return reply.status(404).send({ error: `There is nothing at ${path}`, code: 'NOT_FOUND' });
  });
  if (!pageFolder || !existsSync(pageFolder)) return;
  await app.register(staticFiles, {
    root: pageFolder,
    preCompressed: true,
    wildcard: false,
    setHeaders: (reply, path) =>
      reply.header(
        'Cache-Control',
        path.includes('immutable') ? 'public, max-age=31536000, immutable' : 'no-cache'
      )
  });
}
