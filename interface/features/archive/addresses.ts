import type { TranscriptFixItem } from '#contract/archive-books.ts';
import { regionPath } from '#core/addresses.ts';

export const archiveAddresses = {
  books: () => regionPath('/company/arhiva'),
  book: (bookId: string) => regionPath(`/company/arhiva/${encodeURIComponent(bookId)}`),
  /** Opens the entry at what is wrong with it. */
  fix: ({ arhivska_knjiga_id: bookId, issue, id }: TranscriptFixItem) =>
    `${archiveAddresses.book(bookId)}?${new URLSearchParams({ fix: issue, item: id }).toString()}`,
  documents: () => regionPath('/company/archive'),
  library: () => regionPath('/company/documents'),
  signatures: () => regionPath('/company/arhiva/potpisi'),
  deadlines: () => regionPath('/company/deadlines'),
  duplicates: () => regionPath('/company/duplicates'),
  registry: () => regionPath('/company/delovodnik'),
  /** With the number of an entry the book opens with that one found. */
  registryYear: (year: number, number = '') =>
    regionPath(`/company/delovodnik/${year}${number && `?${new URLSearchParams({ number }).toString()}`}`)
};
