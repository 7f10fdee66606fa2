import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, Name, nullable, OperationId, seen } from './shapes.ts';

const Text = Type.String({ maxLength: 300 });
const Address = Type.String({ format: 'email', maxLength: 254 });

/** Where a mailbox that was set up by hand is reached. "none" is accepted for servers on this machine only. */
export const MailServer = Type.Object({
  host: Type.String({ minLength: 1, maxLength: 253 }),
  port: Type.Integer({ minimum: 1, maximum: 65_535 }),
  security: Type.Enum(['tls', 'starttls', 'none'])
});
export type MailServer = Static<typeof MailServer>;

export const inboxProviders = ['google_oauth', 'microsoft_oauth', 'imap'] as const;

export const EmailInbox = Type.Object({
  id: Id,
  email: Type.String(),
  display_name: Type.String(),
  /** None while it waits for a new owner, after the old one has left the company. */
  user_id: nullable(Id),
  owner_username: Type.String(),
  owner_name: Type.String(),
  provider: Type.Enum([...inboxProviders]),
  /**
   * "syncing" while its mail is fetched for the first time, "sign_in" once the provider refuses what it was connected
   * with, "unreachable" while its server doesn't answer.
   */
  state: Type.Enum(['ready', 'syncing', 'sign_in', 'unreachable']),
  last_synced_at: nullable(Instant),
  /** Of the folder "inbox". */
  unread_count: Type.Integer(),
  /** What its mail takes up here. */
  size_bytes: Type.Integer(),
  /** The user reads and writes in it; else he only administers it. */
  is_own: Type.Boolean(),
  /** For the owner of a mailbox set up by hand. Passwords are never answered. */
  username: Type.String(),
  imap: nullable(MailServer),
  smtp: nullable(MailServer),
  version: Type.Integer()
});
export type EmailInbox = Static<typeof EmailInbox>;

/** The user's own inboxes; with `scope`, for administrators, all of the company, without their mail. */
export const listEmailInboxes = endpoint('GET', '/email/inboxes', {
  access: company('email-access', 'settings-access'),
  query: Type.Object({ scope: Type.Optional(Type.Enum(['company'])) }),
  answer: Type.Object({ inboxes: Type.Array(EmailInbox) })
});

/** Of the company: whom inboxes are assigned to, and whom rules tell of a message. */
export const EmailColleague = Type.Object({ user_id: Id, name: Type.String(), email: Type.String() });
export type EmailColleague = Static<typeof EmailColleague>;

export const listEmailColleagues = endpoint('GET', '/email/colleagues', {
  access: company('email-access', 'settings-access'),
  answer: Type.Array(EmailColleague)
});

/** The folders of an inbox as its menu shows them, each with its unread messages; drafts with their number. */
export const EmailFolder = Type.Object({
  /** One of `mailFolderKinds`, else an id of its own. */
  id: Type.String(),
  /** As it is called at the provider; the six kinds are named by the page. */
  name: Type.String(),
  count: Type.Integer()
});
export type EmailFolder = Static<typeof EmailFolder>;

export const listEmailFolders = endpoint('GET', '/email/inboxes/:inboxId/folders', {
  access: company('email-access'),
  answer: Type.Array(EmailFolder)
});

const manualInbox = {
  display_name: Name({ maxLength: 300 }),
  /** Administrators may connect a mailbox for a colleague; without it, it is the user's own. */
  user_id: Type.Optional(Id),
  email: Address,
  username: Text,
  /** Left empty in a change it stays, as long as the servers do. */
  password: Type.String({ maxLength: 1000 }),
  imap: MailServer,
  smtp: MailServer
};

/**
 * Signs in at both servers first. 409 INBOX_EXISTS, MAIL_SIGN_IN_REFUSED; 502 MAIL_SERVER_UNREACHABLE,
 * MAIL_CERTIFICATE_INVALID, MAIL_ENCRYPTION_MISSING; 422 MAIL_PASSWORD_REQUIRED, MAIL_SECURITY_REQUIRED, and
 * MAIL_SERVER_INSIDE for one in the own network that `VELMORA_INNER_HOSTS` doesn't name. `field` says where the fault
 * lies: "imap", "smtp", "password" or "email".
 */
export const createEmailInbox = endpoint('POST', '/email/inboxes', {
  access: company('email-access', 'settings-access'),
  body: Type.Object({ ...manualInbox, operation_id: Type.Optional(OperationId) }),
  answer: EmailInbox
});

/**
 * A mailbox that was connected through its provider takes name and owner only. Address, servers and password are changed by
 * its owner alone, and whose it is by administrators: whoever gets it reads its mail.
 */
export const updateEmailInbox = endpoint('PUT', '/email/inboxes/:inboxId', {
  access: company('email-access', 'settings-access'),
  body: Type.Object({ ...Type.Partial(Type.Object(manualInbox)).properties, ...seen }),
  answer: EmailInbox
});

/** Its mail goes from here; at the provider everything stays. */
export const deleteEmailInbox = endpoint('DELETE', '/email/inboxes/:inboxId', {
  access: company('email-access', 'settings-access'),
  answer: Nothing
});

// ---- Gmail and Outlook

export const mailProviders = ['google', 'microsoft'] as const;
export type MailProvider = (typeof mailProviders)[number];

const Authorization = {
  provider: Type.Enum([...mailProviders]),
  user_id: Type.Optional(Id),
  display_name: Type.Optional(Name({ maxLength: 300 })),
  /** The address of the inbox that is connected again; another account is refused. */
  expected_email: Type.Optional(Address)
};

/** Where the user lets us read and send his mail. The provider brings `state` back, together with a code. */
export const authorizeEmailInbox = endpoint('GET', '/email/oauth/authorize', {
  access: company('email-access', 'settings-access'),
  query: Type.Object({ ...Authorization, state: Type.String({ maxLength: 500 }) }),
  answer: Type.Object({ url: Type.String() })
});

/** 409 WRONG_MAIL_ACCOUNT for another address than the expected one, INBOX_EXISTS. */
export const connectEmailInbox = endpoint('POST', '/email/oauth/authorize', {
  access: company('email-access', 'settings-access'),
  body: Type.Object({
    ...Authorization,
    code: Type.String({ minLength: 1, maxLength: 2000 }),
    state: Type.String({ maxLength: 500 })
  }),
  answer: EmailInbox
});

/** What of a Gmail mailbox is fetched: everything, or what carries one of the chosen labels. */
export const GmailSyncScope = Type.Object({
  mode: Type.Enum(['all', 'selected']),
  label_ids: Type.Array(Type.String({ maxLength: 300 }), { maxItems: 500 })
});
export type GmailSyncScope = Static<typeof GmailSyncScope>;

export const GmailLabel = Type.Object({
  id: Type.String(),
  name: Type.String(),
  group: Type.Enum(['category', 'user'])
});
export type GmailLabel = Static<typeof GmailLabel>;

export const getEmailInboxScope = endpoint('GET', '/email/inboxes/:inboxId/scope', {
  access: company('email-access', 'settings-access'),
  answer: Type.Object({ scope: GmailSyncScope, labels: Type.Array(GmailLabel) })
});

/**
 * What lies outside a narrower scope goes from here. 422 LABEL_REQUIRED, and VERSION_CONFLICT where the scope isn't the
 * `known` one any more.
 */
export const setEmailInboxScope = endpoint('PUT', '/email/inboxes/:inboxId/scope', {
  access: company('email-access', 'settings-access'),
  body: Type.Object({ ...GmailSyncScope.properties, known: Type.Optional(GmailSyncScope) }),
  answer: GmailSyncScope
});
