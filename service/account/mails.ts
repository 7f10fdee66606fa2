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
  secondFactorOn: {
    sr: [
      'Velmora: nov način potvrde prijave',
      'Za nalog {username} uključen je nov način potvrde prijave.\n\nAko to niste bili vi, odmah izaberite novu lozinku i isključite ga u bezbednosti naloga.'
    ],
    en: [
      'Velmora: new way to confirm sign-ins',
      'A new way to confirm sign-ins was turned on for the account {username}.\n\nIf it wasn’t you, choose a new password now and turn it off in the account’s security.'
    ],
    de: [
      'Velmora: neue Bestätigung der Anmeldung',
      'Für das Konto {username} wurde ein neuer Weg eingeschaltet, Anmeldungen zu bestätigen.\n\nWenn Sie das nicht waren, wählen Sie sofort ein neues Passwort und schalten Sie ihn in der Kontosicherheit aus.'
    ],
    sl: [
      'Velmora: nov način potrditve prijave',
      'Za račun {username} je vklopljen nov način potrditve prijave.\n\nČe to niste bili vi, takoj izberite novo geslo in ga izklopite v varnosti računa.'
    ]
  },
  secondFactorOff: {
    sr: [
      'Velmora: potvrda prijave je isključena',
      'Za nalog {username} isključen je jedan način potvrde prijave.\n\nAko to niste bili vi, odmah izaberite novu lozinku i uključite ga ponovo u bezbednosti naloga.'
    ],
    en: [
      'Velmora: confirming sign-ins turned off',
      'A way to confirm sign-ins was turned off for the account {username}.\n\nIf it wasn’t you, choose a new password now and turn it on again in the account’s security.'
    ],
    de: [
      'Velmora: Bestätigung der Anmeldung ausgeschaltet',
      'Für das Konto {username} wurde ein Weg ausgeschaltet, Anmeldungen zu bestätigen.\n\nWenn Sie das nicht waren, wählen Sie sofort ein neues Passwort und schalten Sie ihn in der Kontosicherheit wieder ein.'
    ],
    sl: [
      'Velmora: potrditev prijave je izklopljena',
      'Za račun {username} je izklopljen način potrditve prijave.\n\nČe to niste bili vi, takoj izberite novo geslo in ga znova vklopite v varnosti računa.'
    ]
  },
  recoveryCodes: {
    sr: [
      'Velmora: novi rezervni kodovi',
      'Za nalog {username} napravljeni su novi rezervni kodovi. Stari više ne važe.\n\nAko to niste bili vi, odmah izaberite novu lozinku.'
    ],
    en: [
      'Velmora: new recovery codes',
      'New recovery codes were made for the account {username}. The old ones are no longer valid.\n\nIf it wasn’t you, choose a new password now.'
    ],
    de: [
      'Velmora: neue Wiederherstellungscodes',
      'Für das Konto {username} wurden neue Wiederherstellungscodes erstellt. Die alten gelten nicht mehr.\n\nWenn Sie das nicht waren, wählen Sie sofort ein neues Passwort.'
    ],
    sl: [
      'Velmora: nove obnovitvene kode',
      'Za račun {username} so ustvarjene nove obnovitvene kode. Stare ne veljajo več.\n\nČe to niste bili vi, takoj izberite novo geslo.'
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
  return sendMail(db, { to, subject: fill(subject), text: fill(text) });
}
