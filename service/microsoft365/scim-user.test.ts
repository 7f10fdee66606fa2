/*
 * Tests how a directory's records and PATCH operations become a ScimUser. Nearly all cases begin
 * from one person, marko, and apply one operation to him. The tables cover what is accepted, how
 * roles are read and what is refused; the last test covers size.
 */
import { expect, test } from 'vitest';
import { workOf } from '#tests/work.ts';
import { patchUser, readUser, rolesOf, ScimRefusal, userSchema } from './scim-user.ts';

/**
 * Shared by the tests, which works only because patchUser changes a copy. He is active, though the
 * record doesn't say so, by readUser's default.
 */
const marko = readUser({
  schemas: [userSchema],
  userName: 'marko@firma.rs',
  name: { givenName: 'Marko' },
  emails: [{ primary: true, type: 'work', value: 'marko@firma.rs' }],
  roles: [{ value: 'Finance' }]
});

test.each([
  ['a flag as text', { op: 'Replace', path: 'active', value: 'False' }, { active: false }],
  ['a value without a path', { op: 'replace', value: { active: false } }, { active: false }],
  [
    'a field by its whole name',
    { op: 'Add', path: `${userSchema}:active`, value: 'False' },
    { active: false }
  ],
  [
    'a part of a known entry',
    { op: 'Replace', path: 'emails[type eq "work"].value', value: 'm@firma.rs' },
    { emails: [{ primary: true, type: 'work', value: 'm@firma.rs' }] }
  ],
  [
    'a part of an entry that isn’t there yet',
    { op: 'Replace', path: 'emails[type eq "home"].value', value: 'h@x.rs' },
    { emails: [...marko.emails!, { type: 'home', value: 'h@x.rs' }] }
  ],
  [
    'names with dots, beside fields that nobody keeps',
    {
      op: 'Add',
      value: {
        'name.familyName': 'Ilić',
        displayName: 'Marko Ilić',
        'urn:ietf:params:scim:schemas:extension:enterprise:2.0:User:department': 'Nabavka'
      }
    },
    { name: { givenName: 'Marko', familyName: 'Ilić' }, displayName: 'Marko Ilić' }
  ],
  ['the removal of all roles', { op: 'Remove', path: 'roles' }, { roles: undefined }],
  ['a name that is none', { op: 'replace', path: 'name', value: null }, { name: undefined }],
  ['a name that every object has', { op: 'add', path: 'constructor.name', value: 'x' }, {}]
])('%s', (_form, operation, changes) => {
  // The third column holds only what differs from marko. toEqual treats a field that is undefined
  // like a missing one, so removals can be written as undefined.
  expect(patchUser(marko, [operation])).toEqual({ ...marko, ...changes });
});

// An object, an object whose value is itself JSON, and a bare text.
test.each([
  ['Finance', [{ value: 'Finance' }]],
  ['Sales', [{ value: '{"id":"7","value":"Sales","displayName":"Prodaja"}' }]],
  ['Office', 'Office']
])('the role %s', (name, roles) => expect(rolesOf({ roles })).toEqual([name]));

test.each([
  ['invalidValue', { op: 'replace', path: 'active', value: 'no' }],
  ['invalidValue', { op: 'remove', path: 'active' }],
  ['invalidPath', { op: 'replace', path: '__proto__.x', value: 1 }],
  ['noTarget', { op: 'remove' }],
  ['invalidSyntax', { op: 'move', path: 'active', value: true }]
])('%s', (scimType, operation) => {
  // The error is caught as a value, so that its class and its fields can both be looked at. If
  // nothing is thrown it is undefined, and the next line fails.
  const refusal = (() => {
    try {
      patchUser(marko, [operation]);
    } catch (error) {
      return error;
    }
  })();
  expect(refusal).toBeInstanceOf(ScimRefusal);
  expect(refusal).toMatchObject({ scimType, status: 400 });
});

test('a person with a hundred thousand addresses holds nobody up', async () => {
  // Comparing each new entry with each known one would take 100,000 × 100,000 steps, which the
  // limit below wouldn't allow. The list must be refused as well.
  const emails = Array.from({ length: 100_000 }, (_, number) => ({ value: `${number}@firma.rs` }));
  const addAll = () => patchUser({ ...marko, emails }, [{ op: 'add', path: 'emails', value: emails }]);
  expect(await workOf(() => expect(addAll).toThrow(ScimRefusal))).toBeLessThan(1000);
});
