import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll } from 'vitest';
import { defaultSamplePassword } from '../samples.ts';
import { startService } from '../start.ts';

export type Answer = { status: number; body: never; headers: Headers };

/** A service of its own with sample data for the tests of one file, and people who call it over HTTP. */
export function useService() {
  let running: Awaited<ReturnType<typeof startService>>;
  let dataFolder: string;

  beforeAll(async () => {
    dataFolder = await mkdtemp(join(tmpdir(), 'velmora-test-'));
    running = await startService({ dataFolder, port: 0, samples: true, test: true });
  });
  afterAll(async () => {
    await running.stop();
    await rm(dataFolder, { recursive: true, force: true });
  });

  const callWith =
    (headers: Record<string, string>) =>
    async (method: string, path: string, body?: object): Promise<Answer> => {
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

  return {
    get service() {
      return running.service;
    },
    get address() {
      return running.address;
    },
    /** A caller that nobody knows. */
    stranger: callWith({}),
    /** Calls as a sample user. */
    async signIn(login: string, password = defaultSamplePassword) {
      const answer = await callWith({})('POST', '/user/login', { login, password });
      const { access_token } = answer.body as { access_token: string };
      return callWith({ Authorization: `Bearer ${access_token}` });
    },
    callWith,
    companyId(name: string) {
      const company = running.service.db.one<{ id: string }>('SELECT id FROM companies WHERE name = :name', {
        name
      });
      if (!company) throw new Error(`There is no company "${name}"`);
      return company.id;
    }
  };
}
