import type { FastifyRequest } from 'fastify';
import { oneLine } from '#domain/one-line.ts';
import { leadsAway } from '#domain/return-address.ts';
import type { Database } from '../core/database.ts';

/** What an OAuth client reads as the reason. */
export type OAuthError =
  | 'access_denied'
  | 'invalid_client'
  | 'invalid_grant'
  | 'invalid_redirect_uri'
  | 'invalid_request'
  | 'unsupported_grant_type';

export class OAuthRefusal extends Error {
  readonly error: OAuthError;
  readonly status: number;

  constructor(error: OAuthError, message: string, status = 400) {
    super(message);
    this.error = error;
    this.status = status;
  }
}

export type Client = { client_name: string; redirect_uris: string[] };

type Kind = 'client' | 'request';
const withSeal = (db: Database, kind: Kind, text: string) =>
  `${text}.${db.vault.derive(`assistant ${kind} ${text}`)}`;

/** Anybody may register and ask, so nothing is stored for it: the id holds what was said, and its seal. */
export const sealedId = (db: Database, kind: Kind, said: object) =>
  withSeal(db, kind, Buffer.from(JSON.stringify(said)).toString('base64url'));

export function readSealedId<Said>(db: Database, kind: Kind, id: string) {
  const [text = ''] = id.split('.');
  if (id !== withSeal(db, kind, text)) return;
  return JSON.parse(Buffer.from(text, 'base64url').toString('utf8')) as Said;
}

export const findClient = (db: Database, id: unknown) => readSealedId<Client>(db, 'client', String(id ?? ''));

export function readClient(sent: unknown): Client {
  const { client_name: name, redirect_uris: addresses } = (sent ?? {}) as Partial<Client>;
  const isSound = (address: unknown) =>
    typeof address === 'string' && leadsAway(address) && !address.includes('#');
  if (!Array.isArray(addresses) || addresses.length === 0 || !addresses.every(isSound))
    throw new OAuthRefusal('invalid_redirect_uri', 'These addresses are not allowed');
  if (JSON.stringify(addresses).length > 2000)
    throw new OAuthRefusal('invalid_redirect_uri', 'These are too many addresses');
  return {
    client_name: typeof name === 'string' ? oneLine(name.slice(0, 100)) : '',
    redirect_uris: addresses
  };
}

const ownNames = ['localhost', '127.0.0.1', '[::1]'];

/** A program on the user's machine listens at another port each time. */
function withoutPort(address: string) {
  const url = new URL(address);
  if (url.protocol === 'http:' && ownNames.includes(url.hostname)) url.port = '';
  return url.href;
}

export const isRegistered = ({ redirect_uris: addresses }: Client, address: unknown): address is string =>
  typeof address === 'string' &&
  URL.canParse(address) &&
  addresses.some((known) => withoutPort(known) === withoutPort(address));

/** As the caller has typed it: a client refuses an answer that names another origin. */
export const originOf = ({ protocol, host }: FastifyRequest) => `${protocol}://${host}`;
