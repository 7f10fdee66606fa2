import type { Readable } from 'node:stream';
import type { Answer, Body, Endpoint, Params, Query } from '#contract/endpoint.ts';
import type { Caller, CompanyAccess, User } from './access.ts';
import type { Database } from './database.ts';
import type { EventMap } from './events.ts';
import type { StoreFile } from './files.ts';
import { notFound } from './refusal.ts';
import type { Service } from './service.ts';

export type Upload = { field: string; name: string; type: string; hash: string; size: number };

/** A stored file, bytes made for this call, or those that are made while they are sent. */
type FileContent = { hash: string } | Uint8Array | Readable;

/** An answer that is a file. */
export class FileAnswer {
  readonly name: string;
  readonly type: string;
  readonly content: FileContent;
  /** Shown in the browser instead of saved; only for types that can't run script. */
  readonly inline: boolean;

  constructor(name: string, type: string, content: FileContent, inline = false) {
    this.name = name;
    this.type = type;
    this.content = content;
    this.inline = inline;
  }
}

export type CookieOptions = { maxAge?: number; path?: string };

/** What every call brings along, whatever it asks for. */
export type CallContext = {
  service: Service;
  db: Database;
  /** The moment of the call, the same for everything that it writes. */
  now: string;
  /** Uploads and stored files stay if a record refers to them by the end of the call. */
  uploads: Upload[];
  storeFile: StoreFile;
  device: { id: string; ip: string; userAgent: string };
  headers: Record<string, string | string[] | undefined>;
  cookies: Record<string, string | undefined>;
  setCookie: (name: string, value: string | null, options?: CookieOptions) => void;
  emit: <Name extends keyof EventMap & string>(name: Name, data: EventMap[Name]) => void;
  /**
   * Says on whose account the audit log books a call that anybody may make, such as a sign-in, and what it calls the
   * record where it can't know that by itself. Where this is a file, only those who see the file read its name.
   */
  actedFor: (userId: string | undefined, companyId?: string, subject?: string, nodeId?: number) => void;
  /** Says that another call must complete what this one begins, as a code does a sign-in. */
  notDoneYet: () => void;
};

export type Call<E extends Endpoint = Endpoint> = CallContext & {
  params: Params<E>;
  query: Query<E>;
  /** Bytes arrive as they were sent. */
  body: Body<E> extends Blob ? Uint8Array : Body<E>;
  /** The person who calls. Reading it refuses API keys. */
  user: E['access'] extends { kind: 'anyone' } ? undefined : User;
  caller: E['access'] extends { kind: 'anyone' } ? undefined : Caller;
  company: E['access'] extends { kind: 'company' } ? CompanyAccess : undefined;
};

/** Below it lie all calls. */
export const serviceBase = '/v1';

/**
 * The page stands beside the service, under the name by which the caller reached it. The port isn't his to say: others
 * get these addresses by mail, and he may run a program of his own on another one.
 */
export function pageAddress({ service, headers }: Pick<CallContext, 'service' | 'headers'>, path: string) {
  const name = String(headers.host ?? '').replace(/:\d+$/, '') || '127.0.0.1';
  return `http://${name}:${service.pagePort}${path}`;
}

/** Runs work in one transaction, together with the call's audit entry. */
export type Change = <Value>(work: () => Value) => Value;
/**
 * Does the work on some of the items at a time, each time in a transaction of its own, so that others needn't wait for
 * the last of thousands. When the call is repeated, only what was left undone is done. What the answers leave to do can
 * be done by further calls of it.
 */
export type ChangeInParts = <Item, Value>(items: Item[], work: (items: Item[]) => Value) => Promise<Value[]>;

type Result<E> = Answer<E> extends Blob ? FileAnswer : Answer<E>;
type Handler<E extends Endpoint> = (call: Call<E>) => Result<E>;
type SlowHandler<E extends Endpoint> = (
  call: Call<E> & { change: Change; changeInParts: ChangeInParts }
) => Promise<Result<E>>;

export type Registered = { endpoint: Endpoint; handler: (call: never) => unknown; slow: boolean };
export const registered: Registered[] = [];

/** Answers an endpoint. The handler of a change runs in one transaction, together with its audit entry. */
export function handle<E extends Endpoint>(endpoint: E, handler: Handler<E>) {
  registered.push({ endpoint, handler, slow: false });
}

/** For handlers that wait for something outside the database; what they write goes through `change`. */
export function handleSlowly<E extends Endpoint>(endpoint: E, handler: SlowHandler<E>) {
  registered.push({ endpoint, handler, slow: true });
}

type AdmitUpload = (db: Database, params: never) => number;
const admissions = new Map<Endpoint, AdmitUpload>();

/** Refuses a form before anything of it is stored, or says how many bytes each of its files may have. */
export function beforeUpload<E extends Endpoint>(
  endpoint: E,
  admit: (db: Database, params: Params<E>) => number
) {
  admissions.set(endpoint, admit as AdmitUpload);
}

/** Of each file, in bytes; nothing where the contract's usual limit holds. */
export const largestUpload = (endpoint: Endpoint, db: Database, params: Record<string, string>) =>
  admissions.get(endpoint)?.(db, params as never);

/**
 * Null: this id alone doesn't say it, and the next one that is named here does. What companies share belongs to the one
 * through which the caller reaches it.
 */
type FindCompany = (db: Database, id: string, caller?: Caller) => string | null | undefined;
const owners = new Map<string, FindCompany>([
  ['companyId', (_db, id) => id],
  ['company_id', (_db, id) => id]
]);

/**
 * Says which company a record belongs to that an address or a body names so, and access is checked for that company.
 */
export function companyOf(name: string, find: FindCompany) {
  if (owners.has(name))
    throw new Error(`Two features say whose "${name}" is: give one of them a name of its own`);
  owners.set(name, find);
}

/**
 * The company that is named here, itself or by a record of it; nothing where none is. To strangers a record of others is
 * one that doesn't exist.
 */
export function findNamedCompany(
  db: Database,
  sent: unknown,
  caller: Caller,
  mayEnter: (companyId: string) => boolean
) {
  const named = (sent ?? {}) as Record<string, unknown>;
  for (const [name, find] of owners) {
    const id = named[name];
    if (typeof id !== 'string' || !id) continue;
    const companyId = find(db, id, caller);
    if (companyId === null) continue;
    const isItself = companyId === id;
    if (!companyId || !(isItself || mayEnter(companyId))) throw notFound('This record');
    return companyId;
  }
}
