/*
 * Turns a registry entry into the row of texts for the printed book, with days, parties and notes
 * in their paper form. The order of the array is that of the columns.
 */
import type { DelovodnikEntry } from '#contract/registry-book.ts';
import { printedDay } from '../printed-day.ts';

// The book is Serbian whatever language the page speaks.

const printedParty = (name: string, taxNumber: string) =>
  [name, taxNumber && `PIB ${taxNumber}`].filter(Boolean).join('\n');

const longestNote = 120;
/**
 * Counts code points, so the cut can't split an emoji. A note of exactly 120 stays whole.
 */
function printedNote(note: string) {
  const letters = [...note];
  return letters.length > longestNote ? `${letters.slice(0, longestNote).join('').trimEnd()}…` : note;
}

/** The ten columns of a printed registry book. */
export const delovodnikRow = (entry: DelovodnikEntry) => [
  `${entry.redni_broj}/${entry.year}`,
  printedDay(entry.datum_prijema),
  entry.klasifikaciona_oznaka,
  entry.sadrzaj,
  printedParty(entry.posiljalac_naziv, entry.posiljalac_pib),
  printedParty(entry.primalac_naziv, entry.primalac_pib),
  printedDay(entry.rok_izvrsenja),
  entry.izvrsilac,
  printedDay(entry.datum_razresenja),
  printedNote(entry.napomena)
];
