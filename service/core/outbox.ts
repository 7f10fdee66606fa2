import { v7 as newId } from 'uuid';
import type { Database } from './database.ts';
import { timeZone } from './days.ts';
import { escapeHtml } from './html.ts';

/** A stored file that goes with a mail. */
export type MailAttachment = { name: string; type: string; hash: string };

type Mail = { id: string; at: string; recipient: string; subject: string; text: string };

/** Mail doesn't leave this machine: it lies in the outbox, which can be read in the browser at /outbox. */
export function sendMail(
  db: Database,
  mail: { to: string; subject: string; text: string; attachments?: MailAttachment[] }
) {
  const id = newId();
  db.insert('mails', {
    id,
    at: new Date().toISOString(),
    recipient: mail.to,
    subject: mail.subject,
    text: mail.text
  });
  for (const [place, { name, type, hash }] of (mail.attachments ?? []).entries())
    db.insert('mail_attachments', { mail_id: id, place, name, type, hash });
}

const clock = new Intl.DateTimeFormat('en-GB', { dateStyle: 'medium', timeStyle: 'short', timeZone });

export function outboxPage(db: Database) {
  const mails = db.all<Mail>('SELECT * FROM mails ORDER BY id DESC LIMIT 200');
  const items = mails.map(
    (mail) => `<article>
  <h2>${escapeHtml(mail.subject)}</h2>
  <p>${escapeHtml(mail.recipient)} · <time>${clock.format(new Date(mail.at))}</time></p>
  <pre>${withLinks(escapeHtml(mail.text))}</pre>
  ${listAttachments(db, mail.id)
    .map(({ place, name }) => `<a href="/outbox/${mail.id}/${place}">${escapeHtml(name)}</a>`)
    .join(' · ')}
</article>`
  );
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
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
  db.all<{ place: number; name: string }>(
    'SELECT place, name FROM mail_attachments WHERE mail_id = :mailId ORDER BY place',
    { mailId }
  );

export const findMailAttachment = (db: Database, mailId: string, place: number) =>
  db.one<MailAttachment>(
    'SELECT name, type, hash FROM mail_attachments WHERE mail_id = :mailId AND place = :place',
    { mailId, place }
  );

const withLinks = (text: string) =>
  text.replace(/https?:\/\/[^\s<]+/g, (address) => `<a href="${address}">${address}</a>`);
