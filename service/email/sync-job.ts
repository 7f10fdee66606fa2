import { again, defineJob, startJob } from '../core/jobs.ts';
import type { Database } from '../core/database.ts';
import { during, emit } from '../core/events.ts';
import { Refusal } from '../core/refusal.ts';
import { notifyOn } from '../notifications/notify.ts';
import { SignInRefused } from './mailbox.ts';
import { openMailbox, type InboxRow } from './providers.ts';
import { fileLateLetters } from './sent-copies.ts';
import { pushMarks, syncMailbox } from './sync.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** The provider refuses what an inbox was connected with. Told once, until it was connected anew. */
    'email.sign-in-refused': { companyId: string; inboxId: string };
  }
}

const job = 'EMAIL_SYNC';
export const minute = 60_000;
export const later = (milliseconds: number) => new Date(Date.now() + milliseconds).toISOString();

export const findInbox = (db: Database, id: string) =>
  db.one<InboxRow>('SELECT * FROM email_inboxes WHERE id = :id', { id });

/** Asks for news at once, or first at another time, and from then on each minute. */
export const syncSoon = (
  db: Database,
  { id, company_id }: Pick<InboxRow, 'id' | 'company_id'>,
  at?: string
) => startJob(db, job, { companyId: company_id }, { inboxId: id }, { line: id, unlessWaiting: true, at });

/** Work on one message, in the order of its inbox. When it fails, the inbox's company hears of it. */
export const startMessageJob = (
  db: Database,
  type: string,
  { inboxId, messageId }: { inboxId: string; messageId: string },
  input: object = {}
) =>
  startJob(
    db,
    type,
    { companyId: findInbox(db, inboxId)?.company_id },
    { messageId, ...input },
    { key: messageId, line: inboxId }
  );

during('email.sample-delivered', (db, { address }) => {
  const inboxes = db.all<InboxRow>('SELECT * FROM email_inboxes WHERE email = :address AND is_sample = 1', {
    address
  });
  for (const inbox of inboxes) syncSoon(db, inbox);
});

notifyOn('email.sign-in-refused', {
  type: 'email_sign_in_refused',
  title: 'notifications.events.emailSignInRefused',
  company: ({ companyId }) => companyId,
  receivers: ({ inboxId }, db) => {
    const owner = findInbox(db, inboxId)?.user_id;
    return owner ? [owner] : [];
  },
  groupKey: ({ inboxId }) => `inbox:${inboxId}`,
  content: ({ inboxId }, db) => ({
    body: findInbox(db, inboxId)?.email,
    data: { path: `/company/email?inbox=${inboxId}&edit=1` }
  })
});

defineJob<{ inboxId: string }>(
  job,
  async (running, { inboxId }) => {
    const { service } = running;
    const { db } = service;
    const inbox = findInbox(db, inboxId);
    if (!inbox) return;
    // Only its owner can mend that, and many a provider locks a mailbox after a few wrong passwords.
    if (inbox.state === 'sign_in') return;
    let isConnected = false;
    // A first look can take hours, and a server that only drips would keep its place for ever.
    const end = Date.now() + 5 * minute;
    let hasPassed = false;
    const stopped = () => running.stopped || (hasPassed ||= Date.now() > end && running.othersWait);
    try {
      const mailbox = await openMailbox(service, inbox);
      isConnected = true;
      // It was out of reach at first, and its mail comes now.
      if (!inbox.last_synced_at)
        db.withoutWaiting(() => db.update('email_inboxes', inboxId, { state: 'syncing' }));
      try {
        await fileLateLetters(service, inboxId, mailbox);
        await pushMarks(db, inboxId, mailbox);
        await syncMailbox(db, inbox, { mailbox, stopped });
      } finally {
        mailbox.close();
      }
    } catch (error) {
      if (service.closed) throw error;
      const isRefused = error instanceof SignInRefused || (error instanceof Refusal && error.status === 409);
      if (isRefused) {
        db.transaction(() => {
          db.update('email_inboxes', inboxId, { state: 'sign_in' });
          emit(db, 'email.sign-in-refused', { companyId: inbox.company_id, inboxId });
        });
        return;
      }
      console.error(`[email] ${inboxId}:`, error);
      db.update('email_inboxes', inboxId, { state: 'unreachable' });
      return again(later(isConnected ? minute : 5 * minute));
    }
    if (hasPassed) return again();
    if (!running.stopped) {
      db.withoutWaiting(() =>
        db.update('email_inboxes', inboxId, { state: 'ready', last_synced_at: new Date().toISOString() })
      );
    }
    return again(later(minute));
  },
  // They mostly wait for servers.
  { atOnce: 50, retryAfter: [60, 600], title: 'notifications.jobs.email' }
);
