import { Readable } from 'node:stream';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { FastifyReply, FastifyRequest } from 'fastify';
import { Bytes, familyAccess, type Endpoint } from '#contract/endpoint.ts';
import {
  findCompanyAccess,
  holdsAny,
  noteActivity,
  userIdOf,
  type Caller,
  type CompanyAccess
} from './access.ts';
import { writeAudit } from './audit.ts';
import { identifyRequest, lineOf } from './callers.ts';
import { admitClient } from './clients.ts';
import { emit } from './events.ts';
import type { StoreFile } from './files.ts';
import { readForm } from './forms.ts';
import {
  FileAnswer,
  findNamedCompany,
  type Call,
  type ChangeInParts,
  type CookieOptions,
  type Registered,
  largestUpload
} from './handle.ts';
import { admitKey, countEndedKey, countKeyCall } from './keys.ts';
import { Repetition, runOnce } from './operations.ts';
import { isLong, writeRows } from './pieces.ts';
import { inLineOf } from './places.ts';
import { forbidden, notFound, Refusal } from './refusal.ts';
import { readRange } from './ranges.ts';
import type { Service } from './service.ts';
import { subjectOf } from './subjects.ts';
import { myTurn } from './turns.ts';
import { findAnswerFault, readInput } from './validation.ts';
import type { Visit } from './visits.ts';

/** Others wait for a part, so it ends after some milliseconds, or with as many as these usually take. */
const partMilliseconds = 10;
const partSize = 25;

/** Who calls, whether he may, what he sends: all is known and checked before a feature's handler runs. */
export async function answerCall(
  service: Service,
  { endpoint, handler, slow }: Registered,
  request: FastifyRequest,
  reply: FastifyReply,
  { storeFile, visit, checkAnswers }: { storeFile: StoreFile; visit: Visit; checkAnswers: boolean }
) {
  const isHeavy = slow || endpoint.method !== 'GET';
  const line = lineOf(service, request);
  // A body was read in its sender's turn.
  if (isHeavy && request.body === undefined) await myTurn(line);
  const now = (visit.at = new Date().toISOString());
  const { params } = visit;
  // The router takes "/notes/" for a note without an id.
  if (Object.values(params).includes('')) throw notFound('This record');
  if (endpoint.access.kind !== 'anyone') admitClient(service.db, request.headers['x-app-version']);
  let caller: Caller | undefined;
  try {
    if (endpoint.access.kind !== 'anyone')
      caller = { ...identifyRequest(service, request, now), needs: familyAccess(endpoint) };
  } catch (error) {
    countEndedKey({ db: service.db, authorization: request.headers.authorization, endpoint, now }, reply.raw);
    throw error;
  }
  visit.caller = caller;
  visit.userId = caller && userIdOf(caller);
  if (caller?.kind === 'person') noteActivity(service.db, caller.sessionId, now);
  if (caller?.kind === 'key') {
    const use = { db: service.db, key: caller, endpoint, ip: request.ip, now };
    countKeyCall(use, reply.raw);
    admitKey(use);
  }
  const company = admit(service, endpoint, request, visit);

  const form = endpoint.files
    ? await readForm(service, storeFile, request, endpoint, largestUpload(endpoint, service.db, params))
    : undefined;
  const body = endpoint.body === Bytes ? request.body : readBody(endpoint, form?.fields, request.body);
  visit.body = body;

  const call = {
    service,
    db: service.db,
    now,
    params,
    query: endpoint.query ? readInput(endpoint.query, request.query, 'query') : {},
    body,
    uploads: form?.uploads ?? [],
    storeFile,
    caller,
    company,
    get user() {
      if (caller?.kind === 'key') throw new Refusal(403, 'PERSON_REQUIRED', 'An API key can not do this');
      return caller?.user;
    },
    device: { id: deviceIdOf(request), ip: visit.ip, userAgent: visit.userAgent },
    headers: request.headers,
    cookies: request.cookies,
    setCookie: (name: string, value: string | null, options?: CookieOptions) =>
      setCookie(request, reply, name, value, options),
    emit: (name, data) => emit(service.db, name, data),
    actedFor: (userId: string | undefined, companyId?: string, subject?: string, nodeId?: number) => {
      visit.userId = userId;
      visit.companyId = companyId ?? visit.companyId;
      visit.subject = subject ?? visit.subject;
      if (nodeId) visit.nodeIds = [nodeId];
    },
    notDoneYet: () => {
      visit.isUnfinished = true;
    }
  } as Call;

  const change = <Value>(work: () => Value) =>
    service.db.transaction(() => {
      if (endpoint.audit !== false) Object.assign(visit, subjectOf(endpoint, call));
      const result = runOnce(endpoint, call, work);
      if (endpoint.audit !== false) visit.auditId = writeAudit(endpoint, call, visit);
      return result;
    });

  /** Of the whole call, in however many stages it is done. */
  let parts = 0;
  const changeInParts: ChangeInParts = async (items, work) => {
    type Done = { answers: ReturnType<typeof work>[]; count: number };
    const answers: Done['answers'] = [];
    const changeSome = (left: typeof items): Done => {
      const some: Done['answers'] = [];
      const begin = performance.now();
      let count = 0;
      // One item may take as long as hundreds of others.
      for (let next = 1; next > 0 && performance.now() - begin < partMilliseconds;) {
        some.push(work(left.slice(count, count + next)));
        count += next;
        next = Math.min(2 * next, partSize - count, left.length - count);
      }
      return { answers: some, count };
    };
    for (let start = 0; start < items.length;) {
      const number = parts++;
      if (number > 0) await nextTurn();
      const left = items.slice(start, start + partSize);
      const changePart = () => {
        if (number === 0 && endpoint.audit !== false) {
          Object.assign(visit, subjectOf(endpoint, call));
          visit.auditId = writeAudit(endpoint, call, visit);
        }
        return runOnce(endpoint, call, () => changeSome(left), ` ${number}`);
      };
      let done: Done;
      try {
        done = service.db.withoutWaiting(() => service.db.transaction(changePart));
      } catch (error) {
        if (!(error instanceof Repetition)) throw error;
        // As many as were done then; earlier versions kept the answer of a whole part alone.
        const first = error.firstAnswer as Done | null;
        done = first?.answers ? first : { answers: [first as Done['answers'][number]], count: left.length };
      }
      answers.push(...done.answers);
      start += done.count;
    }
    await service.db.saved();
    return answers;
  };

  const holder = visit.companyId ?? line.holder;
  const work = { ...line, holder, gone: slow ? whenGone(reply) : undefined };
  const run = (call: unknown) => inLineOf(work, () => (handler as (call: unknown) => unknown)(call));
  if (isHeavy) await nextTurn();
  let answer: unknown;
  try {
    if (slow) answer = await run(Object.assign(call, { change, changeInParts }));
    else if (endpoint.method === 'GET') answer = run(call);
    else answer = service.db.withoutWaiting(() => change(() => run(call)));
  } catch (error) {
    if (!(error instanceof Repetition)) throw error;
    answer = error.firstAnswer;
  }
  if (!slow && endpoint.method !== 'GET') await service.db.saved();

  if (answer instanceof FileAnswer) return sendFile(service, reply, answer);
  const fault = checkAnswers && endpoint.answer && findAnswerFault(endpoint.answer, answer);
  if (fault) throw new Error(`${endpoint.method} ${endpoint.path} broke its contract: ${fault}`);
  void reply.header('Cache-Control', 'no-store');
  if (isLong(answer)) return reply.type('application/json').send(Readable.from(writeRows(answer)));
  return answer ?? {};
}

/** Says when the caller has hung up, which may be long before his turn. */
function whenGone({ raw }: FastifyReply) {
  const gone = new AbortController();
  const look = () => {
    if (!raw.writableFinished) gone.abort(new Refusal(499, 'CALLER_GONE', 'The caller has hung up'));
  };
  if (raw.destroyed) look();
  else raw.once('close', look);
  return gone.signal;
}

/** The fields of a form are texts, like those of an address. */
function readBody({ body }: Endpoint, fields: Record<string, unknown> | undefined, sent: unknown) {
  return body && readInput(body, fields ?? sent ?? {}, fields ? 'query' : 'body');
}

/** Lets the caller through, or refuses. Answers the company for which the call is made, where it has one. */
function admit(
  service: Service,
  endpoint: Endpoint,
  request: FastifyRequest,
  visit: Visit
): CompanyAccess | undefined {
  const { access } = endpoint;
  const { caller, at: now } = visit;
  if (access.kind === 'anyone' || !caller) return;
  if (access.kind === 'signed-in' || access.kind === 'operator') {
    if (caller.kind === 'key') throw new Refusal(403, 'PERSON_REQUIRED', 'An API key can not do this');
    if (access.kind === 'operator' && caller.user.type !== 'admin') throw forbidden();
    return;
  }
  const accessTo = (companyId: string) => findCompanyAccess(service.db, caller, companyId, now);
  const mayEnter = (companyId: string) => accessTo(companyId) !== undefined;
  visit.companyId = findCompanyId(service, endpoint, request, caller, mayEnter);
  const company = accessTo(visit.companyId);
  if (!company || !holdsAny(company.permissions, access.anyOf)) throw forbidden();
  if (access.membersOnly && company.type === 'accountant_client') throw forbidden();
  return company;
}

/**
 * The address names the company, or a record of it; else the body does, else the header. A form's own word counts more
 * than the header's: the user's page may have gone on to another company since he opened it.
 */
function findCompanyId(
  { db }: Service,
  endpoint: Endpoint,
  request: FastifyRequest,
  caller: Caller,
  mayEnter: (companyId: string) => boolean
) {
  const companyId =
    findNamedCompany(db, request.params, caller, mayEnter) ??
    findNamedCompany(db, request.body, caller, mayEnter) ??
    request.headers.company_id;
  if (typeof companyId !== 'string' || !companyId) {
    throw new Refusal(400, 'COMPANY_REQUIRED', `${endpoint.path} needs to know the company`);
  }
  return companyId;
}

const scriptType = /(java|ecma|live|j)script/i;

export async function sendFile(
  service: Service,
  reply: FastifyReply,
  { name, type, content, inline }: FileAnswer
) {
  const { method, headers } = reply.request;
  const encodedName = encodeURIComponent(name).replace(
    /['()*]/g,
    (sign) => `%${sign.charCodeAt(0).toString(16)}`
  );
  const description = {
    // The page may run scripts of its own origin, and nobody's upload is one.
    'Content-Type': scriptType.test(type) ? 'text/plain' : type,
    'Content-Disposition': `${inline ? 'inline' : 'attachment'}; filename*=UTF-8''${encodedName}`,
    'Cache-Control': 'private, no-cache'
  };
  if (!('hash' in content)) return reply.headers(description).send(content);

  const tag = `"${content.hash}"`;
  if (headers['if-none-match'] === tag) return reply.status(304).header('ETag', tag).send();
  const size = await service.files.size(content.hash);
  const isSameFile = (headers['if-range'] ?? tag) === tag;
  const part = readRange(isSameFile ? headers.range : undefined, size);
  if (part) void reply.status(206).header('Content-Range', `bytes ${part.start}-${part.end}/${size}`);
  void reply.headers({
    ...description,
    ETag: tag,
    'Accept-Ranges': 'bytes',
    'Content-Length': part ? part.end - part.start + 1 : size
  });
  // The server would read the whole file to answer how large it is.
  return reply.send(method === 'HEAD' ? Readable.from([]) : service.files.read(content.hash, part));
}

function setCookie(
  request: FastifyRequest,
  reply: FastifyReply,
  name: string,
  value: string | null,
  options: CookieOptions = {}
) {
  // The desktop's page is another origin than the service; only such a cookie reaches it there.
  const { origin } = request.headers;
  const foreign = origin !== undefined && URL.parse(origin)?.host !== request.headers.host;
  void reply.setCookie(name, value ?? '', {
    path: options.path ?? '/v1',
    httpOnly: true,
    sameSite: foreign ? 'none' : 'lax',
    secure: foreign,
    ...(value === null ? { maxAge: 0 } : options.maxAge ? { maxAge: options.maxAge } : {})
  });
}

function deviceIdOf(request: FastifyRequest) {
  const id = request.headers['x-device-fingerprint'];
  return typeof id === 'string' ? id.slice(0, 128) : '';
}
