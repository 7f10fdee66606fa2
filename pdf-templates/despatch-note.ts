import { deliveredQuantity } from '#domain/despatch.ts';
import { exact, isAbove, plus, readExact, rounded, times, toNumber, type Amount } from '#domain/money.ts';
import { factsOf, placeOf, type Column, type DocumentContent } from './content.ts';
import { documentFormats } from './formats.ts';
import { detailsText } from './invoice-amounts.ts';
import type { PrintedSeller } from './printed-invoice.ts';
import { sellerOf } from './read-invoice.ts';
import { documentWords } from './words.ts';

/** A dispatch note on paper, as its form holds it: numbers may still be what was typed. */
export type PaperNote = {
  broj?: string;
  datum?: string;
  kupac?: {
    naziv: string;
    pib?: string;
    mb?: string;
    adresa?: string;
    grad?: string;
    postanski_broj?: string;
  };
  napomena?: string;
  items?: {
    sifra?: string;
    naziv: string;
    jm?: string;
    kolicina_trazena?: Amount;
    kolicina_isporucena?: Amount;
    cena?: Amount;
  }[];
};
type PaperLine = NonNullable<PaperNote['items']>[number];

/** Prices and amounts appear only where the note has some. */
export function readPaperNote(note: PaperNote, seller: PrintedSeller, author = ''): DocumentContent {
  const words = documentWords.sr;
  const { day, money, price, plainNumber } = documentFormats('sr');
  const { kupac: buyer, items = [] } = note;
  const hasPrices = items.some(({ cena }) => isAbove(exact(cena)));
  const total = rounded(plus(...items.map((item) => exact(amountOf(item)))));
  const quantity = (amount: Amount) => (readExact(amount) ? plainNumber(toNumber(exact(amount))) : '');
  const issuedOn = day(note.datum);

  const columns: (Column & { of: (line: PaperLine, index: number) => string })[] = [
    { title: words.place, of: (_, index) => String(index + 1) },
    { title: words.item, isText: true, isName: true, of: ({ naziv }) => naziv },
    { title: words.unit, isText: true, of: ({ jm }) => jm || 'kom' },
    { title: words.ordered, of: ({ kolicina_trazena: ordered }) => quantity(ordered) },
    { title: words.delivered, of: (line) => quantity(deliveredQuantity(line)) },
    ...(hasPrices
      ? [
          { title: words.price, of: ({ cena }: PaperLine) => price(toNumber(exact(cena))) },
          { title: words.total, of: (line: PaperLine) => money(rounded(amountOf(line))) }
        ]
      : [])
  ];
  return {
    words,
    title: words.despatch,
    number: note.broj ?? '',
    facts: factsOf([[words.issued, issuedOn]]),
    seller: sellerOf(seller, words),
    buyer: {
      name: buyer?.naziv ?? '',
      lines: [buyer?.adresa ?? '', placeOf(buyer?.postanski_broj, buyer?.grad)].filter(Boolean),
      ids: factsOf([
        [words.taxId, buyer?.pib],
        [words.registrationId, buyer?.mb]
      ])
    },
    columns,
    lines: items.map((line, index) => ({
      cells: columns.map((column) => column.of(line, index)),
      details: detailsText(words, line.sifra)
    })),
    payment: [],
    taxGroups: [],
    sums: [],
    payableLabel: words.total,
    payable: hasPrices ? `${money(total)}\u00a0RSD` : '',
    remarks: factsOf([[words.note, note.napomena]]),
    author,
    issuedOn
  };
}

const amountOf = (line: PaperLine) => times(exact(line.cena), exact(deliveredQuantity(line)));
