import { afterAll, beforeAll, expect, inject, vi } from 'vitest';
import {
  fillPath,
  type Answer,
  type Body,
  type Endpoint,
  type Params,
  type Query
} from '#contract/endpoint.ts';
import { defaultSamplePassword } from '../samples.ts';
import { startTemporaryService } from '../temporary.ts';
import { registered } from './handle.ts';
import { findMail } from './outbox.ts';

/** Kept for calls to the service: a test may stand in for the rest of the world. */
const { fetch } = globalThis;

/** What the service answers, without what the tests of another file have added. */
export const ownRequests = registered.map(({ endpoint }): Endpoint => endpoint);

type Reply = { status: number; body: never; headers: Headers };
type Refused = { error?: string; code?: string };
type Options<E> = {
  params?: Partial<Params<E>>;
  query?: Query<E>;
  body?: Body<E>;
  headers?: Record<string, string>;
};

/** A service of its own with sample data for the tests of one file, and people who call it over HTTP. */
export function useService() {
  let running: Awaited<ReturnType<typeof startTemporaryService>>;
  beforeAll(async () => {
    running = await startTemporaryService({ test: true, samplesFolder: inject('samplesFolder') });
  });
  afterAll(() => running.stop());
  const service = () => running.service;
  const address = () => running.address;

  const callWith =
    (headers: Record<string, string>) =>
    async (method: string, path: string, body?: object): Promise<Reply> => {
      const isForm = body instanceof FormData;
      const response = await fetch(`${running.address}/v1${path}`, {
        method,
        headers: { ...headers, ...(body && !isForm && { 'Content-Type': 'application/json' }) },
        body: isForm ? body : body && JSON.stringify(body)
      });
      const isJson = response.headers.get('content-type')?.includes('json');
      const answer = (await (isJson ? response.json() : response.text())) as never;
      return { status: response.status, body: answer, headers: response.headers };
    };
  /** A caller that nobody knows. */
  const stranger = callWith({});

  async function authorize(login: string) {
    const { body } = await stranger('POST', '/user/login', { login, password: defaultSamplePassword });
    return { Authorization: `Bearer ${(body as { access_token: string }).access_token}` };
  }
  /** Calls as a sample user. */
  const signIn = async (login: string) => callWith(await authorize(login));

  /** The company whose name begins so. */
  function companyId(name: string) {
    const company = running.service.db.one<{ id: string }>(
      `SELECT id FROM companies WHERE name LIKE :name || '%'`,
      { name }
    );
    if (!company) throw new Error(`There is no company "${name}"`);
    return company.id;
  }

  /** A sample user at work in a company, who calls what the contract declares. */
  async function person(login: string, companyName: string) {
    const id = companyId(companyName);
    const headers = { ...(await authorize(login)), company_id: id };
    const send = callWith(headers);
    const call = async <E extends Endpoint>(
      endpoint: E,
      { params, query, body, headers: own }: Options<E> = {}
    ) => {
      const path = fillPath(endpoint.path, { companyId: id, ...params } as Record<string, string>);
      const search = new URLSearchParams(query as Record<string, string> | undefined);
      const ask = own ? callWith({ ...headers, ...own }) : send;
      const answer = await ask(endpoint.method, `${path}?${search}`, body as object | undefined);
      return answer.body as Answer<E> & Refused;
    };
    return { call, send, companyId: id, headers };
  }

  /** Lets support staff into a company for an hour; permissions and families stand there as JSON. */
  function letIn(login: string, companyName: string, limits: { permissions: string; families: string }) {
    const { db } = running.service;
    const { id: userId } = db.one<{ id: string }>('SELECT id FROM users WHERE username = :login', { login })!;
    db.insert('support_grants', {
      id: crypto.randomUUID(),
      company_id: companyId(companyName),
      user_id: userId,
      ...limits,
      starts_at: new Date().toISOString(),
      ends_at: new Date(Date.now() + 3_600_000).toISOString()
    });
  }

  /** The text of the last mail, or of the last one to this address. */
  function lastMail(recipient?: string) {
    const { db } = running.service;
    const mail = db.one<{ id: string }>(
      'SELECT id FROM mails WHERE recipient = coalesce(:recipient, recipient) ORDER BY id DESC LIMIT 1',
      { recipient }
    );
    return mail ? findMail(db, mail.id)!.text : '';
  }

  /** Waits for what the service does by itself. */
  const soon = <Value>(check: () => Value | Promise<Value>) =>
    vi.waitFor(check, { timeout: 180_000, interval: 100 });

  return {
    service,
    db: () => running.service.db,
    address,
    outbox: () => running.outbox,
    stranger,
    callWith,
    signIn,
    companyId,
    person,
    letIn,
    lastMail,
    soon,
    /** Waits until all jobs that are due by now have ended. */
    jobsDone: () =>
      soon(() => {
        const open = `SELECT type FROM jobs
                      WHERE status IN ('running', 'cancelling') OR status = 'queued' AND start_at <= :now`;
        expect(running.service.db.all(open, { now: new Date().toISOString() })).toEqual([]);
      })
  };
}
