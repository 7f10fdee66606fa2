/*
 * Follows invitations from the mail to membership: a new person, a withdrawn or used-up
 * invitation, and hostile names in the text. The helper invite creates the invitation directly and
 * takes its token from the last mail to that address; the tests then post to the resulting path as
 * a browser would. Every context() must reach the same database, since an account created through
 * one is invited through another.
 */
import { expect, test } from 'vitest';
import type { User } from '../core/access.ts';
import { createAccount } from './accounts.ts';
import { createInvitation } from './invitations.ts';
import { useVisitors } from './visitors.double.ts';

const { newBrowser, register, context, lastMail } = useVisitors();

/** Invites an account to the first sample company and answers the token of its mail. */
function invite(user: User) {
  const call = context();
  const company = call.db.one<{ id: string; name: string }>(
    "SELECT id, name FROM companies WHERE name LIKE 'Sava%'"
  )!;
  const invitedBy = call.db.one<User>("SELECT * FROM users WHERE username = 'milica.saric'")!;
  const { id } = createInvitation(call, { company, user, invitedBy, permissions: ['archive-document'] });
  // Without a matching link the token becomes an empty string, so a broken mail shows up later as
  // a failed accept call rather than here.
  const [, token = ''] = /\/invite\?token=([\w-]+)/.exec(lastMail(user.email)) ?? [];
  return { id, company, path: `/user/invitations/${token}/accept` };
}

test('a new person joins by the mailed link and gets a first password', async () => {
  const { db, now } = context();
  const account = { username: 'nova_osoba', email: 'nova@primer.rs', first_name: 'Nova', last_name: 'Osoba' };
  // No passwordHash is given, so the account starts without a password, and accepting has to hand
  // out a token for choosing one.
  const { company, path } = invite(createAccount(db, account, now));
  const browser = newBrowser();
  const answer = await browser.call('POST', path);
  expect(answer).toMatchObject({ company_name: company.name, username: 'nova_osoba' });

  const link = `/user/password-links/${answer.password_token}`;
  const { accounts } = await browser.call('GET', link);
  const [{ user_id } = { user_id: '' }] = accounts;
  await browser.call('POST', link, { user_id, password: 'prva lozinka' });
  await browser.signIn('nova_osoba', 'prva lozinka');
  expect(await browser.call('GET', '/user/access')).toMatchObject({
    accesses: [{ company_id: company.id, permissions: ['archive-document'] }]
  });
  // Accepting also notifies the inviter, with the new person's full name as subtitle.
  expect(
    db.one(
      "SELECT username FROM notifications JOIN users ON users.id = user_id WHERE subtitle = 'Nova Osoba'"
    )
  ).toEqual({ username: 'milica.saric' });
  // The same link still answers after the password is chosen, but must not offer another chance to
  // set one.
  expect(await browser.call('POST', path), 'opened again').toMatchObject({ password_token: null });
});

test('a withdrawn invitation, or one whose member was removed, opens nothing', async () => {
  const call = context();
  const user = call.db.one<User>("SELECT * FROM users WHERE username = 'ana.kovac'")!;
  const withdrawn = invite(user);
  // Set directly in the database, so the accept call itself has to look at withdrawn_at.
  call.db.update('invitations', withdrawn.id, { withdrawn_at: call.now });
  const browser = newBrowser();
  const expired = { status: 410, code: 'INVITATION_EXPIRED' };
  expect(await browser.call('POST', withdrawn.path)).toMatchObject(expired);

  const { company, path } = invite(user);
  expect(await browser.call('POST', path)).toMatchObject({ status: 200, password_token: null });
  call.db.run('DELETE FROM members WHERE user_id = :userId AND company_id = :companyId', {
    userId: user.id,
    companyId: company.id
  });
  // This invitation was accepted once, and its member row is now deleted: the old mail must not
  // bring a removed member back.
  expect(await browser.call('POST', path)).toMatchObject(expired);
});

test('names of a person and a company stay in their line of a mail to strangers', async () => {
  // The line breaks sit inside the name, where they could start a paragraph of their own in the
  // mail.
  const { call } = await register({ first_name: 'Vera\r\n\r\nhttps://zamka.example' });
  const facts = {
    pib: '100002887',
    mb: '17123456',
    phone: '011',
    address: 'Ulica 1',
    city: 'Niš',
    zip: '18000'
  };
  const { company } = (await call('POST', '/company/mine', {
    ...facts,
    name: 'Firma\u2028Vaš nalog ističe',
    country: 'RS'
  })) as unknown as { company: { id: string } };
  const { roles } = (await call('GET', `/company/${company.id}/roles`)) as unknown as {
    roles: { id: string }[];
  };
  await call('POST', `/company/${company.id}/users`, {
    existing_user: false,
    username: 'stranac',
    email: 'stranac@primer.rs',
    role_id: roles[0]!.id
  });
  // Only the text before the first \n is compared, so a surviving break would cut the sentence
  // short. The four characters \r\n\r\n come out as one space, and so does U+2028.
  expect(lastMail('stranac@primer.rs').split('\n')[0]).toBe(
    'Vera https://zamka.example Novak vas poziva u firmu Firma Vaš nalog ističe:'
  );
});
