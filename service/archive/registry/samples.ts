/*
 * Empties the registry book and writes it again from example letters, placed by day among the
 * documents, invoices and receipts that the database already has. Before each letter
 * registerExisting enters what came up to that day, and a last call enters the rest, so that
 * numbers rise with the days. Emptying and registerExisting cover all companies, while the letters
 * and the setting go to just one.
 */
import type { Database } from '../../core/database.ts';
import { beginningOf, dayOf } from '../../core/days.ts';
import { emit } from '../../core/events.ts';
import { register, registerExisting } from './sources.ts';

/**
 * The first letter came 41 days ago, was due 20 days ago and was resolved 24 days ago, so 4 days
 * before its deadline.
 */
type Letter = {
  content: string;
  other: string;
  /**
   * Makes the company the sender; otherwise it is the recipient.
   */
  isSent?: boolean;
  daysAgo: number;
  by: string;
  /** Counted from today. */
  dueIn?: number;
  /**
   * Counted back from today, unlike dueIn: 24 means 24 days ago.
   */
  resolved?: number;
  note?: string;
};

/**
 * These must stay sorted from the oldest to the newest, because numbers are given in this order.
 */
const letters: Letter[] = [
  {
    content: 'Opomena pred utuženje',
    other: 'Voćar Oplenac d.o.o.',
    isSent: true,
    daysAgo: 41,
    by: 'Ana Kovač',
    dueIn: -20,
    resolved: 24
  },
  {
    content: 'Izveštaj o bezbednosti na radu',
    other: 'Zlatar Drvo d.o.o.',
    daysAgo: 30,
    by: 'Nikola Đukić',
    dueIn: -10,
    resolved: 12
  },
  {
    content: 'Saglasnost za reklamu na izlogu',
    other: 'Dunav Elektro d.o.o.',
    isSent: true,
    daysAgo: 23,
    by: 'Milica Šarić'
  },
  {
    content: 'Preporučeno pismo, otkaz parkinga',
    other: 'Dunav Elektro d.o.o.',
    daysAgo: 16,
    by: 'Nikola Đukić',
    note: 'Povratnica je u fascikli 3.'
  },
  {
    content: 'Poziv na usaglašavanje potraživanja',
    other: 'Vršac Metal d.o.o.',
    daysAgo: 14,
    by: 'Ana Kovač',
    dueIn: -2
  },
  {
    content: 'Rešenje o porezu na imovinu',
    other: 'Gradska poreska uprava',
    daysAgo: 9,
    by: 'Ana Kovač',
    dueIn: 16
  },
  {
    content: 'Odgovor na reklamaciju MP-2209',
    other: 'Morava Pak d.o.o.',
    isSent: true,
    daysAgo: 4,
    by: 'Nikola Đukić',
    dueIn: 0,
    resolved: 3
  },
  {
    content: 'Zahtev za produženje roka isporuke',
    other: 'Šumadija Transport d.o.o.',
    daysAgo: 2,
    by: 'Nikola Đukić',
    dueIn: 3
  }
];

/** The letters of a company whose book leaves out what the exchange keeps anyway. */
export function addSampleRegistry(db: Database, companyId: string, now: string) {
  const today = dayOf(now);
  const day = (from: number) => dayOf(beginningOf(today, from));
  const own = db.one<{ name: string; pib: string }>('SELECT name, pib FROM companies WHERE id = :companyId', {
    companyId
  })!;
  // The samples came feature by feature, and a book follows the days.
  for (const table of ['registry_entries', 'registry_years']) db.run(`DELETE FROM ${table}`);
  for (const { content, other, isSent, daysAgo, by, dueIn, resolved, note = '' } of letters) {
    const received = day(-daysAgo);
    // Records of the same day are included and so come before the letter.
    registerExisting(db, received);
    const [from, to] = isSent ? [own, { name: other, pib: '' }] : [{ name: other, pib: '' }, own];
    // The book follows the day of the letter: on 10 January, one that came 14 days ago belongs to
    // the year before.
    const entryId = register(db, companyId, Number(received.slice(0, 4)), {
      datum_prijema: received,
      sadrzaj: content,
      posiljalac_naziv: from.name,
      posiljalac_pib: from.pib,
      primalac_naziv: to.name,
      primalac_pib: to.pib,
      izvrsilac: by,
      rok_izvrsenja: dueIn === undefined ? '' : day(dueIn),
      datum_razresenja: resolved === undefined ? '' : day(-resolved),
      napomena: note
    });
    emit(db, 'registry.entry-saved', { entryId });
  }
  registerExisting(db);
  // Hidden entries keep their numbers, so the list of this company shows gaps.
  db.insert('registry_settings', { company_id: companyId, hide_sef_fiscal: true });
}
