import { setImmediate as nextTurn } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { v7 as newId } from 'uuid';
import {
  authorizeEmailInbox,
  connectEmailInbox,
  createEmailInbox,
  deleteEmailInbox,
  getEmailInboxScope,
  listEmailColleagues,
  listEmailFolders,
  listEmailInboxes,
  setEmailInboxScope,
  updateEmailInbox,
  type EmailColleague,
  type EmailInbox,
  type GmailLabel,
  type GmailSyncScope,
  type MailServer
} from '#contract/email-inboxes.ts';
import { holdsAny, personSql, userIdOf, type Caller, type CompanyAccess } from '../core/access.ts';
import { folded } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { emptyBy } from '../core/ending.ts';
import { during, emit } from '../core/events.ts';
import { watchDeletedFiles } from '../core/files.ts';
import { handle, handleSlowly } from '../core/handle.ts';
import { consentOf } from '../core/oauth.ts';
import { forbidden, notFound, Refusal, versionConflict } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { findOwnInbox, isAdministrator } from './access.ts';
import { connectImap } from './imap-threads.ts';
import { SignInRefused, type Mailbox } from './mailbox.ts';
import { oauthProviders, openWhole, type InboxRow } from './providers.ts';
import { trySmtp } from './smtp.ts';
import { findInbox, later, minute, syncSoon } from './sync-job.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** Its mail goes with it, while this event can still read everything. */
    'email.inbox-deleted': { companyId: string; inboxId: string };
    /** Another user reads and writes in it from now on, as this administrator wants it. */
    'email.inbox-given': { companyId: string; inboxId: string; from: string | null; by: string };
  }
}

type Call = { db: Database; caller: Caller; company: CompanyAccess };

/** Who manages the company sees which inboxes there are, names and deletes them, without seeing their mail. */
const mayManage = ({ company }: Pick<Call, 'company'>) => holdsAny(company.permissions, ['settings-access']);

const shownSql = `
  SELECT email_inboxes.*, coalesce(users.username, '') AS owner_username,
    ${personSql()} AS owner_name,
    (SELECT total(unread_count) FROM email_thread_folders JOIN email_folders ON email_folders.id = folder_id
     WHERE inbox_id = email_inboxes.id AND kind = 'inbox' AND unread_count > 0) AS unread_count
  FROM email_inboxes LEFT JOIN users ON users.id = user_id`;

type ShownRow = InboxRow & Pick<EmailInbox, 'owner_username' | 'owner_name' | 'unread_count'>;

const isManual = ({ provider, is_sample: isSample }: InboxRow) => provider === 'imap' && !isSample;
const isOwner = ({ caller }: Pick<Call, 'caller'>, { user_id: owner }: InboxRow) =>
  owner !== null && owner === userIdOf(caller);

function show(call: Pick<Call, 'caller'>, row: ShownRow): EmailInbox {
  const isOwn = isOwner(call, row);
  const hasServers = isOwn && isManual(row);
  return {
    id: row.id,
    email: row.email,
    display_name: row.display_name,
    user_id: row.user_id,
    owner_username: row.owner_username,
    owner_name: row.owner_name,
    provider: row.provider,
    state: row.state,
    last_synced_at: row.last_synced_at,
    unread_count: isOwn ? row.unread_count : 0,
    size_bytes: row.size_bytes,
    is_own: isOwn,
    username: isOwn ? row.username : '',
    imap: hasServers ? (JSON.parse(row.imap!) as MailServer) : null,
    smtp: hasServers ? (JSON.parse(row.smtp!) as MailServer) : null,
    version: row.version
  };
}

const showInbox = (call: Call, id: string) =>
  show(call, call.db.one<ShownRow>(`${shownSql} WHERE email_inboxes.id = :id`, { id })!);

/** The user's own, or any of the company for whoever may do more there. */
function findManagedInbox(call: Call, id: string, mayDoMore: (call: Call) => boolean = mayManage) {
  const inbox = findInbox(call.db, id);
  if (inbox?.company_id !== call.company.id) throw notFound('This inbox');
  if (!isOwner(call, inbox) && !mayDoMore(call)) throw notFound('This inbox');
  return inbox;
}

handle(listEmailInboxes, (call) => {
  const { db, company, caller, query } = call;
  if (query.scope && !mayManage(call)) throw forbidden();
  const rows = db.all<ShownRow>(
    `${shownSql} WHERE company_id = :companyId AND (:all OR user_id = :userId)
     ORDER BY ${folded('display_name')}, email_inboxes.email`,
    { companyId: company.id, all: Boolean(query.scope), userId: userIdOf(caller) }
  );
  return { inboxes: rows.map((row) => show(call, row)) };
});

handle(listEmailColleagues, ({ db, company }) =>
  db.all<EmailColleague>(
    `SELECT user_id, ${personSql()} AS name, email
     FROM members JOIN users ON users.id = user_id WHERE company_id = :id ORDER BY ${folded(personSql())}`,
    { id: company.id }
  )
);

handle(listEmailFolders, (call) => {
  const { id } = findOwnInbox(call, call.params.inboxId);
  const folders = call.db.all<{ id: string; name: string; kind: string; count: number }>(
    `SELECT id, name, kind, (SELECT total(unread_count) FROM email_thread_folders
       WHERE folder_id = email_folders.id AND unread_count > 0) AS count
     FROM email_folders WHERE inbox_id = :id ORDER BY ${folded('name')}`,
    { id }
  );
  const { count } = call.db.one<{ count: number }>(
    "SELECT count(*) AS count FROM email_drafts WHERE inbox_id = :id AND send_state <> 'sent'",
    { id }
  )!;
  return [
    // Drafts are written here and not at the provider.
    { id: 'drafts', name: 'Drafts', count },
    ...folders.map((folder) => ({
      id: folder.kind === 'other' ? folder.id : folder.kind,
      name: folder.name,
      count: folder.count
    }))
  ];
});

/** For whom an inbox is connected: nobody but an administrator does that for a colleague. */
function ownerOf(call: Call, wanted?: string) {
  const own = userIdOf(call.caller)!;
  return !wanted || wanted === own ? own : receiverOf(call, wanted);
}

/** Whoever gets a mailbox reads all that was and will be written there, such as links to new passwords. */
function receiverOf(call: Call, wanted: string) {
  if (!isAdministrator(call)) throw forbidden();
  const isMember = call.db.one('SELECT 1 FROM members WHERE company_id = :companyId AND user_id = :wanted', {
    companyId: call.company.id,
    wanted
  });
  if (!isMember) throw notFound('This user');
  return wanted;
}

function refuseKnown({ db, company }: Call, email: string, exceptId = '') {
  const known = db.one(
    'SELECT 1 FROM email_inboxes WHERE company_id = :companyId AND email = :email AND id <> :exceptId',
    { companyId: company.id, email, exceptId }
  );
  if (known) {
    throw new Refusal(409, 'INBOX_EXISTS', 'This mailbox is connected already', {
      details: { field: 'email' }
    });
  }
}

const passwordRequired = (reason: string) =>
  new Refusal(422, 'MAIL_PASSWORD_REQUIRED', reason, { details: { field: 'password' } });

type Manual = { username: string; password: string; imap: MailServer; smtp: MailServer };

/** Signs in at both servers, so that a mistake shows while the form is open. */
async function tryServers(service: Service, { username, password, imap, smtp }: Manual) {
  let mailbox: Mailbox | undefined;
  try {
    mailbox = await connectImap(service, imap, { user: username, pass: password });
  } catch (error) {
    throw refusalOf(error, 'imap');
  } finally {
    mailbox?.close();
  }
  await trySmtp(service, smtp, { user: username, password }).catch((error: unknown) => {
    throw refusalOf(error, 'smtp');
  });
}

function refusalOf(error: unknown, server: 'imap' | 'smtp') {
  const details = { field: server };
  if (error instanceof Refusal) return new Refusal(error.status, error.code, error.message, { details });
  if (error instanceof SignInRefused) {
    return new Refusal(409, 'MAIL_SIGN_IN_REFUSED', 'The server refuses this password', {
      details: { field: 'password' }
    });
  }
  // SMTP's library has codes of its own, and keeps what Node has said beside them.
  const {
    code = '',
    originalCode = code,
    tlsFailed
  } = error as Record<'code' | 'originalCode', string> & {
    tlsFailed?: boolean;
  };
  if (/CERT|SIGNATURE|HOSTNAME/.test(originalCode))
    return new Refusal(502, 'MAIL_CERTIFICATE_INVALID', "The server's certificate isn't valid", { details });
  if (code === 'ETLS' || tlsFailed || originalCode === 'ERR_SSL_WRONG_VERSION_NUMBER')
    return new Refusal(502, 'MAIL_ENCRYPTION_MISSING', 'The server offers no such encryption', { details });
  return new Refusal(502, 'MAIL_SERVER_UNREACHABLE', "The mail server can't be reached", { details });
}

handleSlowly(createEmailInbox, async (call) => {
  const { db, company, body, now, change } = call;
  const userId = ownerOf(call, body.user_id);
  if (!body.password) throw passwordRequired('The mailbox needs its password');
  await tryServers(call.service, body);
  return change(() => {
    // Only here: who asks again after a lost answer gets the first one.
    refuseKnown(call, body.email);
    const id = newId();
    db.insert('email_inboxes', {
      id,
      company_id: company.id,
      user_id: userId,
      email: body.email,
      display_name: body.display_name,
      provider: 'imap',
      username: body.username,
      password: db.vault.seal(body.password),
      imap: JSON.stringify(body.imap),
      smtp: JSON.stringify(body.smtp),
      state: 'syncing',
      connected_at: now
    });
    syncSoon(db, { id, company_id: company.id });
    return showInbox(call, id);
  });
});

handleSlowly(updateEmailInbox, async (call) => {
  const { db, company, params, body, change } = call;
  const inbox = findManagedInbox(call, params.inboxId);
  const isGiven = Boolean(body.user_id) && body.user_id !== inbox.user_id;
  const shared = {
    display_name: body.display_name ?? inbox.display_name,
    user_id: isGiven ? receiverOf(call, body.user_id!) : inbox.user_id
  };
  const email = isManual(inbox) && body.email !== inbox.email ? body.email : undefined;
  const servers = isManual(inbox) && changedServers(db, inbox, body);
  // What its owner writes goes through them, and what they bring is filed in his name.
  if ((email || servers) && !isOwner(call, inbox)) throw forbidden();
  if (servers) await tryServers(call.service, servers);
  return change(() => {
    if (email) refuseKnown(call, email, inbox.id);
    // Labels are the notes of whoever made them, and he has shared his own conversations, not those of the next owner.
    if (isGiven)
      for (const table of ['email_thread_labels', 'email_shares'])
        db.run(
          `DELETE FROM ${table} WHERE thread_id IN (SELECT id FROM email_threads WHERE inbox_id = :id)`,
          { id: inbox.id }
        );
    db.updateVersion('email_inboxes', inbox.id, body.version ?? inbox.version, {
      ...shared,
      ...(email && { email }),
      ...(servers && {
        username: servers.username,
        password: db.vault.seal(servers.password),
        imap: JSON.stringify(servers.imap),
        smtp: JSON.stringify(servers.smtp),
        state: 'ready'
      })
    });
    if (isGiven)
      emit(db, 'email.inbox-given', {
        companyId: company.id,
        inboxId: inbox.id,
        from: inbox.user_id,
        by: userIdOf(call.caller)!
      });
    syncSoon(db, inbox);
    return showInbox(call, inbox.id);
  });
});

/**
 * What a mailbox is to be reached with from now on; nothing where that stays. A password that was left empty is kept for
 * the servers that know it, and never told to others.
 */
function changedServers(db: Database, inbox: InboxRow, wanted: Partial<Manual>): Manual | undefined {
  const imap = JSON.parse(inbox.imap!) as MailServer;
  const smtp = JSON.parse(inbox.smtp!) as MailServer;
  const next = {
    username: wanted.username ?? inbox.username,
    imap: wanted.imap ?? imap,
    smtp: wanted.smtp ?? smtp
  };
  const isSame = (one: MailServer, other: MailServer) =>
    one.host === other.host && one.port === other.port && one.security === other.security;
  const staysThere = isSame(imap, next.imap) && isSame(smtp, next.smtp);
  if (!wanted.password && staysThere && next.username === inbox.username) return;
  const password = wanted.password || (staysThere && inbox.password && db.vault.open(inbox.password));
  if (!password) {
    throw passwordRequired('Another server needs the password again');
  }
  return { ...next, password };
}

emptyBy((db, companyId) =>
  db.run(
    `DELETE FROM email_threads WHERE id IN (
       SELECT email_threads.id FROM email_inboxes JOIN email_threads ON inbox_id = email_inboxes.id
       WHERE company_id = :companyId LIMIT 20)`,
    { companyId }
  )
);

handleSlowly(deleteEmailInbox, async (call) => {
  const { db, company, params, change } = call;
  const { id } = findManagedInbox(call, params.inboxId);
  // Nothing is fetched any more.
  db.update('email_inboxes', id, { state: 'sign_in' });
  const tellOfFiles = watchDeletedFiles(db);
  // Others get their answers in between.
  for (let gone = 1; gone > 0; await nextTurn()) {
    gone = db.transaction(() => {
      const some = db.run(
        'DELETE FROM email_threads WHERE id IN (SELECT id FROM email_threads WHERE inbox_id = :id LIMIT 50)',
        { id }
      );
      tellOfFiles();
      return some;
    });
  }
  change(() => {
    emit(db, 'email.inbox-deleted', { companyId: company.id, inboxId: id });
    db.run('DELETE FROM email_inboxes WHERE id = :id', { id });
    tellOfFiles();
  });
});

/** His mailboxes wait for a new owner, whom an administrator names. */
during('member.removed', (db, { companyId, userId }) => {
  db.run('UPDATE email_inboxes SET user_id = NULL WHERE company_id = :companyId AND user_id = :userId', {
    companyId,
    userId
  });
});

// ---- Gmail and Outlook

handleSlowly(authorizeEmailInbox, async (call) => {
  ownerOf(call, call.query.user_id);
  const { connection } = oauthProviders[call.query.provider];
  return { url: await connection.consentAddress(consentOf(call, call.query.state)) };
});

handleSlowly(connectEmailInbox, async (call) => {
  const { db, company, body, now, change } = call;
  const userId = ownerOf(call, body.user_id);
  const { email, refreshToken } = await oauthProviders[body.provider].connection.redeem(
    body.code,
    consentOf(call, body.state)
  );
  const wanted = body.expected_email?.toLowerCase();
  if (wanted && wanted !== email.toLowerCase()) {
    throw new Refusal(409, 'WRONG_MAIL_ACCOUNT', `This is the account ${email}`, { details: { email } });
  }
  return change(() => {
    const known = db.one<InboxRow>(
      'SELECT * FROM email_inboxes WHERE company_id = :companyId AND email = :email',
      { companyId: company.id, email }
    );
    if (known && !wanted) refuseKnown(call, email);
    const id = known ? findManagedInbox(call, known.id, isAdministrator).id : newId();
    const connected = { refresh_token: refreshToken, state: 'syncing' };
    if (known) db.update('email_inboxes', id, connected);
    else {
      db.insert('email_inboxes', {
        id,
        company_id: company.id,
        user_id: userId,
        email,
        display_name: body.display_name?.trim() || email,
        provider: `${body.provider}_oauth`,
        username: email,
        connected_at: now,
        ...connected
      });
    }
    // What is wanted of a new Gmail mailbox is asked next, and the answer begins the first synchronisation. Whoever closes
    // the window instead gets all of it.
    const isAsked = !known && body.provider === 'google';
    syncSoon(db, { id, company_id: company.id }, isAsked ? later(15 * minute) : undefined);
    return showInbox(call, id);
  });
});

const categories = ['PRIMARY', 'PROMOTIONS', 'SOCIAL', 'UPDATES', 'FORUMS'];

handleSlowly(getEmailInboxScope, async (call) => {
  const inbox = findManagedInbox(call, call.params.inboxId, isAdministrator);
  if (inbox.provider !== 'google_oauth') throw notFound('This scope');
  const mailbox = await openWhole(call.service, inbox);
  try {
    const folders = await mailbox.folders();
    const labels: GmailLabel[] = [
      ...categories.map((name) => ({ id: `CATEGORY_${name}`, name, group: 'category' as const })),
      ...folders
        .filter(({ kind }) => kind === 'other')
        .map(({ path, name }) => ({ id: path, name, group: 'user' as const }))
    ];
    return { scope: JSON.parse(inbox.scope), labels };
  } finally {
    mailbox.close();
  }
});

handle(setEmailInboxScope, (call) => {
  const { db, params, body } = call;
  const inbox = findManagedInbox(call, params.inboxId, isAdministrator);
  const ids = [...new Set(body.label_ids.map((id) => id.trim()).filter(Boolean))];
  if (body.mode === 'selected' && ids.length === 0) {
    throw new Refusal(422, 'LABEL_REQUIRED', 'At least one Gmail category or label is required');
  }
  const scope = { mode: body.mode, label_ids: body.mode === 'all' ? [] : ids };
  const isStored = (one: GmailSyncScope) => isDeepStrictEqual(one, JSON.parse(inbox.scope));
  if (body.known && !isStored(body.known) && !isStored(scope)) throw versionConflict();
  db.update('email_inboxes', inbox.id, { scope: JSON.stringify(scope) });
  syncSoon(db, inbox);
  return scope;
});
