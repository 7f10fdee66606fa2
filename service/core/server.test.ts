import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createServer } from './server.ts';
import { useService } from './service.double.ts';

const { person, service } = useService();

test('every address of the page opens it, also one that ends with a sealed link, and a missing file is missing', async () => {
  const pageFolder = mkdtempSync(join(tmpdir(), 'velmora-page-'));
  writeFileSync(join(pageFolder, 'index.html'), 'page');
  const app = await createServer({ service: service(), pageFolder });
  const statusOf = async (url: string) => (await app.inject({ url })).statusCode;
  expect(await statusOf('/rs/company/drive')).toBe(200);
  expect(await statusOf(`/evidence/01a2d06d-cebd.${'Q0kxLgMHrryVF8BSEjWm'.repeat(2)}abc`)).toBe(200);
  expect(await statusOf('/_app/gone.js')).toBe(404);
  expect(await statusOf('/config.webmanifest')).toBe(404);
  await app.close();
});

test('without tests nobody orders faults, and people are answered as always', async () => {
  const app = await createServer({ service: service() });
  const fault = {
    method: 'POST',
    url: '/v1/test/faults',
    payload: { path: '/user/me', kind: 'status' }
  } as const;
  expect((await app.inject(fault)).statusCode).toBe(404);
  const { headers, companyId } = await person('milica.saric', 'Sava');
  const answer = await app.inject({ url: `/v1/company/${companyId}/data`, headers });
  expect(answer.json()).toMatchObject({ id: companyId });
  await app.close();
});
