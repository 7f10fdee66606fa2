import { currencyCode, currencyMarks, readAmount, usualDecimalMark } from '../reading/amounts.ts';
import type { Word } from '../reading/lines.ts';
import { overlap, plain, type Place, type Sheet } from './sheet.ts';

/** `early`: what may be taken off by who pays soon, so that the sum doesn't know it. */
export type Role = 'paid' | 'early' | 'discount' | 'net' | 'tax' | 'gross' | 'payable';

/** A number of the document, and what the words beside or above it make of it. */
export type Amount = Place & {
  value: number;
  line: number;
  /** It has cents or a currency; a quantity may be whole. */
  isMoney: boolean;
  role?: Role;
  /** The words stand in its line, not only above it. */
  isNamed: boolean;
};

export function findAmounts(sheet: Sheet): Amount[] {
  const decimalMark = usualDecimalMark(sheet.cells.map(({ text }) => text).join(' '));
  return sheet.lines.flatMap(({ page, cells }, line) => {
    const words = joinThousands(cells.flatMap((cell) => cell.words));
    const amounts: Amount[] = [];
    let label: string[] = [];
    for (const [index, word] of words.entries()) {
      const next = words[index + 1];
      const value = readAmount(word.text, decimalMark);
      const isRate = word.text.endsWith('%') || Boolean(next?.text.startsWith('%') && isJoined(word, next));
      if (value === undefined || isRate) {
        if (/\p{L}{2}/u.test(word.text.replace(currencyMarks, '')) || isRate) label.push(word.text);
        continue;
      }
      const isMoney =
        /[.,]\d{1,2}$/.test(word.text.replace(currencyMarks, '').trim()) ||
        /[€$£₹]/.test(word.text + (next?.text ?? ''));
      const { x, y, w, h } = word;
      const place = { page, line, x, y, w, h };
      const named = roleOf(plain(label.join(' ')));
      // Words that end where the line does may stand above the currency alone.
      const end = next && currencyCode.test(next.text) && isJoined(word, next) ? next : word;
      const whole = { ...place, w: end.x + end.w - x };
      const role = named ?? roleAbove(sheet, whole) ?? amounts.at(-1)?.role;
      amounts.push({ ...place, value, isMoney, isNamed: Boolean(named), role });
      if (isMoney) label = [];
    }
    return amounts;
  });
}

const isJoined = (word: Word, next: Word) => next.x - word.x - word.w < word.h * 0.6;

export const percentagesIn = (text: string) =>
  [...text.matchAll(/(\d+(?:[.,]\d+)?) ?%/g)].map(([, rate]) => Number(rate!.replace(',', '.')));

/** "2 500,00": a blank can part the thousands. */
function joinThousands(words: Word[]): Word[] {
  const joined: Word[] = [];
  for (const word of words) {
    const last = joined.at(-1);
    const continues =
      last &&
      /^[€$£]?-?\d{1,3}( \d{3})*$/.test(last.text) &&
      /^\d{3}([.,]\d{2})?$/.test(word.text) &&
      isJoined(last, word);
    if (continues)
      joined[joined.length - 1] = { ...last, text: `${last.text} ${word.text}`, w: word.x + word.w - last.x };
    else joined.push(word);
  }
  return joined;
}

/** Of what is taken off everything, or off a line. */
export const discountWords = '(?:popust\\w*|rabat\\w*|discount|nachlass|sconto|remise|korting)';
const taxWords =
  '(?:pdv|ddv|mwst|mehrwertsteuer|ust|umsatzsteuer|steuer\\w*|vat|tax|porez\\w*|gst|tva|btw|dph|iva|afa)';
/** "Ukupno sa popustom" is a total, and so is "Ukupno bez popusta". */
const asideDiscount = new RegExp(
  `\\b(sa?|bez|pre|pred|nakon|posle|po|after|before|without|including|nach|vor|ohne|inkl|abzgl) (?:\\w+ )?${discountWords}\\b`,
  'g'
);
const roles: [Role, RegExp][] = [
  ['paid', /\b(avans\w*|placeno|anzahlung\w*|paid|advance|prepaid|predujem|already|acompte|acconto)\b/],
  ['early', /\b(skonto|cash discount|early payment|prompt payment|bei zahlung)\b/],
  ['discount', new RegExp(`\\b${discountWords}\\b`)],
  [
    'net',
    new RegExp(
      `\\b(bez ${taxWords}|ohne|exkl|excl|exclusief|before|netto?\\w*|neto|osnovica|osnova|sub-?\\s?total|subtotal|sous-total|zwischensumme|warenwert|basisbetrag|taxable|net(?! a payer)|zbir|sestevek|zaklad|ht|imponibile)\\b`
    )
  ],
  [
    'payable',
    /\b(za uplatu|za naplatu|za placilo|za placanje|amount due|due payable|total due|balance due|zahlbetrag|zu zahlen\w*|uhrade|net a payer|te betalen|fizetendo)\b/
  ],
  [
    'gross',
    new RegExp(
      `\\b(sa ${taxWords}|z ${taxWords}|ink[l]?|incl|bruto|brutto\\w*|endsumme|endbetrag|rechnungsbetrag|gesamtbetrag|grand total|ttc|totale (fattura|documento))\\b`
    )
  ],
  ['tax', new RegExp(`\\b${taxWords}\\b`)],
  [
    'gross',
    /\b(ukup\w*|total\w*|totaal|gesamt\w*|summe|sum|vsota|skupaj|sveukupno|iznos|amount|betrag|celkem|importo|montant|osszesen|razem)\b/
  ]
];
/** What the words beside an amount make of it. */
export function roleOf(label: string): Role | undefined {
  const own = label.replace(asideDiscount, '');
  return roles.find(([, words]) => words.test(own))?.[0];
}

/** In a small table of sums, the words stand above the amounts. */
function roleAbove({ lines }: Sheet, amount: Place & { line: number }) {
  for (let index = amount.line - 1; index >= Math.max(0, amount.line - 6); index--) {
    const { page, cells } = lines[index]!;
    if (page !== amount.page) return;
    const words = cells.flatMap((cell) => cell.words).filter((word) => overlap(word, amount) > 0);
    if (words.some(({ text }) => /\p{L}{2}/u.test(text))) {
      return roleOf(plain(words.map(({ text }) => text).join(' ')));
    }
  }
}
