/*
 * Checks the Serbian wording of a disposal record: first the retention period alone, then a whole
 * row with its fallbacks.
 */
import { expect, test } from 'vitest';
import type { ArchiveBookEntry } from '#contract/archive-books.ts';
import { printedRetention, zapisnikItemRow } from './printed.ts';

// Periods are stored in months: 24 is printed as 2 years, while 18 is no whole number of years and
// stays in months. Zero months means permanent, and the 60 of a handover is ignored because the
// kind decides first.
test.each<[kind: ArchiveBookEntry['rok_cuvanja_tip'], months: number, condition: string, printed: string]>([
  ['PERMANENT', 0, '', 'Trajno'],
  ['YEARS', 0, '', 'Trajno'],
  ['YEARS', 12, '', '1 godina'],
  ['YEARS', 24, '', '2 godina'],
  ['YEARS', 18, '', '18 meseci'],
  ['UNTIL_CONDITION', 0, '', 'Uslovno'],
  ['UNTIL_CONDITION', 0, 'Opoziv', 'Opoziv'],
  ['UNTIL_ARCHIVE_HANDOVER', 60, '', 'Do predaje nadležnom arhivu']
])('%s with %i months and "%s" is printed as "%s"', (kind, months, condition, printed) => {
  const rule = { rok_cuvanja_tip: kind, rok_cuvanja: months, rok_cuvanja_uslov: condition };
  expect(printedRetention(rule)).toBe(printed);
});

test('a row names the book, the quantity as stored, and where the material lay', () => {
  const entry = {
    redni_broj: 3,
    godina_nastanka: 2020,
    arhivska_knjiga_name: 'Arhivska knjiga 2020',
    sadrzaj: 'Dopisi',
    klasifikaciona_oznaka: 'VII-1',
    rok_cuvanja_tip: 'YEARS',
    rok_cuvanja: 36,
    kolicina: 2,
    kolicina_jedinica: 'fascikla',
    elektronski: 0,
    adresa: '',
    lokacija: '',
    skladiste: 'Orman 2'
  } as ArchiveBookEntry;
  expect(zapisnikItemRow(entry)).toEqual([
    '3/2020\nArhivska knjiga 2020',
    '2020',
    'Dopisi',
    'VII-1',
    '3 godina',
    '2 fascikla',
    'Orman 2'
  ]);
  // An electronic entry without a serial number, book name or unit: the number becomes a dash, no
  // second line follows, and the storage "Orman 2" inherited from the entry above gives way to the
  // electronic wording.
  const file = { ...entry, redni_broj: 0, arhivska_knjiga_name: '', elektronski: 1 as const };
  const row = zapisnikItemRow({ ...file, kolicina: 0, kolicina_jedinica: '' });
  expect([row[0], row[5], row[6]]).toEqual(['-/2020', '0 dokument', 'Elektronski dokument']);
  expect(zapisnikItemRow({ ...entry, skladiste: '' })[6]).toBe('-');
});
