import { v7 as newId } from 'uuid';
import type { EmailContact } from '#contract/email-drafts.ts';
import {
  authorizeGoogleContacts,
  connectGoogleContacts,
  disconnectGoogleContacts,
  listGoogleContactsAccounts,
  syncGoogleContacts,
  type GoogleContactsAccount
} from '#contract/share-workflows.ts';
import { defineStep, type Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { companyOf, handle, handleSlowly } from '../core/handle.ts';
import { consentOf, Connection, googleServer } from '../core/oauth.ts';
import { notFound } from '../core/refusal.ts';

defineStep(
  '2027-01-01 email: address books at Google',
  `CREATE TABLE google_contacts_accounts (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     google_email TEXT NOT NULL COLLATE NOCASE,
     -- Sealed; none for the account of the sample data.
     refresh_token TEXT, last_synced_at TEXT,
     UNIQUE (company_id, user_id, google_email)
   );
   CREATE TABLE google_contacts (
     account_id TEXT NOT NULL REFERENCES google_contacts_accounts (id) ON DELETE CASCADE,
     email TEXT NOT NULL COLLATE NOCASE, name TEXT NOT NULL, PRIMARY KEY (account_id, email)
   ) WITHOUT ROWID;`
);

const google = new Connection({
  name: 'Google',
  server: googleServer,
  scope: 'openid email https://www.googleapis.com/auth/contacts.readonly',
  // Only with both does Google give a token that outlasts the hour.
  parameters: { access_type: 'offline', prompt: 'consent' },
  registration: () => ({
    id: process.env.GOOGLE_CONTACTS_CLIENT_ID,
    secret: process.env.GOOGLE_CONTACTS_CLIENT_SECRET
  }),
  accounts: 'google_contacts_accounts',
  codes: {
    notConfigured: 'GOOGLE_CONTACTS_NOT_CONFIGURED',
    unreachable: 'GOOGLE_CONTACTS_UNREACHABLE',
    refused: 'GOOGLE_ACCOUNT_REFUSED'
  }
});

type Person = { names?: { displayName?: string }[]; emailAddresses?: { value?: string }[] };
type Contact = { name: string; email: string };

async function fetchContacts(db: Database, accountId: string) {
  const contacts: Contact[] = [];
  let pageToken = '';
  do {
    const query = new URLSearchParams({ personFields: 'names,emailAddresses', pageSize: '1000', pageToken });
    const page = await google.read<{ connections?: Person[]; nextPageToken?: string }>(
      db,
      accountId,
      `https://people.googleapis.com/v1/people/me/connections?${query}`
    );
    for (const { names, emailAddresses = [] } of page.connections ?? [])
      for (const { value } of emailAddresses)
        if (value) contacts.push({ name: names?.[0]?.displayName ?? '', email: value });
    pageToken = page.nextPageToken ?? '';
  } while (pageToken);
  return contacts;
}

export function keepGoogleContacts(db: Database, accountId: string, contacts: Contact[], now: string) {
  db.run('DELETE FROM google_contacts WHERE account_id = :accountId', { accountId });
  for (const contact of contacts)
    db.run('INSERT OR IGNORE INTO google_contacts VALUES (:accountId, :email, :name)', {
      accountId,
      ...contact
    });
  db.update('google_contacts_accounts', accountId, { last_synced_at: now });
}

type Owner = { companyId: string; userId: string };

const listAccounts = (db: Database, { companyId, userId }: Owner) =>
  db.all<GoogleContactsAccount & { refresh_token: string | null }>(
    `SELECT id, google_email, last_synced_at, refresh_token,
       (SELECT count(*) FROM google_contacts WHERE account_id = id) AS contact_count
     FROM google_contacts_accounts WHERE company_id = :companyId AND user_id = :userId ORDER BY google_email`,
    { companyId, userId }
  );

function findAccount(db: Database, owner: Owner, id: string) {
  const account = listAccounts(db, owner).find((one) => one.id === id);
  if (!account) throw notFound('This Google account');
  return account;
}

const toAnswer = ({
  refresh_token: _token,
  ...account
}: ReturnType<typeof findAccount>): GoogleContactsAccount => account;

/** What the user's own address books hold, for whoever writes to somebody. */
export const listGoogleContacts = (db: Database, { companyId, userId }: Owner) =>
  db.all<EmailContact>(
    `SELECT name, email, 'google_contacts' AS source FROM google_contacts
     WHERE account_id IN (
       SELECT id FROM google_contacts_accounts WHERE company_id = :companyId AND user_id = :userId
     ) ORDER BY name`,
    { companyId, userId }
  );

companyOf(
  'contactsAccountId',
  (db, id) =>
    db.one<{ company_id: string }>('SELECT company_id FROM google_contacts_accounts WHERE id = :id', { id })
      ?.company_id
);

handle(listGoogleContactsAccounts, ({ db, company, user }) =>
  listAccounts(db, { companyId: company.id, userId: user.id }).map(toAnswer)
);

handleSlowly(authorizeGoogleContacts, async (call) => ({
  url: await google.consentAddress(consentOf(call, call.query.state))
}));

handleSlowly(connectGoogleContacts, async (call) => {
  const { db, company, user, body, now, change } = call;
  const { email, refreshToken } = await google.redeem(body.code, consentOf(call, body.state));
  const owner = { companyId: company.id, userId: user.id };
  const { id } = change(() => {
    db.run(
      `INSERT INTO google_contacts_accounts (id, company_id, user_id, google_email, refresh_token)
       VALUES (:id, :companyId, :userId, :email, :refreshToken)
       ON CONFLICT DO UPDATE SET refresh_token = :refreshToken`,
      { id: newId(), ...owner, email, refreshToken }
    );
    return listAccounts(db, owner).find((account) => account.google_email === email)!;
  });
  // The account stands even when its address book can't be read yet.
  const contacts = await fetchContacts(db, id).catch(() => undefined);
  return change(() => {
    if (contacts) keepGoogleContacts(db, id, contacts, now);
    return toAnswer(findAccount(db, owner, id));
  });
});

handleSlowly(syncGoogleContacts, async ({ db, company, user, params, now, change }) => {
  const owner = { companyId: company.id, userId: user.id };
  const { id, refresh_token: token } = findAccount(db, owner, params.contactsAccountId);
  const contacts = token ? await fetchContacts(db, id) : undefined;
  return change(() => {
    if (contacts) keepGoogleContacts(db, id, contacts, now);
    else db.update('google_contacts_accounts', id, { last_synced_at: now });
    return toAnswer(findAccount(db, owner, id));
  });
});

handle(disconnectGoogleContacts, ({ db, company, user, params }) => {
  const { id } = findAccount(db, { companyId: company.id, userId: user.id }, params.contactsAccountId);
  db.run('DELETE FROM google_contacts_accounts WHERE id = :id', { id });
});

during('member.removed', (db, owner) => {
  db.run('DELETE FROM google_contacts_accounts WHERE company_id = :companyId AND user_id = :userId', owner);
});
