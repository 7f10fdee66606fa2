import { beforeEach, expect, test, vi } from 'vitest';
import { searchBusinessRegistry } from './company-register.ts';
import { compareWithRegistry } from './comparison.ts';

// Its pages need a browser's parser.
vi.mock('./company-register.ts', () => ({ searchBusinessRegistry: vi.fn() }));

const company = {
  firm_name: 'Dom zdravlja Ravni Brest',
  pib: '108302674',
  mb: '20933410',
  address: 'Trg oslobođenja 1',
  city: 'Ravni Brest',
  zip: ''
};
const budgetUser = { jbbk: '10935', tip: '2 Indirektni korisnik', aktivnost: '0' };
const asBudgetUser = { budget_user: true, crf_eligible: true, kjs_type_code: '2' };

const companies = vi.mocked(searchBusinessRegistry);
const answerPublicFunds = (rows: object[]) =>
  vi.stubGlobal(
    'fetch',
    vi.fn(() => Promise.resolve(Response.json({ rows, total: rows.length })))
  );

beforeEach(() => {
  companies.mockReset().mockResolvedValue([company]);
  answerPublicFunds([]);
});

test.each([
  ['nothing new of an up-to-date buyer', [], { ...company, zip: '17544' }, {}],
  ['only what differs', [], { ...company, address: 'Obalska 2' }, { address: company.address }],
  ['the number of a public body', [budgetUser], company, { jbkjs: '10935', ...asBudgetUser }],
  ['a public body without anything new', [budgetUser], { ...company, jbkjs: '10935' }, asBudgetUser],
  ['a number that nobody confirms', [], { ...company, jbkjs: '10935' }, { jbkjs: '' }],
  [
    'the office that is meant, not the first of its town',
    [budgetUser, { ...budgetUser, jbbk: '70214' }],
    { ...company, jbkjs: '70214' },
    asBudgetUser
  ]
])('tells %s', async (_case, rows, current, diff) => {
  answerPublicFunds(rows);
  expect(await compareWithRegistry(company.pib, current)).toEqual({
    diff,
    nbsMissed: false,
    budgetUser: rows.length > 0
  });
});

test('a number in no register is told apart from a register that does not answer', async () => {
  companies.mockResolvedValue([]);
  expect(await compareWithRegistry(company.pib)).toMatchObject({ nbsMissed: true });

  companies.mockRejectedValue(new Error('no answer'));
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('no answer')));
  expect(await compareWithRegistry(company.pib, { jbkjs: '10935' })).toMatchObject({
    diff: {},
    nbsMissed: false
  });
});

test.each([
  ['', 0],
  ['108302674012', 0],
  ['1083026740123', 1]
])('"%s" asks the registers %i times', async (pib, times) => {
  await compareWithRegistry(pib);
  expect(companies).toHaveBeenCalledTimes(times);
});
