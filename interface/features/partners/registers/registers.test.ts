import { expect, test, vi } from 'vitest';
import { searchBusinessRegistry } from './company-register.ts';
import { checkPublicFundsUser } from './public-funds.ts';

test.each([
  [{ pib: ' ', name: '' }, 'empty-query'],
  [{ pib: '1083026740123' }, 'invalid-pib'],
  [{ mb: '2093341' }, 'invalid-mb'],
  [{ name: ' ab ' }, 'name-too-short']
])('the company register is not asked for %o', async (query, word) => {
  await expect(searchBusinessRegistry(query)).rejects.toThrow(word);
});

test.each([
  ['nobody', [], undefined],
  ['a public company, which trades like others', [{ jbbk: '81190', tip: '7 Javno preduzeće' }], undefined],
  [
    'the budget user after it',
    [{ tip: '7 Javno preduzeće' }, { jbbk: '10935', tip: '2 Korisnik', aktivnost: ' 01' }],
    { jbkjs: '10935', typeCode: '2', active: true, crfEligible: true, pib: '1083026740123', email: '' }
  ],
  ['a closed body', [{ tip: '1 Korisnik', aktivnost: '1' }], { active: false, jbkjs: '' }]
])('the public-funds register knows %s', async (_case, rows, user) => {
  vi.stubGlobal('fetch', () => Promise.resolve(Response.json({ rows, total: rows.length })));
  const found = await checkPublicFundsUser('1083026740123');
  if (user) expect(found).toMatchObject(user);
  else expect(found).toBeUndefined();
});

test.each([
  [' ', 'empty-pib'],
  ['108302674012', 'invalid-pib']
])('the public-funds register is not asked for "%s"', async (pib, word) => {
  await expect(checkPublicFundsUser(pib)).rejects.toThrow(word);
});
