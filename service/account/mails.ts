import type { Language } from '#contract/shapes.ts';
import type { Database } from '../core/database.ts';
import { languageOf } from '../core/language.ts';
import { sendMail } from '../core/outbox.ts';

/** Subject and text of each mail, in the languages of the page. */
const mails = {
  code: {
    sr: ['Velmora: {code}', 'Kod za potvrdu: {code}\nVaži {minutes} minuta. Ne delite ga ni sa kim.'],
    en: [
      'Velmora: {code}',
      'Confirmation code: {code}\nIt is valid for {minutes} minutes. Don’t share it with anyone.'
    ],
    de: [
      'Velmora: {code}',
      'Bestätigungscode: {code}\nEr gilt {minutes} Minuten. Geben Sie ihn an niemanden weiter.'
    ],
    sl: ['Velmora: {code}', 'Potrditvena koda: {code}\nVelja {minutes} minut. Ne zaupajte je nikomur.']
  },
  newPassword: {
    sr: [
      'Velmora: nova lozinka',
      'Izaberite novu lozinku ovde:\n{link}\n\nLink važi jedan sat. Ako ga niste tražili, zanemarite ovu poruku.'
    ],
    en: [
      'Velmora: new password',
      'Choose your new password here:\n{link}\n\nThe link is valid for one hour. If you didn’t ask for it, ignore this message.'
    ],
    de: [
      'Velmora: neues Passwort',
      'Wählen Sie hier Ihr neues Passwort:\n{link}\n\nDer Link gilt eine Stunde. Wenn Sie ihn nicht angefordert haben, ignorieren Sie diese Nachricht.'
    ],
    sl: [
      'Velmora: novo geslo',
      'Novo geslo izberite tukaj:\n{link}\n\nPovezava velja eno uro. Če je niste zahtevali, to sporočilo prezrite.'
    ]
  },
  invitation: {
    sr: [
      'Velmora: poziv u firmu {company}',
      '{inviter} vas poziva u firmu {company}:\n{link}\n\nPozivnica važi 7 dana.'
    ],
    en: [
      'Velmora: invitation to {company}',
      '{inviter} has invited you to join {company}:\n{link}\n\nThe invitation is valid for 7 days.'
    ],
    de: [
      'Velmora: Einladung zu {company}',
      '{inviter} lädt Sie ein, in der Firma {company} mitzuarbeiten:\n{link}\n\nDie Einladung gilt 7 Tage.'
    ],
    sl: [
      'Velmora: vabilo v podjetje {company}',
      '{inviter} vas vabi v podjetje {company}:\n{link}\n\nVabilo velja 7 dni.'
    ]
  }
} as const;

type Mail = keyof typeof mails;

/** Writes to a user in his own language, as far as he has chosen one. */
export const mailUser = (
  db: Database,
  userId: string,
  to: string,
  mail: Mail,
  values: Record<string, string>
) => mailIn(languageOf(db, userId), db, to, mail, values);

export function mailIn(
  language: Language,
  db: Database,
  to: string,
  mail: Mail,
  values: Record<string, string>
) {
  const [subject, text] = mails[mail][language];
  const fill = (template: string) =>
    template.replace(/\{(\w+)\}/g, (placeholder, name: string) => values[name] ?? placeholder);
  sendMail(db, { to, subject: fill(subject), text: fill(text) });
}
