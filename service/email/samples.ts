import { v7 as newId } from 'uuid';
import MailComposer from 'nodemailer/lib/mail-composer';
import {
  buildSignature,
  buildTemplate,
  readSignatureSettings,
  readTemplateSettings
} from '#domain/email-frames.ts';
import type { Database } from '../core/database.ts';
import type { Service } from '../core/service.ts';
import { pdfFile, pictureFile, sheetFile, type SampleFile } from '../drive/sample-files.ts';
import { addLabel, addThreadLabel } from './label-handlers.ts';
import { openMailbox } from './providers.ts';
import { addSampleFiling } from './rules/samples.ts';
import { putMessage } from './sample-server.ts';
import { findInbox, syncSoon } from './sync-job.ts';
import { syncMailbox } from './sync.ts';

type Person = [name: string, email: string];
type Letter = {
  from?: Person;
  to?: Person[];
  cc?: Person[];
  subject: string;
  text?: string;
  html?: string;
  /** Before now. */
  hours: number;
  isRead?: boolean;
  files?: Record<string, SampleFile | Promise<SampleFile>>;
  invitation?: string;
  category?: string;
};
/** Letters of one thread, the first one first. */
type Thread = { letters: Letter[]; label?: string };

const nenad: Person = ['Nenad Bogdanović', 'nenad.bogdanovic@vrsacmetal.example'];
const petar: Person = ['Petar Ilić', 'petar.ilic@vrsacmetal.rs'];
const sales: Person = ['Prodaja', 'prodaja@savaoprema.rs'];
const bills: Person = ['Računi', 'racuni@savaoprema.rs'];
const milica: Person = ['Milica Šarić', sales[1]];

const utc = (hoursFromNow: number) =>
  new Date(Date.now() + hoursFromNow * 3_600_000).toISOString().replace(/[-:]|\.\d+/g, '');

const ofSales = (): Thread[] => [
  {
    label: 'Ponude',
    letters: [
      {
        from: nenad,
        subject: 'Ponuda za hidrauličnu presu HP 60',
        text: 'Poštovana Milice,\n\nšaljemo ponudu za presu HP 60 sa montažom.\n\nSrdačan pozdrav,\nNenad Bogdanović',
        hours: 92,
        isRead: true,
        files: {
          'Ponuda 2026-118.pdf': pdfFile(['Ponuda 2026-118', 'Presa HP 60', 'Ukupno: 1.130.000,00 RSD'])
        }
      },
      {
        from: milica,
        to: [nenad],
        cc: [petar],
        subject: 'Re: Ponuda za hidrauličnu presu HP 60',
        text: 'Poštovani Nenade,\n\nmože li montaža u istoj nedelji kad i kod komšije?\n\nMilica Šarić',
        hours: 70
      },
      {
        from: nenad,
        cc: [petar],
        subject: 'Re: Ponuda za hidrauličnu presu HP 60',
        text: 'Poštovana Milice,\n\nu prilogu je ispravljena ponuda. Cena prese ostaje 985.000 dinara, a montažu smo spustili na 108.000 jer radimo u istoj sedmici i kod vašeg komšije.\n\nDa bismo stigli do kraja meseca, potrebna nam je potvrda do ponedeljka u podne. Temelj mora biti izliven najmanje pet dana pre isporuke, skica je u prilogu.\n\nSrdačan pozdrav,\nNenad Bogdanović\nVršac Metal d.o.o.',
        hours: 2,
        isRead: true,
        files: {
          'Ponuda 2026-118, izmena 2.pdf': pdfFile([
            'Ponuda 2026-118, izmena 2',
            'Presa HP 60: 985.000,00 RSD',
            'Montaža: 108.000,00 RSD',
            'Ukupno: 1.093.000,00 RSD'
          ]),
          'Rezervni delovi HP 60.xlsx': sheetFile([
            ['Deo', 'Cena'],
            ['Zaptivni set', 14_800],
            ['Manometar', 6_200]
          ]),
          'Temelj prese, skica.png': pictureFile('#c9d6da', '#7d8f95')
        }
      }
    ]
  },
  {
    letters: [
      {
        from: ['Šumadija Transport', 'fakture@sumadijatransport.example'],
        subject: 'Faktura ŠT-131/26 za prevoz',
        text: 'Poštovani,\n\nšaljemo fakturu za prevoz od 12. do 14. ovog meseca.\n\nŠumadija Transport d.o.o.',
        hours: 3,
        files: {
          'Faktura ŠT-131-26.pdf': pdfFile([
            'Faktura ŠT-131/26',
            'Prodavac: Šumadija Transport d.o.o.',
            'Kupac: Sava Oprema d.o.o.',
            'Ukupno: 48.600,00 RSD'
          ])
        }
      }
    ]
  },
  {
    letters: [
      {
        from: ['Dunav Elektro', 'servis@dunavelektro.example'],
        subject: 'Kvar na regalu u magacinu',
        text: 'Majstor može da dođe u petak posle 14 časova. Odgovara li vam?',
        hours: 4,
        files: { 'skan0042.pdf': pdfFile(['Zapisnik o pregledu', 'Regal 3, donja greda savijena']) }
      }
    ]
  },
  {
    letters: [
      {
        from: petar,
        subject: 'Sastanak oko nabavke u utorak',
        text: 'Predlažem 10 časova u našoj kancelariji.',
        hours: 5,
        invitation: [
          'BEGIN:VCALENDAR',
          'VERSION:2.0',
          'PRODID:-//Vrsac Metal//Kalendar//SR',
          'METHOD:REQUEST',
          'BEGIN:VEVENT',
          'UID:nabavka@vrsacmetal.rs',
          `DTSTAMP:${utc(0)}`,
          `DTSTART:${utc(72)}`,
          `DTEND:${utc(73)}`,
          'SUMMARY:Sastanak oko nabavke',
          'LOCATION:Vršac\\, Žitna 1',
          'ORGANIZER;CN=Petar Ilić:mailto:petar.ilic@vrsacmetal.rs',
          `ATTENDEE;CN=Prodaja:mailto:${sales[1]}`,
          'END:VEVENT',
          'END:VCALENDAR'
        ].join('\r\n')
      }
    ]
  },
  {
    label: 'Reklamacije',
    letters: [
      {
        from: ['Voćar Oplenac', 'magacin@vocaroplenac.example'],
        subject: 'Reklamacija, pumpa PZ 16',
        text: 'Pumpa propušta na spoju. Slike su u prilogu.',
        hours: 27,
        files: {
          'pumpa-1.png': pictureFile('#dbe4e7', '#5f7b84'),
          'pumpa-2.png': pictureFile('#e8e3d5', '#8a7f5f')
        }
      },
      {
        from: ['Voćar Oplenac', 'magacin@vocaroplenac.example'],
        subject: 'Re: Reklamacija, pumpa PZ 16',
        text: 'Da dodamo: serijski broj je PZ16-0457.',
        hours: 25
      }
    ]
  },
  {
    letters: [
      {
        from: ['Građa Timok', 'prodaja@gradjatimok.example'],
        subject: 'Potvrda narudžbine 2026-077',
        text: 'Potvrđujemo prijem narudžbine. Isporuka je u sredu.',
        hours: 30,
        isRead: true,
        files: { 'Potvrda narudžbine 2026-077.pdf': pdfFile(['Potvrda narudžbine', 'Broj: 2026-077']) }
      }
    ]
  },
  {
    label: 'Upiti',
    letters: [
      {
        from: ['Ćuprija Staklo', 'odrzavanje@cuprijastaklo.example'],
        subject: 'Upit za servis prese',
        text: 'Interesuje nas godišnji servis dve prese. Možete li da pošaljete cenu?',
        hours: 51
      }
    ]
  },
  {
    letters: [
      {
        from: ['Stari sistem', 'skener@savaoprema.rs'],
        subject: 'Skenirano: otpremnica 1180',
        // Some scanners put a whole message into the text.
        text: [
          'MIME-Version: 1.0',
          'Content-Type: multipart/alternative; boundary="=_skener"',
          '',
          '--=_skener',
          'Content-Type: text/plain; charset=utf-8',
          '',
          'Skenirano je 2 strane.',
          '--=_skener',
          'Content-Type: text/html; charset=utf-8',
          '',
          '<p>Skenirano je <b>2 strane</b>: otpremnica 1180.</p>',
          '--=_skener--'
        ].join('\r\n'),
        hours: 60,
        isRead: true
      }
    ]
  }
];

const ofBills = (): Thread[] => [
  {
    letters: [
      {
        from: ['Savska banka', 'izvodi@savskabanka.example'],
        subject: 'Izvod broj 118',
        text: 'U prilogu je izvod za jučerašnji dan.',
        hours: 6,
        category: 'updates',
        files: { 'Izvod 118.pdf': pdfFile(['Izvod broj 118', 'Savska banka', 'Stanje: 1.840.220,00 RSD']) }
      }
    ]
  },
  {
    letters: [
      {
        from: ['Sajam nameštaja', 'vesti@sajam.example'],
        subject: 'Katalog za oktobar: 120 izlagača',
        html: `<table width="600" style="font-family: sans-serif"><tr><td style="background: #dfe8ea; padding: 24px">
          <h1>Katalog za oktobar</h1><p>120 izlagača, tri hale.</p>
          <img src="https://slike.sajam.example/otvoreno?id=77" width="1" height="1" alt="">
          <p><a href="https://sajam.example/katalog">Pogledajte katalog</a></p></td></tr></table>`,
        hours: 20,
        category: 'promotions'
      }
    ]
  }
];

type Account = { user: string; owner: Person; provider: 'imap' | 'google_oauth'; threads: Thread[] };

/** Mailboxes at work, on the sample companies' own server. */
export async function addSampleMail(service: Service, now: string) {
  const accounts: Account[] = [
    { user: 'milica.saric', owner: sales, provider: 'imap', threads: ofSales() },
    { user: 'milica.saric', owner: bills, provider: 'google_oauth', threads: ofBills() },
    {
      user: 'nikola.djukic',
      owner: ['Nikola Đukić', 'nikola.djukic@savaoprema.rs'],
      provider: 'imap',
      threads: []
    },
    { user: 'petar.ilic', owner: petar, provider: 'imap', threads: [] }
  ];
  for (const account of accounts) await addAccount(service, account, now);
  const { db } = service;
  const seller = db.one<{ companyId: string; userId: string }>(
    'SELECT company_id AS companyId, user_id AS userId FROM email_inboxes WHERE email = :email',
    { email: sales[1] }
  )!;
  db.transaction(() => addSampleFiling(db, seller));
  addFrames(db);
}

/** How the mail of the sales office looks. */
function addFrames(db: Database) {
  const { id: companyId, name: companyName } = db.one<{ id: string; name: string }>(
    `SELECT companies.id, name FROM companies JOIN email_inboxes ON company_id = companies.id
     WHERE email_inboxes.email = :email`,
    { email: sales[1] }
  )!;
  const firm = {
    company_name: companyName,
    address: 'Savski nasip 7, 11070 Beograd',
    phone: '011 31 32 100'
  };
  const look = { ...readTemplateSettings(''), accent_color: '#0b4a58' };
  db.insert('email_templates', {
    id: newId(),
    company_id: companyId,
    name: 'Ponude',
    is_default: true,
    ...firm,
    template_html: buildTemplate({ ...look, ...firm, website: '', footer_text: '' })
  });
  const signers = [
    { name: 'Prodaja', full_name: milica[0], title: 'Prodaja', phone: '064 123 45 67' },
    { name: 'Nabavka', full_name: 'Nikola Đukić', title: 'Nabavka', phone: '064 765 43 21' }
  ];
  for (const [place, { name, full_name: fullName, ...contact }] of signers.entries()) {
    db.insert('email_signatures', {
      id: newId(),
      company_id: companyId,
      name,
      is_default: place === 0,
      ...contact,
      content: buildSignature({ ...readSignatureSettings('', fullName), ...contact })
    });
  }
}

async function addAccount(
  service: Service,
  { user: username, owner, provider, threads }: Account,
  now: string
) {
  const { db } = service;
  // The first company of each is the one that he works for.
  const { company, user } = db.one<{ company: string; user: string }>(
    `SELECT company_id AS company, user_id AS user FROM members JOIN users ON users.id = user_id
     WHERE username = :username ORDER BY members.rowid`,
    { username }
  )!;
  const [name, address] = owner;
  const id = newId();
  for (const { letters } of threads) await deliver(service, owner, letters);
  if (address === sales[1]) await deliverOldLetter(service, address);
  db.insert('email_inboxes', {
    id,
    company_id: company,
    user_id: user,
    email: address,
    display_name: name,
    provider,
    username: address,
    is_sample: true,
    state: 'syncing',
    connected_at: now
  });
  const inbox = findInbox(db, id)!;
  await syncMailbox(db, inbox, { mailbox: await openMailbox(service, inbox), stopped: () => false });
  db.transaction(() => {
    db.update('email_inboxes', id, { state: 'ready', last_synced_at: now });
    const ofUser = { companyId: company, userId: user };
    const colors = { Ponude: 'action', Reklamacije: 'red', Upiti: 'blue' } as const;
    for (const { letters, label } of threads) {
      if (!label) continue;
      const known = db.one('SELECT 1 FROM email_labels WHERE user_id = :user AND name = :label', {
        user,
        label
      });
      if (!known) addLabel(db, ofUser, { name: label, color: colors[label as keyof typeof colors] });
      const thread = db.one<{ id: string }>(
        'SELECT id FROM email_threads WHERE inbox_id = :id AND subject = :subject',
        { id, subject: letters[0]!.subject }
      );
      addThreadLabel(db, ofUser, thread!.id, label);
    }
    syncSoon(db, inbox);
  });
}

async function deliver(service: Service, owner: Person, letters: Letter[]) {
  const ids: string[] = [];
  for (const letter of letters) {
    const { from = nenad, to = [owner], cc = [], files = {}, invitation, hours, isRead = false } = letter;
    const at = new Date(Date.now() - hours * 3_600_000);
    const attachments = await Promise.all(
      Object.entries(files).map(async ([filename, file]) => {
        const { bytes } = await file;
        return { filename, content: Buffer.from(bytes) };
      })
    );
    const message = new MailComposer({
      from: address(from),
      to: to.map(address),
      cc: cc.map(address),
      subject: letter.subject,
      text: letter.text,
      html: letter.html,
      date: at,
      messageId: `<${newId()}@${from[1].split('@')[1]}>`,
      inReplyTo: ids.at(-1),
      references: ids,
      attachments,
      ...(invitation && { icalEvent: { method: 'REQUEST', content: invitation } })
    }).compile();
    ids.push(message.messageId());
    const isOwn = from[1] === owner[1];
    await putMessage(service, owner[1], await message.build(), {
      folder: isOwn ? 'Sent' : 'INBOX',
      isRead: isRead || isOwn,
      category: letter.category,
      arrivedAt: at.toISOString()
    });
  }
}

const address = ([name, email]: Person) => ({ name, address: email });

/** Older programs of the region write in its code page, also into the headers. */
async function deliverOldLetter(service: Service, to: string) {
  const at = new Date(Date.now() - 75 * 3_600_000);
  const letter = [
    'From: "Zlatar Drvo" <kancelarija@zlatardrvo.example>',
    `To: ${to}`,
    'Subject: Cenovnik: va\x9ei do \xe8etvrtka',
    `Date: ${at.toUTCString()}`,
    `Message-ID: <${newId()}@zlatardrvo.example>`,
    'Content-Type: text/plain; charset=windows-1250',
    '',
    'Po\x9atovani, cene paleta va\x9ee do \xe8etvrtka. Zlatar Drvo'
  ].join('\r\n');
  await putMessage(service, to, Buffer.from(letter, 'latin1'), {
    folder: 'INBOX',
    isRead: true,
    arrivedAt: at.toISOString()
  });
}
