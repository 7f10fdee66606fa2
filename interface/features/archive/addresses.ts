import { regionPath } from '#core/addresses.ts';

export const archiveAddresses = {
  books: () => regionPath('/company/arhiva'),
  /** With `fix` only the entries that need mending. */
  book: (bookId: string, { fix = false } = {}) =>
    regionPath(`/company/arhiva/${encodeURIComponent(bookId)}${fix ? '?fix=all' : ''}`),
  documents: () => regionPath('/company/archive')
};
