import { createHash } from 'node:crypto';
import { hashSecret } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { pageAddress, serviceBase } from '../core/handle.ts';
import { defineProtocol } from '../core/protocols.ts';
import { findClient, isRegistered, OAuthRefusal, originOf, readClient, sealedId } from './clients.ts';
import { begin, endConnection, findRow, renew } from './connections.ts';
import { backTo, requestIdOf } from './consent.ts';

const base = `${serviceBase}/oauth`;
type Fields = Record<string, string | undefined>;
/** Reading many takes long. */
const fewFields = { bodyLimit: 10 * 1024 };
/** It goes through the address of the page. */
const longestState = 2000;

/** How a program finds its way here. It reads whatever it gets as JSON, so the page must never answer. */
defineProtocol((app) => {
  app.get(`/.well-known/oauth-protected-resource${serviceBase}/mcp`, (request) => ({
    resource: `${originOf(request)}${serviceBase}/mcp`,
    authorization_servers: [originOf(request)],
    bearer_methods_supported: ['header']
  }));
  app.get('/.well-known/oauth-authorization-server', (request) => {
    const origin = originOf(request);
    return {
      issuer: origin,
      authorization_endpoint: `${origin}${base}/authorize`,
      token_endpoint: `${origin}${base}/token`,
      registration_endpoint: `${origin}${base}/register`,
      response_types_supported: ['code'],
      grant_types_supported: ['authorization_code', 'refresh_token'],
      token_endpoint_auth_methods_supported: ['none'],
      code_challenge_methods_supported: ['S256']
    };
  });
  app.get('/.well-known/*', (_, reply) => reply.status(404).send({ error: 'not_found' }));
});

defineProtocol((app, service) => {
  const { db } = service;
  app.addContentTypeParser(
    'application/x-www-form-urlencoded',
    { parseAs: 'string' },
    (_request, body, done) => done(null, Object.fromEntries(new URLSearchParams(String(body))))
  );
  app.setErrorHandler((error, request, reply) => {
    const { statusCode = 500, message } = error as { statusCode?: number; message: string };
    const status = error instanceof OAuthRefusal ? error.status : statusCode;
    if (status >= 500) console.error(`[${request.id}]`, error);
    return reply.status(status).send({
      error: status >= 500 ? 'server_error' : error instanceof OAuthRefusal ? error.error : 'invalid_request',
      error_description: status >= 500 ? 'The service has failed' : message
    });
  });
  app.addHook('onSend', async (_, reply) => void reply.header('Cache-Control', 'no-store'));

  app.post(`${base}/register`, fewFields, ({ body }, reply) => {
    const client = readClient(body);
    return reply.status(201).send({
      ...client,
      client_id: sealedId(db, 'client', client),
      token_endpoint_auth_method: 'none',
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code']
    });
  });

  /** The browser comes here. What is wrong with the program or its address must not send it on. */
  app.get<{ Querystring: Fields }>(`${base}/authorize`, ({ query, headers }, reply) => {
    const client = findClient(db, query.client_id);
    const address = query.redirect_uri;
    if (!client || !isRegistered(client, address))
      throw new OAuthRefusal('invalid_request', 'This program or its address is not registered');
    const { code_challenge: challenge = '', state } = query;
    const isSound = query.response_type === 'code' && query.code_challenge_method === 'S256';
    if (Buffer.byteLength(String(state ?? '')) > longestState)
      throw new OAuthRefusal('invalid_request', 'The state is too long');
    if (!isSound || !/^[\w-]{43}$/.test(challenge))
      return reply.redirect(backTo({ redirect_uri: address, state }, { error: 'invalid_request' }));
    const request = requestIdOf(
      db,
      {
        client_id: query.client_id!,
        redirect_uri: address,
        challenge,
        ...(state !== undefined && { state })
      },
      new Date().toISOString()
    );
    return reply.redirect(pageAddress({ service, headers }, `/mcp/authorize?request=${request}`));
  });

  app.post(`${base}/token`, fewFields, ({ body }) => {
    const answer = db.transaction(() => answerToken(db, textsOf(body)));
    if (answer instanceof OAuthRefusal) throw answer;
    return answer;
  });
});

/** Some programs send JSON, and a stranger anything in it. */
const textsOf = (sent: unknown): Fields =>
  Object.fromEntries(Object.entries(Object(sent) as object).filter(([, value]) => typeof value === 'string'));

/** A refusal that has changed something is an answer: thrown, it would undo that. */
function answerToken(db: Database, fields: Fields) {
  const { grant_type: kind = '', client_id: clientId = '' } = fields;
  const now = new Date().toISOString();
  if (!findClient(db, clientId)) throw new OAuthRefusal('invalid_client', 'Register again', 401);
  if (kind === 'authorization_code') return answerCode(db, clientId, fields, now);
  if (kind !== 'refresh_token') throw new OAuthRefusal('unsupported_grant_type', 'This is not known here');
  const tokens = renew(db, clientId, fields.refresh_token ?? '', now);
  return tokens ?? new OAuthRefusal('invalid_grant', 'This access was withdrawn');
}

function answerCode(db: Database, clientId: string, fields: Fields, now: string) {
  const connection = findRow(db, 'code_hash', hashSecret(fields.code ?? ''));
  const challenge = createHash('sha256')
    .update(fields.code_verifier ?? '')
    .digest('base64url');
  const isMeant =
    connection?.client_id === clientId &&
    connection.redirect_uri === fields.redirect_uri &&
    connection.challenge === challenge &&
    connection.code_ends_at > now;
  // Somebody else has read a code that comes twice, and may hold the access of the first time.
  if (connection?.refresh_hash) {
    endConnection(db, connection.key_id);
    return new OAuthRefusal('invalid_grant', 'This code was used before');
  }
  if (!isMeant) throw new OAuthRefusal('invalid_grant', 'This code is not valid');
  return begin(db, connection, now);
}
