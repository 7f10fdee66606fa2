import type { Database } from '../core/database.ts';
import type { CallContext } from '../core/handle.ts';
import { sendMail } from '../core/outbox.ts';

/** Subject and text of each mail, in the languages of the page. */
const mails = {
  code: {
    sr: ['Velmora: {code}', 'Kod za potvrdu: {code}\nVaži {minutes} minuta. Ne dajte ga nikome.'],
    en: [
      'Velmora: {code}',
      'Confirmation code: {code}\nIt is valid for {minutes} minutes. Give it to nobody.'
    ],
    de: [
      'Velmora: {code}',
      'Bestätigungscode: {code}\nEr gilt {minutes} Minuten. Geben Sie ihn niemandem weiter.'
    ],
    sl: ['Velmora: {code}', 'Potrditvena koda: {code}\nVelja {minutes} minut. Ne povejte je nikomur.']
  },
  newPassword: {
    sr: [
      'Velmora: nova lozinka',
      'Novu lozinku birate ovde:\n{link}\n\nVeza važi jedan sat. Ako je niste tražili, ne morate ništa da uradite.'
    ],
    en: [
      'Velmora: new password',
      "Choose your new password here:\n{link}\n\nThe link is valid for one hour. If you didn't ask for it, there is nothing to do."
    ],
    de: [
      'Velmora: neues Passwort',
      'Hier wählen Sie Ihr neues Passwort:\n{link}\n\nDer Link gilt eine Stunde. Wenn Sie ihn nicht angefordert haben, müssen Sie nichts tun.'
    ],
    sl: [
      'Velmora: novo geslo',
      'Novo geslo izberete tukaj:\n{link}\n\nPovezava velja eno uro. Če je niste zahtevali, vam ni treba storiti ničesar.'
    ]
  },
  invitation: {
    sr: [
      'Velmora: poziv u firmu {company}',
      '{inviter} vas poziva u firmu {company}:\n{link}\n\nPoziv važi 7 dana.'
    ],
    en: [
      'Velmora: invitation to {company}',
      '{inviter} invites you to work in {company}:\n{link}\n\nIt is valid for 7 days.'
    ],
    de: [
      'Velmora: Einladung zu {company}',
      '{inviter} lädt Sie in die Firma {company} ein:\n{link}\n\nSie gilt 7 Tage.'
    ],
    sl: [
      'Velmora: povabilo v podjetje {company}',
      '{inviter} vas vabi v podjetje {company}:\n{link}\n\nVelja 7 dni.'
    ]
  }
} as const;

type Mail = keyof typeof mails;

/** Writes to a user in his own language, as far as he has chosen one. */
export function mailUser(
  db: Database,
  userId: string,
  to: string,
  mail: Mail,
  values: Record<string, string>
) {
  const [subject, text] = mails[mail][languageOf(db, userId)];
  const fill = (template: string) =>
    template.replace(/\{(\w+)\}/g, (placeholder, name: string) => values[name] ?? placeholder);
  sendMail(db, { to, subject: fill(subject), text: fill(text) });
}

function languageOf(db: Database, userId: string) {
  const user = db.one<{ language: keyof (typeof mails)[Mail] | null }>(
    "SELECT preferences ->> '$.language' AS language FROM users WHERE id = :userId",
    { userId }
  );
  return user?.language ?? 'sr';
}

/** The page stands beside the service, under the name by which the caller reached it. */
export const pageLink = (call: CallContext, path: string, token: string) =>
  `http://${call.headers.host}${path}?token=${token}`;
