import { expect, test } from 'vitest';
import { emptyGrant, findGrantFault } from './support-grant.ts';

const grant = { ...emptyGrant, support_user_id: 'u', reason: 'Ne vidimo polisu' };

test.each([
  ['a usual grant', grant, 24, undefined],
  ['an hour and a half', { ...grant, hours: '1,5' }, 24, undefined],
  ['the longest time', { ...grant, hours: '24' }, 24, undefined],
  ['a day, where the service names no limit', { ...grant, hours: '24' }, 0, undefined],
  ['more than the longest time', { ...grant, hours: '9' }, 8, 'hours'],
  ['no time', { ...grant, hours: '0' }, 24, 'hours'],
  ['an empty time', { ...grant, hours: ' ' }, 24, 'hours'],
  ['words for a time', { ...grant, hours: 'dva' }, 24, 'hours'],
  ['nine letters between blanks', { ...grant, reason: '  123456789  ' }, 24, 'reason'],
  ['nobody', { ...grant, support_user_id: '' }, 24, 'support_user_id']
])('%s', (_case, form, mostHours, fault) => {
  expect(findGrantFault(form, mostHours)).toBe(fault);
});
