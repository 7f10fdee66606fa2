import { expect, test } from 'vitest';
import { findNewMemberFaults, type NewMember } from './new-member.ts';

const member = { username: 'vera.novak', email: 'a@b.c', existingUser: false, roleId: '1' };

test.each<[string, Partial<NewMember>, object]>([
  ['a complete one', {}, {}],
  ['no name', { username: ' ' }, { username: 'USERNAME_REQUIRED' }],
  ['a short name', { username: 'ab' }, { username: 'USERNAME_INVALID' }],
  ['a short name of old', { username: 'ab', email: '', existingUser: true }, {}],
  ['an address without a dot', { email: 'a@b' }, { email: 'EMAIL_INVALID' }],
  ['eight emoji as password', { password: '😀'.repeat(8) }, {}],
  ['72 bytes', { password: '€'.repeat(24) }, {}],
  ['75 bytes', { password: '€'.repeat(25) }, { password: 'PASSWORD_TOO_LONG' }],
  ['two passwords', { password: 'dovoljno', password2: 'drugacije' }, { password2: 'PASSWORD_MISMATCH' }],
  ['no role', { roleId: '' }, { role: 'ROLE_REQUIRED' }]
])('%s', (_case, changes, faults) => {
  expect(findNewMemberFaults({ ...member, ...changes })).toEqual(faults);
});
