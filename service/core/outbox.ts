import { v7 as newId } from 'uuid';
import type { MailStatus } from '#contract/shapes.ts';
import { oneLine } from '#domain/one-line.ts';
import { hashSecret } from './access.ts';
import { defineStep, type Database } from './database.ts';
import { timeZone } from './days.ts';
import { emit } from './events.ts';
import { escapeHtml } from './html.ts';
import { Refusal } from './refusal.ts';

/** A stored file that goes with a mail. */
export type MailAttachment = { name: string; type: string; hash: string };

declare module './events.ts' {
  interface EventMap {
    /** The system itself has written to somebody. */
    'mail.sent': { id: string; to: string };
  }
}

/** Links that open accounts stand in the text, so a copy of the database alone doesn't tell it. */
type Mail = { id: string; at: string; recipient: string; subject: string; text: string };

defineStep('2027-01-01 core: the texts of mails are sealed', (db) => {
  for (const { id, text } of db.all<Mail>('SELECT id, text FROM mails'))
    db.update('mails', id, { text: db.vault.seal(text) });
});

/** "later": the recipient's server is busy. "unknown": it never said whether it has the mail, so it isn't sent again. */
export type MailOutcome = 'sent' | 'refused' | 'later' | 'unknown';

/** For whoever sends it himself, and may try again where a server is busy. */
export const mailStatuses: Record<MailOutcome, MailStatus> = {
  sent: 'sent',
  refused: 'failed',
  later: 'failed',
  unknown: 'unknown'
};

/** For what is worth nothing unless somebody reads it: where nobody has the mail, the whole change is refused. */
export function requireMailed(outcome: MailOutcome): MailStatus {
  if (outcome === 'refused') throw new Refusal(422, 'EMAIL_REFUSED', 'This address takes no mail');
  if (outcome === 'later') throw new Refusal(503, 'EMAIL_BUSY', 'The recipient’s mail server is busy');
  return mailStatuses[outcome];
}

/** Addresses that show how sending goes wrong, as those of the sample mailboxes do. */
const failing: Record<string, MailOutcome> = { refused: 'refused', busy: 'later', silent: 'unknown' };

/** Mail doesn't leave this machine: it lies in the outbox, which can be read in the browser at `outboxPath`. */
export function sendMail(
  db: Database,
  mail: { to: string; subject: string; text: string; attachments?: MailAttachment[] }
): MailOutcome {
  const outcome = failing[mail.to.split('@')[0]!.toLowerCase()] ?? 'sent';
  if (outcome === 'refused' || outcome === 'later') return outcome;
  const id = newId();
  db.insert('mails', {
    id,
    at: new Date().toISOString(),
    recipient: mail.to,
    // What others have written into it, such as a company's name, must not begin a line of its own.
    subject: oneLine(mail.subject).trim(),
    text: db.vault.seal(mail.text)
  });
  for (const [place, { name, type, hash }] of (mail.attachments ?? []).entries())
    db.insert('mail_attachments', { mail_id: id, place, name, type, hash });
  emit(db, 'mail.sent', { id, to: mail.to });
  return outcome;
}

/** A mail that was sent, with its files. */
export function findMail(db: Database, id: string) {
  const mail = db.one<Mail>('SELECT * FROM mails WHERE id = :id', { id });
  return mail && { ...mail, text: textOf(db, mail), attachments: listAttachments(db, id) };
}

const textOf = (db: Database, { text }: Mail) => db.vault.open(text) ?? '';

const keyOf = (db: Database) => db.vault.derive('outbox');

/** Links that open accounts lie there, so its address is told only to whoever has started the service. */
export const outboxPath = (db: Database) => `/outbox?key=${keyOf(db)}`;

export function requireOutboxKey(db: Database, key: unknown) {
  if (typeof key === 'string' && hashSecret(key) === hashSecret(keyOf(db))) return;
  throw new Refusal(
    403,
    'OUTBOX_KEY_REQUIRED',
    'The outbox opens by the whole address that the service names when it starts'
  );
}

const clock = new Intl.DateTimeFormat('en-GB', { dateStyle: 'medium', timeStyle: 'short', timeZone });

export function outboxPage(db: Database) {
  const mails = db.all<Mail>('SELECT * FROM mails ORDER BY id DESC LIMIT 200');
  const items = mails.map(
    (mail) => `<article>
  <h2>${escapeHtml(mail.subject)}</h2>
  <p>${escapeHtml(mail.recipient)} · <time>${clock.format(new Date(mail.at))}</time></p>
  <pre>${withLinks(escapeHtml(textOf(db, mail)))}</pre>
  ${listAttachments(db, mail.id)
    .map(
      ({ place, name }) => `<a href="/outbox/${mail.id}/${place}?key=${keyOf(db)}">${escapeHtml(name)}</a>`
    )
    .join(' · ')}
</article>`
  );
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<meta name="referrer" content="no-referrer">
<title>Velmora outbox</title>
<style>
  :root { color-scheme: light dark }
  body { max-width: 720px; margin: 32px auto; padding: 0 16px; font: 15px/22px system-ui, sans-serif }
  article { border-top: 1px solid #8888; padding: 12px 0 }
  h2 { margin: 0; font-size: 17px }
  p { margin: 4px 0 }
  pre { font: inherit; white-space: pre-wrap; overflow-wrap: anywhere }
</style>
<h1>Outbox</h1>
<p>Mail that this local service would have sent, newest first.</p>
${items.join('\n') || '<p>No mail yet.</p>'}
</html>`;
}

const listAttachments = (db: Database, mailId: string) =>
  db.all<MailAttachment & { place: number }>(
    'SELECT place, name, type, hash FROM mail_attachments WHERE mail_id = :mailId ORDER BY place',
    { mailId }
  );

export const findMailAttachment = (db: Database, mailId: string, place: number) =>
  db.one<MailAttachment>(
    'SELECT name, type, hash FROM mail_attachments WHERE mail_id = :mailId AND place = :place',
    { mailId, place }
  );

const withLinks = (text: string) =>
  text.replace(/https?:\/\/[^\s<]+/g, (address) => `<a href="${address}">${address}</a>`);
