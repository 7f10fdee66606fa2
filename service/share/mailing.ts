import type { Language } from '#contract/shapes.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { companyLanguageOf } from '../core/language.ts';
import { mailStatuses, sendMail, type MailOutcome } from '../core/outbox.ts';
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

type LinkMail = {
  company: { id: string; name: string };
  link: LinkRow;
  url: string;
  /** Who shares it; nobody where a rule does. */
  sender: string;
  message: string;
  recipient: { name: string; email: string };
  now: string;
};

/** Tells somebody where a link leads, in the company's language, and keeps that he was told. */
export function mailLink(
  db: Database,
  { company, link, url, sender, message, recipient: { name, email }, now }: LinkMail
) {
  const words = mailTexts[companyLanguageOf(db, company.id)];
  const outcome = sendMail(db, {
    to: email,
    subject: `${company.name} ${link.kind === 'digest' ? words.several : words.one}: ${link.name}`,
    text: [
      message,
      `${words.open}: ${url}`,
      link.expires_at && `${words.until} ${dayOf(link.expires_at).split('-').reverse().join('.')}.`,
      sender
    ]
      .filter(Boolean)
      .join('\n\n')
  });
  noteMailed(db, link.id, { name, email, outcome }, now);
  return outcome;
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
