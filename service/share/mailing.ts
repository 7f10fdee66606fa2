import type { Language } from '#contract/shapes.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { companyLanguageOf } from '../core/language.ts';
import { mailStatuses, type MailOutcome } from '../core/outbox.ts';
import type { LinkRow } from './links.ts';

type Words = { one: string; several: string; open: string; until: string };

const mailTexts: Record<Language, Words> = {
  sr: {
    one: 'vam šalje dokument',
    several: 'vam šalje dokumente',
    open: 'Otvorite ovde',
    until: 'Link važi do'
  },
  en: {
    one: 'has sent you a document',
    several: 'has sent you documents',
    open: 'Open here',
    until: 'The link works until'
  },
  de: {
    one: 'sendet Ihnen ein Dokument',
    several: 'sendet Ihnen Dokumente',
    open: 'Hier öffnen',
    until: 'Der Link gilt bis'
  },
  sl: {
    one: 'vam pošilja dokument',
    several: 'vam pošilja dokumente',
    open: 'Odprite tukaj',
    until: 'Povezava velja do'
  }
};

/** What a link is sent with; nobody has sent it where a rule has. */
type Around = { url: string; message?: string; sender?: string };

/** Tells where a link leads, in the company's language. */
export function writeMail(db: Database, link: LinkRow, { url, message, sender }: Around) {
  const words = mailTexts[companyLanguageOf(db, link.company_id)];
  const company = db.one<{ name: string }>('SELECT name FROM companies WHERE id = :id', {
    id: link.company_id
  })!;
  return {
    subject: `${company.name} ${link.kind === 'digest' ? words.several : words.one}: ${link.name}`,
    text: [
      message,
      `${words.open}: ${url}`,
      link.expires_at && `${words.until} ${dayOf(link.expires_at).split('-').reverse().join('.')}.`,
      sender
    ]
      .filter(Boolean)
      .join('\n\n')
  };
}

/** Keeps who has got a link, or may have it, by whatever mail. */
export function noteMailed(
  db: Database,
  linkId: string,
  { name, email, outcome }: { name: string; email: string; outcome: MailOutcome },
  now: string
) {
  if (mailStatuses[outcome] === 'failed') return;
  db.insert('share_deliveries', {
    link_id: linkId,
    name,
    email,
    sent_at: now,
    is_unsure: outcome === 'unknown'
  });
}
