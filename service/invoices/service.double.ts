import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, vi } from 'vitest';
import {
  fillPath,
  type Answer,
  type Body,
  type Endpoint,
  type Params,
  type Query
} from '#contract/endpoint.ts';
import { startService } from '../start.ts';

type Refused = { error?: string; code?: string };
type Options<E> = { params?: Partial<Params<E>>; query?: Query<E>; body?: Body<E> };

/** A running service for the tests of one file, and people of the sample companies who call it. */
export function useService() {
  let running: Awaited<ReturnType<typeof startService>>;
  let dataFolder: string;

  beforeAll(async () => {
    dataFolder = await mkdtemp(join(tmpdir(), 'velmora-invoices-'));
    running = await startService({ dataFolder, port: 0, samples: true, test: true });
  });
  afterAll(async () => {
    await running.stop();
    await rm(dataFolder, { recursive: true });
  });

  const request = async (method: string, path: string, headers: Record<string, string>, body?: unknown) => {
    const response = await fetch(`${running.address}/v1${path}`, {
      method,
      headers: { ...headers, ...(body ? { 'Content-Type': 'application/json' } : {}) },
      body: body ? JSON.stringify(body) : undefined
    });
    return (await response.json()) as unknown;
  };

  /** Somebody at work in the company whose name begins so. */
  async function person(login: string, companyName: string) {
    const { access_token: token } = (await request(
      'POST',
      '/user/login',
      {},
      {
        login,
        password: 'velmora2026'
      }
    )) as { access_token: string };
    const { id: companyId } = running.service.db.one<{ id: string }>(
      `SELECT id FROM companies WHERE name LIKE :name || '%'`,
      { name: companyName }
    )!;
    const headers = { Authorization: `Bearer ${token}`, company_id: companyId };
    const call = async <E extends Endpoint>(endpoint: E, { params, query, body }: Options<E> = {}) => {
      const path = fillPath(endpoint.path, { companyId, ...params } as Record<string, string>);
      const search = new URLSearchParams(query as Record<string, string> | undefined);
      return (await request(endpoint.method, `${path}?${search}`, headers, body)) as Answer<E> & Refused;
    };
    return { call, companyId, headers };
  }

  const db = () => running.service.db;
  const address = () => running.address;
  /** Waits for what the service does by itself. */
  const soon = <Value>(check: () => Value | Promise<Value>) =>
    vi.waitFor(check, { timeout: 9000, interval: 100 });
  return { person, db, address, soon };
}
