/*
 * Checks the adding of people and the loading of the list where answers are refused, late or lost.
 * The service is replaced by answers set in each test, so the order in which they arrive can be
 * chosen. The real stores and the real reading of failures run against them.
 */
import { AxiosError, AxiosHeaders, type AxiosResponse } from 'axios';
import { expect, test, vi } from 'vitest';
import { listLinkedEmails } from '#contract/accountant-delivery.ts';
import { addCompanyUser, listCompanyUsers, type CompanyUser } from '#contract/people.ts';
import { useAnswers } from '#core/answers.double.ts';
import { translate } from '#core/language.svelte.ts';
import { readAddUserFailure } from './failures.ts';
import { MemberAdding } from './new-member.svelte.ts';
import { People } from './store.svelte.ts';

const { answerTo, loseNextAnswer } = useAnswers();

// The rows go down the order of the reader: a known code, words in any case and in two languages,
// the status when code and field are unknown, and at last an answer without a body.
test.each([
  [409, { code: 'ALREADY_MEMBER', field: 'username' }, 'ALREADY_MEMBER', 'username'],
  [400, { error: 'The User Already Exists' }, 'USERNAME_TAKEN', undefined],
  [400, { error: 'Korisnik već ima pristup' }, 'ALREADY_MEMBER', undefined],
  [403, { code: 'SOMETHING_NEW', field: 'shoe' }, 'ROLE_FORBIDDEN', undefined],
  [500, undefined, 'ADD_USER_FAILED', undefined]
])('a person refused with %s %j is explained', (status, data, code, field) => {
  const config = { headers: new AxiosHeaders() };
  const response = { status, data, config } as AxiosResponse;
  expect(readAddUserFailure(new AxiosError('', undefined, config, {}, response))).toEqual({ code, field });
});

test('whoever was removed is not brought back by an older answer', async () => {
  // Held back by hand, so that the first request is still open when the second one is answered.
  const early = Promise.withResolvers<{ users: CompanyUser[]; invitations: [] }>();
  answerTo(listLinkedEmails, () => ({ data: { firm_name: '', linked: [] } }));
  answerTo(listCompanyUsers, () => early.promise);
  const people = new People();
  const loading = people.loadMembers();
  answerTo(listCompanyUsers, () => ({ users: [], invitations: [] }));
  await people.loadMembers();
  // The older answer, with the removed person in it, arrives last and must change nothing.
  early.resolve({ users: [{ id: 'nikola' } as CompanyUser], invitations: [] });
  await loading;
  expect(people.members).toEqual([]);
});

// The service may have added the person although no answer came, so the text must speak of a safe
// repeat and not of a failure.
test('nobody is said to be missing when only the answer got lost', async () => {
  vi.stubGlobal('location', new URL('https://velmora.example/'));
  answerTo(addCompanyUser, () => ({ invited: true }));
  const adding = new MemberAdding(new People());
  adding.open();
  Object.assign(adding.form, { username: 'ivan.p', email: 'ivan@firma.rs', roleId: 'office' });
  loseNextAnswer();
  await adding.save();
  expect(adding.fault?.text).toBe(translate('errors.repeatIsSafe'));
});
