import type { MailPerson } from '#contract/email.ts';
import { foldText } from '#domain/search-text.ts';
import { defineStep, type Database } from '../core/database.ts';
import type { ParsedMail } from './parse-mail.ts';
import './tables.ts';

defineStep('2027-01-01 email: people one writes with', (db) => {
  db.run(
    `CREATE TABLE email_correspondents (
       inbox_id TEXT NOT NULL REFERENCES email_inboxes (id) ON DELETE CASCADE,
       email TEXT NOT NULL COLLATE NOCASE, name TEXT NOT NULL, search_text TEXT NOT NULL,
       -- So many letters went to him, and came from him.
       written INTEGER NOT NULL, received INTEGER NOT NULL,
       PRIMARY KEY (inbox_id, email)
     ) WITHOUT ROWID`
  );
  const letters = db.all<{ inbox_id: string; is_sent: number; people: string }>(
    `SELECT inbox_id, is_sent,
       iif(is_sent, recipients, json_array(json_object('email', from_email, 'name', from_name))) AS people
     FROM email_messages WHERE is_forged = 0 ORDER BY number`
  );
  for (const { inbox_id: inboxId, is_sent: isSent, people } of letters)
    note(db, inboxId, JSON.parse(people) as MailPerson[], Boolean(isSent));
});

/** Remembers to whom a letter went, or from whom it came, under the name that was used last. */
export function noteCorrespondents(
  db: Database,
  inboxId: string,
  { from, to, isForged }: Pick<ParsedMail, 'from' | 'to' | 'isForged'>,
  { isSent }: { isSent: boolean }
) {
  if (isSent) note(db, inboxId, to, true);
  else if (!isForged) note(db, inboxId, [from], false);
}

function note(db: Database, inboxId: string, people: readonly MailPerson[], isSent: boolean) {
  for (const { email, name } of people) {
    if (!email) continue;
    db.run(
      `INSERT INTO email_correspondents VALUES (:inboxId, :email, :name, :text, :isSent, 1 - :isSent)
       ON CONFLICT DO UPDATE SET written = written + :isSent, received = received + 1 - :isSent,
         name = iif(:name = '', name, :name), search_text = iif(:name = '', search_text, :text)`,
      { inboxId, email, name, text: searchTextOf({ name, email }), isSent }
    );
  }
}

/** Each word of the name and of the address, and the address as it is written; a blank stands before each. */
export const searchTextOf = ({ name, email }: MailPerson) =>
  ` ${foldText(`${name} ${email.replace(/[@.]/g, ' ')} ${email}`)}`;
