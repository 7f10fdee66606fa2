import type { DocumentWords } from './words.ts';

export type Fact = { label: string; value: string };

export type Column = {
  title: string;
  isText?: boolean;
  /** The widest column, below whose text the line's details stand. */
  isName?: boolean;
  /** Only where a template shows each line in full. */
  isDetail?: boolean;
};
export type Line = { cells: string[]; details: string };

export type Party = { name: string; lines: string[]; ids: Fact[] };

/** Everything that a document says, in its own words and number formats; the layouts only place it. */
export type DocumentContent = {
  words: DocumentWords;
  title: string;
  number: string;
  facts: Fact[];
  seller: Party;
  buyer: Party;
  columns: Column[];
  lines: Line[];
  payment: Fact[];
  /** The text of the code with which the buyer pays by phone. */
  qr?: string;
  taxGroups: { rate: string; base: string; tax: string }[];
  /** Each amount that leads from the lines to what is to be paid, which itself isn't among them. */
  sums: Fact[];
  payableLabel: string;
  /** With its currency; empty on a document without prices. */
  payable: string;
  remarks: Fact[];
  author: string;
  issuedOn: string;
};

/** Leaves out what has no value. */
export const factsOf = (facts: [label: string, value: string | undefined][]): Fact[] =>
  facts.flatMap(([label, value]) => (value?.trim() ? [{ label, value: value.trim() }] : []));

export const placeOf = (zip = '', city = '') => `${zip} ${city}`.trim();
