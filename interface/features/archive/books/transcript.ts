/*
 * Writes the transcript of an archive book as an Excel file with Serbian words. exportTranscript
 * gathers the entries and a cover with the company's details, then turns an entry into a row by
 * running it through the columns in their order. The columns pair a heading with a function, so
 * the two can't drift apart. Names of the file and sheet come from the same helper as the plain
 * export.
 */
import type { ArchiveBook, ArchiveBookEntry } from '#contract/archive-books.ts';
import { formatSize } from '#core/format.ts';
import { exportExcel } from '#core/spreadsheet.ts';
import { companyOnPaper } from '../company-on-paper.ts';
import { printedRetention } from '../disposals/printed.ts';
import { printedDay } from '../printed-day.ts';
import { fileOfBook, readEntries } from './export-book.ts';
import { serbianPluralForm } from './quantity.ts';

// The transcript is for the Serbian archive, so its words are Serbian whatever language the page speaks.

function quantityOf(entry: ArchiveBookEntry) {
  const { kolicina: quantity, kolicina_jedinica: unit, extension, velicina: size } = entry;
  // The trim is for an empty unit, which serbianPluralForm returns as it is and which would leave
  // a space after the number.
  const text = `${quantity.toLocaleString('sr-Latn-RS')} ${serbianPluralForm(quantity, unit)}`.trim();
  // An empty extension and a size of 0 drop out, so the brackets hold what is known.
  const files = [extension, size > 0 && formatSize(size, 'sr-Latn-RS')].filter(Boolean);
  // Two electronic documents give '2 dokumenta (pdf, 1,4 MB)'; entries on paper show just the
  // count and unit.
  return entry.elektronski && files.length > 0 ? `${text} (${files.join(', ')})` : text;
}

/** The columns of an archive book as the law names them. */
const transcriptColumns: [label: string, value: (entry: ArchiveBookEntry) => string | number][] = [
  ['Redni broj', ({ redni_broj: number }) => number],
  ['Datum upisa', ({ datum_upisa: day }) => printedDay(day)],
  ['Godina nastanka', ({ godina_nastanka: year }) => year],
  ['Sadržaj', ({ sadrzaj }) => sadrzaj],
  ['Klasifikaciona oznaka', ({ klasifikaciona_oznaka: code }) => code],
  ['Rok čuvanja iz liste kategorija', printedRetention],
  ['Broj saglasnosti na listu', ({ broj_saglasnosti: number }) => number],
  ['Količina', quantityOf],
  [
    'Mesto čuvanja',
    ({ elektronski, izvor, adresa, lokacija, skladiste }) =>
      elektronski ? izvor || 'Elektronski' : [adresa, lokacija, skladiste].filter(Boolean).join(', ')
  ],
  [
    'Zapisnik o izlučivanju',
    ({ zapisnik_broj: number, zapisnik_datum: day }) => [number, printedDay(day)].filter(Boolean).join(', ')
  ],
  ['Napomena', ({ napomena }) => napomena]
];

/**
 * Details that are empty leave no stray comma or label: without an address, the line goes from the
 * matični broj straight to the city.
 */
async function transcriptCover({ year }: ArchiveBook) {
  const { name, pib, mb, address, city } = await companyOnPaper();
  return {
    ...fileOfBook('Prepis arhivske knjige', year, name),
    lines: [
      `Prepis arhivske knjige za ${year}. godinu`,
      [name, pib && `PIB ${pib}`, mb && `matični broj ${mb}`, address, city].filter(Boolean).join(', ')
    ]
  };
}

/** What the archive gets of the book. */
export async function exportTranscript(book: ArchiveBook) {
  // Neither needs the other, so both are read at once. If one fails, no file is written.
  const [entries, cover] = await Promise.all([readEntries(book.id), transcriptCover(book)]);
  await exportExcel(
    transcriptColumns.map(([label]) => label),
    entries.map((entry) => transcriptColumns.map(([, value]) => value(entry))),
    cover
  );
}
