import type { InvoiceItem } from '#contract/invoices.ts';
import {
  exact,
  fromCents,
  isAbove,
  larger,
  minus,
  plus,
  smaller,
  times,
  toCents,
  zero,
  type Amount,
  type Exact
} from '#domain/money.ts';
import { foldText } from '#domain/search-text.ts';
import { defaultUnit, normalizeUnitCode } from '#domain/units.ts';

/** `folded` is the name as it is compared. What is counted in another unit can't be set against it. */
export type Article = { folded: string; unit: string; sifra?: string };
export type Quantity = Article & { quantity: Amount };
export type Charged = Article & InvoiceItem;

/** Of a price that was divided out of a sum, the rest says nothing. */
const mostDecimals = 6;

/** Without tax and less its discount, and as exact as the price itself: of small parts, one costs less than a cent. */
export function unitPrice({ jm_price: price, total, quantity }: InvoiceItem): Exact {
  const [asked, pieces] = [exact(price), exact(quantity)];
  const isShown = asked.scale <= mostDecimals && toCents(times(asked, pieces)) === toCents(total);
  if (isShown || pieces.units === 0n) return asked;
  const scale = Math.min(mostDecimals, Math.max(2, asked.scale));
  const whole = fromCents(toCents(total)).units * 10n ** BigInt(pieces.scale + scale - 2);
  return { units: (2n * whole + pieces.units) / (2n * pieces.units), scale };
}

/** Some programs count pieces as "one" or "each". */
const namesOfPieces = ['', 'C62', 'EA', 'PCE'];
export function comparedUnit(unit: string) {
  const code = normalizeUnitCode(unit);
  return namesOfPieces.includes(code) ? defaultUnit : code;
}

export const toArticle = <Item extends { name: string; jm: string }>(item: Item) => ({
  ...item,
  folded: foldText(item.name),
  unit: comparedUnit(item.jm)
});

const keyOf = (name: string, { unit }: Article) => `${unit} ${name}`;

/** Finds what is about an article without going through all the others. */
export class ByArticle<Thing extends Article> {
  readonly #byCode = new Map<string, Thing[]>();
  readonly #byName = new Map<string, Thing[]>();
  readonly #withoutCode = new Map<string, Thing[]>();

  constructor(things: Iterable<Thing>) {
    const keep = (to: Map<string, Thing[]>, name: string, thing: Thing) => {
      const key = keyOf(name, thing);
      const known = to.get(key);
      if (known) known.push(thing);
      else to.set(key, [thing]);
    };
    for (const thing of things) {
      keep(this.#byName, thing.folded, thing);
      if (thing.sifra) keep(this.#byCode, thing.sifra, thing);
      else keep(this.#withoutCode, thing.folded, thing);
    }
  }

  /** Several articles may have one name, so whoever names the code comes first. */
  withCode = (article: Article) =>
    article.sifra ? this.#byCode.get(keyOf(article.sifra, article)) : undefined;
  /** Where both name a code, the name no longer counts. */
  withName = (article: Article) =>
    (article.sifra ? this.#withoutCode : this.#byName).get(keyOf(article.folded, article));

  find = (article: Article) => this.withCode(article)?.[0] ?? this.withName(article)?.[0];

  findLast = (article: Article) => this.withCode(article)?.at(-1) ?? this.withName(article)?.at(-1);
}

/** All of one article, and what nobody has taken of it. */
export type Pile = Article & { left: Exact };

export function toPiles(goods: Quantity[]): Pile[] {
  const piles = new Map<string, Pile>();
  for (const { folded, unit, sifra, quantity } of goods) {
    const key = JSON.stringify([sifra, folded, unit]);
    const { left } = piles.get(key) ?? { left: zero };
    piles.set(key, { folded, unit, sifra, left: plus(left, exact(quantity)) });
  }
  return [...piles.values()];
}

/** Each line takes as much as it names, in their order. A line whose article is in no pile has no share. */
export function shareOut<Line extends Quantity>(piles: Pile[], lines: Line[]) {
  const shares = new Map<Line, Exact>();
  const known = new ByArticle(piles);
  for (const findPiles of [known.withCode, known.withName]) {
    for (const line of lines) {
      const own = findPiles(line);
      if (!own) continue;
      let share = shares.get(line) ?? zero;
      // A line below zero takes back money, and no goods.
      let wanted = larger(zero, minus(exact(line.quantity), share));
      while (own[0] && isAbove(wanted)) {
        const [pile] = own;
        const part = smaller(larger(zero, pile.left), wanted);
        pile.left = minus(pile.left, part);
        share = plus(share, part);
        wanted = minus(wanted, part);
        // What is used up isn't looked at again.
        if (!isAbove(pile.left)) own.shift();
      }
      shares.set(line, share);
    }
  }
  return shares;
}
