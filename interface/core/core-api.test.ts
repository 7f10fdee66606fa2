import { AxiosHeaders, type InternalAxiosRequestConfig } from 'axios';
import { beforeEach, expect, test, vi } from 'vitest';

await vi.hoisted(async () => {
  const { memoryStorage } = await import('#platform/storage.double.ts');
  Object.assign(globalThis, { sessionStorage: memoryStorage(), localStorage: memoryStorage() });
});
vi.mock('./report-device.ts', () => ({ reportDevice: async () => {} }));

import { companyStore } from './company-store.svelte.ts';
import { coreApi } from './core-api.ts';
import { docTypesStore } from './document-types.ts';
import { apiClient } from './http.ts';

/** The requests on their way, each to be answered by the test. */
let requests: { path: string; answer: (data: unknown) => void; fail: () => void }[];

beforeEach(async () => {
  requests = [];
  apiClient.defaults.adapter = (config: InternalAxiosRequestConfig) =>
    new Promise((resolve, reject) => {
      requests.push({
        path: config.url ?? '',
        answer: (data) => resolve({ data, status: 200, statusText: '', headers: new AxiosHeaders(), config }),
        fail: () => reject(new Error('no connection'))
      });
    });
  await coreApi.setCompanyID(null);
  await coreApi.setCompanyID('a');
});

async function nextRequest(count = 1) {
  await expect.poll(() => requests).toHaveLength(count);
  return requests[count - 1]!;
}

test('all who ask for the company share one request, until somebody wants it fresh', async () => {
  const asked = [coreApi.getCompanyData(), coreApi.getCompanyData()];
  (await nextRequest()).answer({ name: 'Sava' });
  expect(await Promise.all(asked)).toEqual([{ name: 'Sava' }, { name: 'Sava' }]);
  expect(await coreApi.getCompanyData()).toEqual({ name: 'Sava' });

  const fresh = coreApi.getCompanyData(true);
  (await nextRequest(2)).answer({ name: 'Sava Oprema' });
  expect(await fresh).toEqual({ name: 'Sava Oprema' });
});

test('a late answer never reaches the next company', async () => {
  const late = coreApi.getCompanyData();
  const ofA = await nextRequest();
  await coreApi.setCompanyID('b');
  const next = coreApi.getCompanyData();
  (await nextRequest(2)).answer({ name: 'B' });
  ofA.answer({ name: 'A' });
  expect([await late, await next, await coreApi.getCompanyData()]).toEqual([
    { name: 'A' },
    { name: 'B' },
    { name: 'B' }
  ]);
});

test('document types are grouped as they come, and a failed load is tried again', async () => {
  vi.spyOn(console, 'error').mockReturnValueOnce();
  const failed = coreApi.updateDocTypes();
  (await nextRequest()).fail();
  expect(await failed).toBeNull();

  const loaded = coreApi.updateDocTypes();
  const types = [
    { id: '1', label: '2 Računi' },
    { id: '2', label: '1 Ugovori' },
    { id: '3', label: '2 Računi' }
  ];
  (await nextRequest(2)).answer(types);
  await loaded;
  expect([...docTypesStore.current!]).toEqual([
    ['2 Računi', [types[0], types[2]]],
    ['1 Ugovori', [types[1]]]
  ]);
});

test('permissions count only for the company they were stored for', () => {
  coreApi.setPermissions('b', ['*']);
  expect(coreApi.hasPermission('email-access')).toBe(false);
  coreApi.setPermissions('a', ['*']);
  expect(coreApi.hasPermission('email-access')).toBe(true);
});

test('choosing the active company again keeps what is loaded', async () => {
  void coreApi.getCompanyData();
  (await nextRequest()).answer({ name: 'Sava' });
  await coreApi.setCompanyID('a');
  await coreApi.getCompanyData();
  expect(requests).toHaveLength(1);

  await coreApi.setCompanyID('b', { notify: false });
  expect(companyStore.id).toBe('a');
});

test('a company that another window has chosen first becomes active here too', async () => {
  await coreApi.setCompanyID(null);
  localStorage.setItem('default_company_id', 'b');
  await coreApi.setCompanyID('b');
  expect(companyStore.id).toBe('b');
});

test('units of the exchange join the common ones once they are loaded', async () => {
  expect(coreApi.getMeasureUnits()).toHaveLength(16);
  const request = await nextRequest();
  expect(request.path).toBe('/company/a/sef/lists');
  request.answer({
    unit_measures: [
      { Code: 'XBX', NameSrbLtn: 'kutija', IsOnShortList: false },
      { Code: 'E48', Symbol: 'usl', IsOnShortList: true },
      { Code: 'h87', NameSrbLtn: 'ignored', IsOnShortList: true }
    ],
    unit_measures_live: true,
    exemption_reasons: []
  });
  await expect.poll(() => coreApi.getMeasureUnits()).toHaveLength(18);
  const units = coreApi.getMeasureUnits();
  expect(units[0]).toMatchObject({ value: 'H87', label: 'units.H87' });
  expect(units.at(-1)).toEqual({ value: 'XBX', label: 'kutija', short: false });
  expect(units.find(({ value }) => value === 'E48')?.label).toBe('usl');
});

test('reads stored fields as UTF-8', () => {
  const stored = Buffer.from('{"ime":"Đorđe"}').toString('base64');
  expect(JSON.parse(coreApi.fromBinary(stored))).toEqual({ ime: 'Đorđe' });
});
