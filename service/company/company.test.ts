import { expect, test } from 'vitest';
import type { CompanyData, DocumentType } from '#contract/company.ts';
import { useVisitors } from '../account/visitors.double.ts';

const { register, db } = useVisitors();

const mill = {
  name: 'Mlin Rakova Bara a.d.',
  pib: '104361285',
  mb: '07459823',
  address: 'Požarevački put 5',
  city: 'Kučevo',
  zip: '12240',
  phone: '012 853 114',
  country: 'RS'
};
const account = {
  account: '914-0000071200054-45',
  iban: 'RS35914000007120005445',
  swift: '',
  bank: 'Banka',
  currency: 'RSD',
  source_provider: ''
};

type Caller = Awaited<ReturnType<typeof register>>;
const create = async ({ call }: Caller, fields: object = {}) =>
  (await call('POST', '/company/mine', { ...mill, ...fields })) as unknown as {
    status: number;
    code?: string;
    company: CompanyData;
  };

test('a new company is one record under all its addresses, ready for its pages', async () => {
  const founder = await register();
  const operation = { operation_id: 'first', pib: 'RS 104 361 285', bank_accounts: [account] };
  const { company } = await create(founder, operation);
  expect(company).toMatchObject({ ...mill, region: 'rs', default_currency: 'RSD' });
  expect((await create(founder, operation)).company, 'the answer was lost').toEqual(company);
  expect(await create(founder), 'a second one').toMatchObject({ code: 'COMPANY_IDENTIFIER_CONFLICT' });

  const { call } = founder;
  const path = `/company/${company.id}`;
  expect(await call('GET', path)).toMatchObject(company);
  expect(await call('GET', `${path}/data`)).toMatchObject(company);
  expect(await call('GET', `${path}/modules`)).toMatchObject({ region: 'rs', modules: { invoicing: true } });
  expect(await call('GET', `${path}/bank-accounts`)).toMatchObject({
    0: { iban: account.iban, is_default: true }
  });
  expect(await call('GET', '/user/access')).toMatchObject({
    accesses: [{ company_id: company.id, permissions: ['*'] }]
  });
  const stranger = await register();
  expect(await stranger.call('GET', path)).toMatchObject({ status: 403 });
  const device = { company_id: company.id, platform: 'linux', app_version: '1' };
  expect(await stranger.call('POST', '/user/device', device)).toMatchObject({ status: 403 });
});

test('what a new company has from its first day speaks its founder’s language', async () => {
  const founder = await register();
  await founder.call('PATCH', '/user/preferences', { language: 'de' });
  const { company } = await create(founder, { pib: '101943764' });
  const names = db().all(
    `SELECT name FROM roles WHERE company_id = :id AND key = 'accounting'
     UNION ALL SELECT name FROM drive_workspaces WHERE company_id = :id
     UNION ALL SELECT name FROM warehouses WHERE company_id = :id`,
    { id: company.id }
  );
  expect(names).toEqual([{ name: 'Buchhaltung' }, { name: 'Firmenlaufwerk' }, { name: 'Hauptlager' }]);
});

test('a Serbian company files by the periods of the law from its first day', async () => {
  const founder = await register();
  const { company } = await create(founder, { pib: '111830274' });
  const { status: _status, ...rows } = await founder.call('GET', `/document/types/all/${company.id}`);
  const types = Object.values(rows as unknown as Record<string, DocumentType>);
  const find = (name: string) => types.find((type) => type.name === name);
  expect(find('Finansijski izveštaji')).toMatchObject({
    label: 'Računovodstvo',
    save_duration: 240,
    rok_cuvanja_tip: 'YEARS',
    klasifikaciona_oznaka: '04-01'
  });
  expect(find('Ugovori o radu i aneksi')).toMatchObject({ save_duration: 0, rok_cuvanja_tip: 'PERMANENT' });
  expect(find('Punomoćja')).toMatchObject({
    save_duration: 0,
    rok_cuvanja_tip: 'UNTIL_CONDITION',
    rok_cuvanja_uslov: 'Opoziv punomoćja'
  });
});

test.each([
  ['name', { name: '  ' }, 'COMPANY_NAME_REQUIRED'],
  ['tax number', { pib: '104361258' }, 'INVALID_TAX_IDENTIFIER'],
  ['tax number for its country', { country: 'SI' }, 'INVALID_TAX_IDENTIFIER'],
  ['registration number', { mb: '' }, 'REGISTRATION_NUMBER_REQUIRED'],
  ['phone', { phone: '' }, 'PHONE_REQUIRED'],
  ['country', { country: 'QQ' }, 'INVALID_COMPANY_COUNTRY']
])('a company without a valid %s is refused', async (_field, fields, code) => {
  expect(await create(await register(), fields)).toMatchObject({ status: 400, code });
});
