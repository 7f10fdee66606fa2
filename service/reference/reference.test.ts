import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startService } from '../start.ts';

const dataFolder = mkdtempSync(join(tmpdir(), 'velmora-reference-'));
let running: Awaited<ReturnType<typeof startService>>;
let headers: Record<string, string>;
let companyId: string;

beforeAll(async () => {
  running = await startService({ dataFolder, port: 0, samples: true, test: true });
  headers = { 'Content-Type': 'application/json' };
  const { access_token } = await call('/user/login', { login: 'nikola.djukic', password: 'velmora2026' });
  headers.Authorization = `Bearer ${access_token}`;
  companyId = (await call('/user/access')).accesses[0].company_id;
  headers.company_id = companyId;
});
afterAll(async () => {
  await running.stop();
  rmSync(dataFolder, { recursive: true });
});

// eslint-disable-next-line @typescript-eslint/no-explicit-any
async function call(path: string, body?: object): Promise<any> {
  const response = await fetch(`${running.address}/v1${path}`, {
    method: body ? 'POST' : 'GET',
    headers,
    body: body && JSON.stringify(body)
  });
  return { status: response.status, ...(await response.json()) };
}

const checkBuyer = (pib: string, jbkjs = '') =>
  call('/company/sef/check', { company_id: companyId, pib, jbkjs });

test.each([
  ['a company that works here too', '100948572', '', { found: true, name: 'Vršac Metal d.o.o.', jbkjs: '' }],
  ['a public body', '108302674', '', { found: true, jbkjs: '10935', crf_eligible: true }],
  ['one of two offices of a town', '102188565', '70214', { found: true, jbkjs: '70214' }],
  ['a person', '0101990710024', '', { found: false, lookup_failed: false, jbkjs: '' }],
  ['no tax number', '12345', '', { status: 400 }]
])('looks up %s', async (_case, pib, jbkjs, expected) => {
  expect(await checkBuyer(pib, jbkjs)).toMatchObject(expected);
});

test('gives the lists of the exchange', async () => {
  const lists = await call(`/company/${companyId}/sef/lists`);
  expect(lists.unit_measures).toContainEqual(expect.objectContaining({ Code: 'H87', NameSrbLtn: 'komad' }));
  expect(lists.exemption_reasons).toContainEqual(expect.objectContaining({ Category: 'Z' }));
});
