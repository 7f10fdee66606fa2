import { searchEmailContacts, type EmailContact } from '#contract/email-drafts.ts';
import { foldText } from '#domain/search-text.ts';
import { listGoogleContacts } from './google-contacts.ts';
import { handle } from '../core/handle.ts';
import { listOwnInboxes } from './access.ts';

const mostContacts = 8;

/** Those to whom one has written, or who have written, come first; then partners, colleagues and his own address books. */
handle(searchEmailContacts, (call) => {
  const { db, company, user, query } = call;
  const words = foldText(query.q).split(' ').filter(Boolean);
  if (words.length === 0) return [];
  const found = new Map<string, EmailContact>();
  const limit = query.limit ?? mostContacts;
  const add = (contacts: EmailContact[]) => {
    for (const contact of contacts) {
      const text = ` ${foldText(`${contact.name} ${contact.email.replace(/[@.]/g, ' ')} ${contact.email}`)}`;
      const key = contact.email.toLowerCase();
      if (found.size < limit && key && !found.has(key) && words.every((word) => text.includes(` ${word}`)))
        found.set(key, contact);
    }
  };
  add(
    db.all<EmailContact>(
      `SELECT from_name AS name, from_email AS email, 'correspondence' AS source FROM email_messages
       WHERE inbox_id IN (SELECT value FROM json_each(:ids)) AND is_sent = 0
       GROUP BY from_email ORDER BY count(*) DESC LIMIT 2000`,
      { ids: JSON.stringify(listOwnInboxes(call).map(({ id }) => id)) }
    )
  );
  add(
    db.all<EmailContact>(
      `SELECT firm_name AS name, email, 'partner' AS source FROM partners
       WHERE company_id = :companyId AND email <> '' ORDER BY firm_name`,
      { companyId: company.id }
    )
  );
  add(
    db.all<EmailContact>(
      `SELECT trim(first_name || ' ' || last_name) AS name, email, 'colleague' AS source
       FROM members JOIN users ON users.id = user_id WHERE company_id = :companyId ORDER BY first_name`,
      { companyId: company.id }
    )
  );
  add(listGoogleContacts(db, { companyId: company.id, userId: user.id }));
  return [...found.values()];
});
