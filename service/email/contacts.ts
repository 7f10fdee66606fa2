import { searchEmailContacts, type EmailContact } from '#contract/email-drafts.ts';
import { foldText } from '#domain/search-text.ts';
import { personSql } from '../core/access.ts';
import { Conditions } from '../core/conditions.ts';
import { handle } from '../core/handle.ts';
import { listOwnInboxes } from './access.ts';
import { searchTextOf } from './correspondents.ts';
import { listGoogleContacts } from './google-contacts.ts';

const mostContacts = 8;

/** Those to whom one writes come first; then who has written, partners, colleagues and one's own address books. */
handle(searchEmailContacts, (call) => {
  const { db, company, user, query } = call;
  const words = foldText(query.q).split(' ').filter(Boolean);
  if (words.length === 0) return [];
  const limit = query.limit ?? mostContacts;
  const found = new Map<string, EmailContact>();
  const add = (list: () => EmailContact[]) => {
    if (found.size >= limit) return;
    for (const contact of list()) {
      const text = searchTextOf(contact);
      const key = contact.email.toLowerCase();
      if (found.size < limit && key && !found.has(key) && words.every((word) => text.includes(` ${word}`)))
        found.set(key, contact);
    }
  };
  const inboxes = JSON.stringify(listOwnInboxes(call).map(({ id }) => id));
  const known = new Conditions({ inboxes })
    .add('inbox_id IN (SELECT value FROM json_each(:inboxes))')
    .addWords(query.q, "instr(search_text, ' ' || ?) > 0");
  add(() =>
    db.all<EmailContact>(
      `SELECT name, email, 'correspondence' AS source FROM email_correspondents WHERE ${known.sql}
       GROUP BY email ORDER BY sum(written) DESC, sum(received) DESC LIMIT ${limit}`,
      known.values
    )
  );
  const partners = new Conditions({ companyId: company.id })
    .add("company_id = :companyId AND email <> ''")
    .addWords(query.q, 'instr(search_text || lower(email), ?) > 0');
  add(() =>
    db.all<EmailContact>(
      `SELECT firm_name AS name, email, 'partner' AS source FROM partners
       WHERE ${partners.sql} ORDER BY firm_name LIMIT 200`,
      partners.values
    )
  );
  add(() =>
    db.all<EmailContact>(
      `SELECT ${personSql()} AS name, email, 'colleague' AS source
       FROM members JOIN users ON users.id = user_id WHERE company_id = :companyId ORDER BY first_name`,
      { companyId: company.id }
    )
  );
  add(() => listGoogleContacts(db, { companyId: company.id, userId: user.id }));
  return [...found.values()];
});
