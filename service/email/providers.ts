import type { GmailSyncScope, MailProvider, MailServer } from '#contract/email-inboxes.ts';
import type { Database } from '../core/database.ts';
import { Connection, googleServer, microsoftServer } from '../core/oauth.ts';
import type { Service } from '../core/service.ts';
import { connectImap } from './imap-threads.ts';
import { SignInRefused, type Mailbox } from './mailbox.ts';
import { openSampleMailbox, sendBySample } from './sample-server.ts';
import { sendBySmtp, type Letter, type Outcome, type SmtpSignIn } from './smtp.ts';

export type InboxRow = {
  id: string;
  company_id: string;
  user_id: string | null;
  email: string;
  display_name: string;
  provider: 'google_oauth' | 'microsoft_oauth' | 'imap';
  username: string;
  imap: string | null;
  smtp: string | null;
  password: string | null;
  refresh_token: string | null;
  is_sample: number;
  state: 'ready' | 'syncing' | 'sign_in' | 'unreachable';
  last_synced_at: string | null;
  scope: string;
  connected_at: string;
  size_bytes: number;
  version: number;
};

const codes = {
  notConfigured: 'MAIL_PROVIDER_NOT_CONFIGURED',
  unreachable: 'MAIL_PROVIDER_UNREACHABLE',
  refused: 'MAIL_SIGN_IN_REFUSED'
};

type Provider = { connection: Connection; imap: MailServer; smtp: MailServer };

export const oauthProviders: Record<MailProvider, Provider> = {
  google: {
    connection: new Connection({
      name: 'Gmail',
      server: googleServer,
      scope: 'openid email https://mail.google.com/',
      // Only with both does Google give a token that outlasts the hour.
      parameters: { access_type: 'offline', prompt: 'consent' },
      registration: () => ({
        id: process.env.GOOGLE_MAIL_CLIENT_ID,
        secret: process.env.GOOGLE_MAIL_CLIENT_SECRET
      }),
      accounts: 'email_inboxes',
      codes
    }),
    imap: { host: 'imap.gmail.com', port: 993, security: 'tls' },
    smtp: { host: 'smtp.gmail.com', port: 465, security: 'tls' }
  },
  microsoft: {
    connection: new Connection({
      name: 'Outlook',
      server: microsoftServer,
      scope:
        'openid email offline_access https://outlook.office.com/IMAP.AccessAsUser.All https://outlook.office.com/SMTP.Send',
      registration: () => ({
        id: process.env.MICROSOFT_MAIL_CLIENT_ID,
        secret: process.env.MICROSOFT_MAIL_CLIENT_SECRET
      }),
      accounts: 'email_inboxes',
      codes
    }),
    imap: { host: 'outlook.office365.com', port: 993, security: 'tls' },
    smtp: { host: 'smtp.office365.com', port: 587, security: 'starttls' }
  }
};

const providerOf = ({ provider }: InboxRow) =>
  provider === 'imap' ? undefined : oauthProviders[provider === 'google_oauth' ? 'google' : 'microsoft'];

/** None where the data came here without the key that has sealed it. */
function passwordOf(db: Database, sealed: string | null) {
  const password = sealed && db.vault.open(sealed);
  if (!password) throw new SignInRefused('The password of this mailbox is not known here');
  return password;
}

const categoryPrefix = 'CATEGORY_';

/** Which folders and categories of a Gmail mailbox are fetched; all where nothing was chosen. */
function chosenParts({ provider, scope }: InboxRow) {
  const { mode, label_ids: ids } = JSON.parse(scope) as GmailSyncScope;
  if (provider !== 'google_oauth' || mode === 'all') return { categories: [], folders: undefined };
  const isCategory = (id: string) => id.startsWith(categoryPrefix);
  return {
    categories: ids.filter(isCategory).map((id) => id.slice(categoryPrefix.length).toLowerCase()),
    folders: ids.filter((id) => !isCategory(id))
  };
}

/** Opens a mailbox, with all its folders, with what it was connected with. Whoever opens it also closes it. */
export async function openWhole(service: Service, inbox: InboxRow, categories: string[] = []) {
  return inbox.is_sample
    ? openSampleMailbox(service, inbox.email, categories)
    : signIn(service, inbox, categories);
}

/** What of a mailbox is kept here. */
export async function openMailbox(service: Service, inbox: InboxRow): Promise<Mailbox> {
  const { categories, folders } = chosenParts(inbox);
  const mailbox = await openWhole(service, inbox, categories);
  if (inbox.provider !== 'google_oauth') return mailbox;
  return {
    ...mailbox,
    // Each label is a folder there, and "all mail" holds the messages of all: without a choice that one is enough.
    folders: async () =>
      (await mailbox.folders()).filter(({ path, kind }) => {
        if (kind === 'sent' || kind === 'trash') return true;
        if (!folders) return kind !== 'other';
        return kind === 'inbox' ? categories.length > 0 || folders.includes(path) : folders.includes(path);
      })
  };
}

async function signIn(service: Service, inbox: InboxRow, categories: string[]) {
  const { db } = service;
  const { id, username, password, imap } = inbox;
  const provider = providerOf(inbox);
  if (!provider) {
    const auth = { user: username, pass: passwordOf(db, password) };
    return connectImap(service, JSON.parse(imap!) as MailServer, auth);
  }
  const { connection } = provider;
  const accessToken = await connection.accessToken(db, id);
  const open = (token: string) =>
    connectImap(service, provider.imap, { user: inbox.email, accessToken: token }, { categories });
  try {
    return await open(accessToken);
  } catch (error) {
    // A token can end before its time.
    if (!(error instanceof SignInRefused)) throw error;
    return open(await connection.accessToken(db, id, accessToken));
  }
}

/** Hands a letter to the mailbox's own server. */
export async function sendFrom(
  service: Service,
  inbox: InboxRow,
  letter: Letter,
  onBegin: () => void
): Promise<Outcome> {
  if (inbox.is_sample) return sendBySample(service, letter, onBegin);
  const provider = providerOf(inbox);
  const { db } = service;
  const server = provider?.smtp ?? (JSON.parse(inbox.smtp!) as MailServer);
  const signInWith: SmtpSignIn = provider
    ? { user: inbox.email, accessToken: (refused) => provider.connection.accessToken(db, inbox.id, refused) }
    : { user: inbox.username, password: passwordOf(db, inbox.password) };
  return sendBySmtp(service, server, signInWith, letter, onBegin);
}

/** Gmail and Outlook file what was sent themselves. */
export const filesSentItself = ({ provider, is_sample: isSample }: InboxRow) =>
  provider !== 'imap' && !isSample;
