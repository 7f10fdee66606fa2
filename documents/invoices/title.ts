import { isIban } from '#domain/iban.ts';
import { isDay } from '../reading/days.ts';
import {
  findLabelled,
  linesBelow,
  overlap,
  readingAt,
  type Cell,
  type Reading,
  type Sheet
} from './sheet.ts';

/** What documents that ask for money, or announce that, call themselves; the more special ones first. */
const kinds = {
  proforma: /\b(pro-?\s?forma|profaktur\w*|predracun\w*|proformarechnung|voorschot)/,
  advance:
    /\b(avansn[ia]\w*|anzahlungsrechnung|abschlagsrechnung|advance invoice|prepayment invoice|acompte)/,
  'credit-note':
    /\b(knjizno odobrenje|credit note|credit memo|gutschrift|dobropis|storno\w*|nota di credito|avoir|creditnota)\b/,
  'debit-note': /\b(knjizno zaduzenje|debit note|belastungsanzeige|bremepis)\b/,
  invoice: /(\b|[a-z])(faktura|racun|rechnung|invoice|facture|factuur|fattura|factura|szamla)\b/,
  quote: /\b(ponuda|ponudba|angebot|quotation|price quote|quote|offer|offerte|devis)\b/,
  order: /\b(narudzbenica|narocilnica|purchase order|bestellung|ordine|commande)\b/,
  'dispatch-note': /\b(otpremnica|dobavnica|lieferschein|delivery note|packing slip)\b/
};
export type DocumentKind = keyof typeof kinds;
const kindEntries = Object.entries(kinds) as [DocumentKind, RegExp][];

export const namesKind = (key: string) => kindEntries.some(([, words]) => words.test(key));

/** The title is the largest of the words that name a kind; running text names many. */
export function findKind({ cells }: Sheet): Reading<DocumentKind> | undefined {
  const usualHeight = cells.map(({ h }) => h).sort((one, other) => one - other)[cells.length >> 1] ?? 1;
  const titles = cells.flatMap((cell) => {
    const kind = cell.words.length <= 12 && kindEntries.find(([, words]) => words.test(cell.key))?.[0];
    if (!kind) return [];
    const weight =
      cell.h / usualHeight +
      (kind === 'invoice' ? 0.3 : 0) +
      (cell.words.length < 5 ? 0.5 : 0) -
      (/:|\b(nr|no|date|datum)\b/.test(cell.key) ? 0.5 : 0) -
      cell.line / 100 -
      cell.page;
    return [{ kind, cell, weight }];
  });
  const [title] = titles.sort((one, other) => other.weight - one.weight);
  if (title) return readingAt(title.cell, title.kind, Math.min(0.95, 0.6 + title.weight / 10));
  const mention = cells.find(({ key }) => /rechnung|faktur|racun|invoice/.test(key));
  return mention && readingAt(mention, 'invoice', 0.4);
}

const document =
  '(?:invoice|faktur[ae]|racuna?|(?:faktura|racun) ?- ?otpremnica|beleg|rechnung|gutschrift|credit note|facture|factuur|fattura(?: accompagnatoria)?|factura|szamla|predracuna?|profaktur[ae]|ponud[ae]|odobrenj[ae]|dobropisa?)';
const sign = '(?:number|nummer|numero|broj|br|no|nr|num|id|st|stevilka|sorszam|n)';
export const numberLabels = [
  new RegExp(`\\b${document}s?-?\\s?${sign}\\b[\\s.:#°º№]*`),
  new RegExp(`\\b(?:broj|br\\.?|stevilka|st\\.?) (?:${document}|dokumenta)\\b[\\s.:]*`),
  new RegExp(`(?<!original )${document}\\b\\)?(?: \\([^)]*\\))*[\\s.:#]*(?:(?:${sign}|c)\\b)?[\\s.:#°º№]*`),
  // "Faktura VAT nr", "Faktura - daňový doklad č."
  new RegExp(`\\b${document}[\\s-]+(?:[a-z]+ ){1,3}(?:${sign}|c)\\b[\\s.:#]*(?=\\S*\\d)`),
  new RegExp(`^${sign}[\\s.:]*(?=$|[a-z\\d-/]+( (del|vom|od|du|from)\\b|$))`),
  new RegExp(`\\b(?:receipt|order) ?(?:${sign}|#)[\\s.:#]*`)
];

/** Numbers stand whole in their cell, unless a narrow column has broken them beside a hyphen. */
export function findNumber(sheet: Sheet): Reading<string> | undefined {
  const number = findLabelled(sheet, numberLabels, (cell) => {
    const token = cell.text
      .replace(/^[\s:#№.°º]+/, '')
      .split(/\s/)[0]!
      .replace(/[.,;:)]+$/, '');
    const rest = cell.words.length === 1 ? restBelow(sheet, cell) : '';
    const isBroken = /[\p{L}\d][-/]$/u.test(token) || /^[-/][\p{L}\d]/u.test(rest);
    const whole = isBroken ? token + rest : token;
    return isNumber(whole) ? whole : undefined;
  });
  // Suppliers ask to name it when paying.
  const isRepeated =
    number &&
    number.value.length > 3 &&
    sheet.cells.filter(({ text }) => text.includes(number.value)).length > 1;
  return isRepeated
    ? { ...number, confidence: Math.min(0.97, number.confidence + 0.3), other: undefined }
    : number;
}

const isNumber = (text: string) =>
  /^(?=.*\d)[\p{L}\d][\p{L}\d/_.–-]{0,39}$/u.test(text) &&
  // Amounts, accounts and dates stand near the same words.
  !/^\d+([.,]\d{3})*[.,]\d{2}$|^\d{3}-\d{6,13}-\d{2}$/.test(text) &&
  !isIban(text) &&
  !isDay(text);

function restBelow(sheet: Sheet, cell: Cell) {
  const [below] = linesBelow(sheet, cell, 3, 1.6).flatMap(({ cells }) =>
    cells.filter((other) => overlap(cell, other) > 0)
  );
  return below && /^[\p{L}\d/-]+$/u.test(below.text) ? below.text : '';
}
