import { v7 as newId } from 'uuid';
import {
  createEmailLabel,
  deleteEmailLabel,
  emailLabelColors,
  listEmailLabels,
  listEmailThreadShares,
  revokeEmailThreadShare,
  setEmailThreadLabels,
  shareEmailThread,
  type EmailLabel,
  type EmailThreadShare
} from '#contract/email.ts';
import { personSql, userIdOf, type Caller, type CompanyAccess } from '../core/access.ts';
import { folded } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { during, emit } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { mergeList } from '../core/merge-list.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { notifyOn } from '../notifications/notify.ts';
import { findOwnThread } from './access.ts';

declare module '../core/events.ts' {
  interface EventMap {
    'email.thread-shared': { companyId: string; threadId: string; userId: string; by: string };
  }
}

type Call = { db: Database; caller: Caller; company: CompanyAccess };
const ownerOf = ({ caller, company }: Omit<Call, 'db'>) => ({
  companyId: company.id,
  userId: userIdOf(caller)!
});

export const listLabels = (db: Database, owner: ReturnType<typeof ownerOf>) =>
  db.all<EmailLabel>(
    `SELECT id, name, color FROM email_labels WHERE company_id = :companyId AND user_id = :userId
     ORDER BY ${folded('name')}`,
    owner
  );

/** A new label gets the colour that is used least. */
export function addLabel(
  db: Database,
  owner: ReturnType<typeof ownerOf>,
  { name, color }: { name: string; color?: EmailLabel['color'] }
): EmailLabel {
  const known = listLabels(db, owner);
  const uses = (one: string) => known.filter((label) => label.color === one).length;
  const label = {
    id: newId(),
    name: name.trim(),
    color: color ?? [...emailLabelColors].sort((a, b) => uses(a) - uses(b))[0]!
  };
  db.insert('email_labels', { ...label, company_id: owner.companyId, user_id: owner.userId });
  return label;
}

const isNamed =
  (name: string) =>
  (label: EmailLabel): boolean =>
    label.name.toLowerCase() === name.trim().toLowerCase();

/** Gives a thread of its owner one more label, which is made where there is none of this name. */
export function addThreadLabel(
  db: Database,
  owner: ReturnType<typeof ownerOf>,
  threadId: string,
  name: string
) {
  const label = listLabels(db, owner).find(isNamed(name)) ?? addLabel(db, owner, { name });
  db.run('INSERT OR IGNORE INTO email_thread_labels VALUES (:id, :threadId)', { id: label.id, threadId });
}

handle(listEmailLabels, (call) => listLabels(call.db, ownerOf(call)));

handle(createEmailLabel, (call) => {
  const owner = ownerOf(call);
  if (!call.body.name.trim()) throw new Refusal(422, 'NAME_REQUIRED', 'A label needs a name');
  if (listLabels(call.db, owner).some(isNamed(call.body.name))) {
    throw new Refusal(409, 'NAME_TAKEN', 'There is a label with this name');
  }
  return addLabel(call.db, owner, call.body);
});

handle(deleteEmailLabel, (call) => {
  const { db, params } = call;
  const label = listLabels(db, ownerOf(call)).find(({ id }) => id === params.emailLabelId);
  if (!label) throw notFound('This label');
  db.run('DELETE FROM email_labels WHERE id = :id', { id: label.id });
});

handle(setEmailThreadLabels, (call) => {
  const { db, params, body } = call;
  const { id } = findOwnThread(call, params.threadId);
  const stored = db.all<{ name: string }>(
    'SELECT name FROM email_thread_labels JOIN email_labels ON email_labels.id = label_id WHERE thread_id = :id',
    { id }
  );
  const names = mergeList(
    stored.map(({ name }) => name),
    body.labels,
    body.known
  );
  db.run('DELETE FROM email_thread_labels WHERE thread_id = :id', { id });
  for (const name of names) if (name.trim()) addThreadLabel(db, ownerOf(call), id, name);
});

// ---- Sharing with colleagues

const shareSql = `
  SELECT email_shares.id, user_id, username, ${personSql()} AS name, email,
    email_shares.created_at
  FROM email_shares JOIN users ON users.id = user_id WHERE thread_id = :threadId`;

const colleaguesSql = `
  SELECT users.id AS user_id, username, ${personSql()} AS name, email
  FROM members JOIN users ON users.id = members.user_id
  WHERE company_id = :companyId AND users.id <> :userId
    AND users.id NOT IN (SELECT user_id FROM email_shares WHERE thread_id = :threadId)
  ORDER BY first_name, last_name`;

type Colleague = Pick<EmailThreadShare, 'user_id' | 'username' | 'name' | 'email'>;

handle(listEmailThreadShares, (call) => {
  const { id: threadId } = findOwnThread(call, call.params.threadId);
  return {
    shares: call.db.all<EmailThreadShare>(`${shareSql} ORDER BY email_shares.created_at`, { threadId }),
    members: call.db.all<Colleague>(colleaguesSql, { ...ownerOf(call), threadId })
  };
});

handle(shareEmailThread, (call) => {
  const { db, company, params, body, now } = call;
  const { id: threadId } = findOwnThread(call, params.threadId);
  const known = () =>
    db.one<EmailThreadShare>(`${shareSql} AND user_id = :userId`, { threadId, userId: body.user_id });
  const share = known();
  if (share) return share;
  const isColleague = db
    .all<Colleague>(colleaguesSql, { ...ownerOf(call), threadId })
    .some(({ user_id }) => user_id === body.user_id);
  if (!isColleague) throw notFound('This colleague');
  db.insert('email_shares', { id: newId(), thread_id: threadId, user_id: body.user_id, created_at: now });
  emit(db, 'email.thread-shared', {
    companyId: company.id,
    threadId,
    userId: body.user_id,
    by: ownerOf(call).userId
  });
  return known()!;
});

handle(revokeEmailThreadShare, (call) => {
  const { db, params } = call;
  const { id: threadId } = findOwnThread(call, params.threadId);
  const revoked = db.run('DELETE FROM email_shares WHERE id = :id AND thread_id = :threadId', {
    id: params.emailShareId,
    threadId
  });
  if (!revoked) throw notFound('This share');
});

/** Should he come back one day, his colleagues decide anew what they share with him. */
during('member.removed', (db, { companyId, userId }) => {
  db.run(
    `DELETE FROM email_shares WHERE user_id = :userId AND :companyId = (
       SELECT company_id FROM email_threads JOIN email_inboxes ON email_inboxes.id = inbox_id
       WHERE email_threads.id = thread_id)`,
    { companyId, userId }
  );
});

notifyOn('email.thread-shared', {
  type: 'email_thread_shared',
  title: 'notifications.events.emailThreadShared',
  company: ({ companyId }) => companyId,
  receivers: ({ userId }) => [userId],
  groupKey: ({ threadId }) => `email:${threadId}`,
  content: ({ threadId, by }, db) => {
    const thread = db.one<{ subject: string }>('SELECT subject FROM email_threads WHERE id = :threadId', {
      threadId
    });
    const sharer = db.one<{ name: string }>(`SELECT ${personSql()} AS name FROM users WHERE id = :by`, {
      by
    });
    return {
      subtitle: sharer?.name,
      body: thread?.subject,
      data: { path: `/company/email?view=shared&thread=${threadId}` }
    };
  }
});
