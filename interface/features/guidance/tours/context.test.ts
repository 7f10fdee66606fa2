import { beforeEach, expect, test, vi } from 'vitest';
import { memoryStorage } from '#platform/storage.double.ts';

beforeEach(() => {
  vi.resetModules();
  vi.stubGlobal('localStorage', memoryStorage());
  vi.stubGlobal('sessionStorage', memoryStorage());
});

async function contextOf(companyId: string, permissions: unknown, facts?: Record<string, unknown>) {
  sessionStorage.setItem('company_id', companyId);
  sessionStorage.setItem('permissions', JSON.stringify({ company_id: '12', permissions }));
  const { tourContext } = await import('./context.ts');
  return tourContext(facts);
}

test('stored permissions count for their own company alone, and without blanks', async () => {
  const context = await contextOf('12', [' settings-access ', '', null]);
  expect(context).toMatchObject({ companyId: '12', region: 'rs', permissions: ['settings-access'] });
  expect(context.hasPermission('settings-access')).toBe(true);
  expect(context.hasPermission('email-access')).toBe(false);
});

test.each([
  ['of another company', '13', ['*'], false],
  ['that are no list', '12', '*', false],
  ['to everything', '12', ['*'], true]
])('permissions %s', async (_promise, companyId, permissions, held) => {
  expect((await contextOf(companyId, permissions)).hasPermission('email-access')).toBe(held);
});

test('the starting page has the last word', async () => {
  const facts = { region: 'eu', sefConfigured: true };
  expect(await contextOf('12', [], facts)).toMatchObject(facts);
});
