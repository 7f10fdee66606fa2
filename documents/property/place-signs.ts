/*
 * Looks up the words of a paper in the index of a portfolio and yields a sign for each place they
 * point to, by address, by number or by name. Each of the three generators starts from a single
 * word or token that the index knows, checks the words around it, and asks roleAt what the paper
 * says of the place there. They share the index without changing it and don't compare their
 * results, so one place can come out several times with different trust.
 */
import { plain } from '../invoices/sheet.ts';
import { townKeys, type Token } from './addresses.ts';
import type { Paper, Passage } from './paper.ts';
import {
  contractKey,
  plotOf,
  referenceKey,
  shorter,
  type PaperPlace,
  type PlaceIndex
} from './place-index.ts';
import { companyForm, roleAt, type PlaceText, type Role } from './place-roles.ts';

/** A place that something in a paper points to. */
export type Sign = {
  place: PaperPlace;
  kind: 'address' | 'plot' | 'reference' | 'name';
  /**
   * Undefined where the words around it tell nothing.
   */
  role: Role;
  /**
   * From 0.4 for a name of one word outside an object's context to 0.96 for a telling reference.
   */
  trust: number;
  quote: string;
  passage: Passage;
  /** "Ružina 8/15" also tells the flat. */
  door?: string;
};

/**
 * `whole` is searched for towns with a blank on both sides, so it needs blanks at its very
 * beginning and end too.
 */
export function* byAddress(paper: Paper, index: PlaceIndex, text: PlaceText, whole: string): Generator<Sign> {
  const { tokens } = text;
  for (const [at, { key }] of tokens.entries()) {
    const exact = index.streets.get(key);
    const near = exact ? [] : slipsOf(index, tokens, at);
    // Slips are tried only where no street has the exact word. Each anchor among the slips is also
    // a key of the streets, which placeIndex sees to.
    for (const street of exact ?? near.flatMap((anchor) => index.streets.get(anchor)!)) {
      // The hit is the anchor, not the beginning: with anchor 1 and a hit at token 5 the street
      // begins at token 4. A negative result is refused by isPhrase.
      const from = at - street.anchor;
      if (!isPhrase(tokens, from, street.tokens, at) || isInNext(text, from)) continue;
      const house = houseAt(tokens, from, from + street.tokens.length, street.houses);
      if (!house) continue;
      const role = roleAt(paper, text, tokens[from]!.word);
      // A place without a city can't be contradicted, so it counts as being in town.
      const isInTown = ({ city, postal_code }: PaperPlace) =>
        !city || [postal_code, ...townKeys(city)].some((town) => town && whole.includes(` ${town} `));
      const there = house.places.filter(isInTown);
      for (const place of there.length ? there : house.places) {
        if (isElsewhere(text, house.to, place)) continue;
        // One house in a town that the paper names has 0.95, or 0.8 after a slip; two such houses
        // have 0.65 each. Without the town it is 0.72, however many share the address.
        const trust = (there.length ? 0.95 : 0.72) - (near.length ? 0.15 : 0) - (there.length > 1 ? 0.3 : 0);
        yield {
          place,
          kind: 'address',
          role,
          trust,
          quote: quoteOf(text, from, house.to),
          passage: text.passage,
          door: house.door
        };
      }
    }
  }
}

/** The number of a house can stand before the street. */
const isInNext = ({ tokens, joint = Infinity }: PlaceText, from: number) =>
  tokens[Math.max(0, from - 1)]!.word >= joint;

/**
 * `from` and `to` count tokens, with `to` exclusive, while the quote is cut from the words, so
 * words between them that gave no token stay in it.
 */
const quoteOf = ({ tokens, words }: PlaceText, from: number, to: number) =>
  words
    .slice(tokens[Math.max(0, from)]!.word, tokens[Math.min(to, tokens.length) - 1]!.word + 1)
    .join(' ')
    .replace(/^[("„“]+|[,;.)"“”]+$/g, '');

/** Words one letter off, where a house number follows. */
function slipsOf(index: PlaceIndex, tokens: Token[], at: number) {
  const { key } = tokens[at]!;
  if (key.length < 6 || !tokens.slice(at + 1, at + 4).some((token) => /^\d+[a-z]?$/.test(token.key)))
    return [];
  // For the anchor "primorsk" the first line finds "primosk", with a letter missing. The second
  // finds "primoorsk", with one too many, and "primarsk", since both words without their differing
  // letter are "primrsk".
  const near = [
    ...(index.slips.get(key) ?? []),
    ...shorter(key).flatMap((one) => (index.streets.has(one) ? [one] : (index.slips.get(one) ?? [])))
  ];
  // Several shortened forms can lead to one anchor, which would otherwise give the same sign
  // again.
  return [...new Set(near)];
}

function isPhrase(tokens: Token[], from: number, wanted: string[], anchor: number) {
  return (
    from >= 0 &&
    wanted.every((key, offset) => {
      // The anchor isn't compared again, because after a slip it differs from the wanted word.
      const token = tokens[from + offset];
      // "K. Mutimira"
      return (
        token &&
        (from + offset === anchor || token.key === key || (token.isShort && key.startsWith(token.key)))
      );
    })
  );
}

/** The house behind the street or, as the English write it, before it. */
function houseAt(tokens: Token[], from: number, to: number, houses: Map<string, PaperPlace[]>) {
  const behind = tokens[to]?.key ?? '';
  const letter = /^[a-z]$/.test(tokens[to + 1]?.key ?? '') ? tokens[to + 1]!.key : '';
  const [first = '', ...rest] = behind.split(/[/-]/);
  // The fullest number comes first: "8 b" is tried as "8b" before "8". If "8/15" is no house of
  // its own, house "8" is taken with door "15". The token before the street is the last resort.
  const tries: [string, number][] = [
    [letter && behind + letter, to + 2],
    [behind, to + 1],
    [first, to + 1],
    [tokens[from - 1]?.key ?? '', to]
  ];
  for (const [number, end] of tries) {
    const places = number && houses.get(number);
    if (places) return { places, to: end, door: number === first && rest.length ? rest.at(-1)! : '' };
  }
  // "Primorska 45-47" has both houses.
  for (const [number, places] of houses) {
    // This is for a range in the portfolio: a paper's "45" or "47" finds "45-47", but "46"
    // doesn't.
    if (/-/.test(number) && first && number.split('-').includes(first))
      return { places, to: to + 1, door: '' };
  }
}

/** The same street and number, with another postal code behind them. */
function isElsewhere({ tokens, words }: PlaceText, to: number, { postal_code: code }: PaperPlace) {
  // Only a number between a comma and a capitalised word is taken for a postal code. A place
  // without a code is never elsewhere, as the lengths differ.
  const next = tokens.slice(to, to + 5).find(({ key, word }) => {
    const isTownBehind = /^\p{Lu}/u.test(words[word + 1] ?? '') && /,$/.test(words[word - 1] ?? '');
    return key.length === code.length && /^\d{4,5}$/.test(key) && isTownBehind;
  });
  // The first two digits decide: 11070 agrees with 11000, 21000 doesn't.
  return next !== undefined && next.key.slice(0, 2) !== code.slice(0, 2);
}

const plotWords =
  /\b(parcel\S*|kp|k\.? ?p|kat|parc|gst\S*|grundstuck\S*|ez|plot|lot|oznak\S*|stavb\S*|identifi\S*)\W*(?:[a-z]{1,4}\W+)?$/;
const referenceWords =
  /\b(ref\S*|sifra|oznaka|objek\S*|inventar\S*|evidenc\S*|ugovor\S*|zakup\S*|property|building|lease|contract|vertrag\S*|pogodb\S*|stavb\S*|id|no|nr|broj|br|st)\W*$/;

/** "Ugovora o zakupu zavedenog pod brojem", but not "ugovora od 5. 2024" */
const contractWords =
  /\b(?:ugovor|zakup|najm|najem|pogodb|lease|tenancy|agreement|contract|[a-z]*vertrag)[a-z]*(?: [a-z.]+){0,7}\W*$/;
const dateWords = /\b(?:od|of|from|dated|vom|am|dne|dana)\W*$/;
const numberWords = /\b(?:br|broj|brojem|no|nr|number|nummer|st|stevilka)\W*$/;
/** "Aneks br. 5" has a number of its own. */
const annexNumber =
  /\b(?:ane(?:ks|x)|annex|amendment|addendum|nachtrag|dodatek)[a-z]*\W*(?:br|broj|no|nr|st)?\W*$/;

/** The lease whose contract is named, be its number written in one word or in several: "ZAK 2024 / 017". */
function contractAt(index: PlaceIndex, words: string[], at: number) {
  // The longest run ending at this word wins: "ZAK 2024 / 017" is four words and gives the key
  // "zak 24 17".
  for (const length of [4, 3, 2, 1]) {
    const from = at - length + 1;
    const quote = words.slice(Math.max(0, from), at + 1).join(' ');
    const key = contractKey(quote);
    const leases = from >= 0 && index.contracts.get(key);
    if (!leases) continue;
    const before = plain(words.slice(Math.max(0, from - 8), Math.max(0, from)).join(' '));
    // A key of several parts only mustn't follow a date word; a single part needs "br." or the
    // like before it.
    const isNumber = key.includes(' ') ? !dateWords.test(before) : numberWords.test(before);
    if (isNumber && contractWords.test(before)) return { leases, quote };
  }
}

export function* byNumber(paper: Paper, index: PlaceIndex, text: PlaceText): Generator<Sign> {
  const { passage, words, joint } = text;
  // A number doesn't break.
  if (joint) return;
  for (const [at, raw] of words.entries()) {
    if (!/\d/.test(raw)) continue;
    const word = raw.replace(/^[("„“]+|[,;:.)"“”]+$/g, '');
    const key = referenceKey(word);
    // A reference written in two words, as "ZAK 17", is found at its second word.
    const joined = referenceKey(`${words[at - 1] ?? ''}${word}`);
    const referred = index.references.get(key) ?? index.references.get(joined) ?? [];
    const contract = referred.length ? undefined : contractAt(index, words, at);
    const plot = plotOf(word);
    // The plot must fill the whole word. If "1736-512" isn't known, "1736" is tried.
    const known =
      (plot === word && (index.plots.get(plot) ?? index.plots.get(plot.replace(/-\d+$/, '')))) || [];
    if (!referred.length && !contract && !known.length) continue;
    const before = plain(words.slice(Math.max(0, at - 4), at).join(' '));
    const sign = { role: roleAt(paper, text, at), quote: word, passage };
    for (const place of referred) {
      // "0012" can count anything.
      const isTelling = (/[a-z]/.test(key) && key.length > 3) || key.length > 6;
      const isNamed =
        (referenceWords.test(before) && !annexNumber.test(before)) ||
        contractAt(index, words, at)?.leases.includes(place);
      if (isTelling || isNamed) yield { ...sign, place, kind: 'reference', trust: isTelling ? 0.96 : 0.7 };
    }
    // The shared quote has only the last word of the number, so the full one replaces it.
    for (const place of contract?.leases ?? [])
      yield {
        ...sign,
        place,
        kind: 'reference',
        trust: 0.7,
        quote: contract!.quote.replace(/[,;:.)]+$/, '')
      };
    for (const place of known) {
      const isPlot =
        plotWords.test(before) || /^(ko|k\.? ?o)\b/.test(plain(words.slice(at + 1, at + 3).join(' ')));
      // A bare "4471" needs a plot word before it or "KO" behind it; "4471/2" also counts alone,
      // with less trust.
      if (isPlot || /[/-]/.test(plot!)) yield { ...sign, place, kind: 'plot', trust: isPlot ? 0.93 : 0.75 };
    }
  }
}

export function* byName(paper: Paper, index: PlaceIndex, text: PlaceText): Generator<Sign> {
  const { tokens, passage } = text;
  // Gathered before anything is yielded, because a longer name found later can still displace a
  // shorter one inside it.
  const found: (Sign & { from: number; to: number })[] = [];
  for (const [at, { key }] of tokens.entries()) {
    for (const { place, anchor, tokens: wanted } of index.names.get(key) ?? []) {
      const from = at - anchor;
      if (!isPhrase(tokens, from, wanted, at) || isInNext(text, from)) continue;
      // "Stari mlin a.d." is a company that the building was named after.
      const isCompany = companyForm.test(
        plain(text.words[tokens[at - anchor + wanted.length - 1]!.word + 1] ?? '')
      );
      const role =
        isCompany && place.entity_type === 'building' ? 'seat' : roleAt(paper, text, tokens[from]!.word);
      // A name of one word may be an ordinary word, so its role weighs in.
      const trust = wanted.length > 1 ? 0.88 : role === 'object' ? 0.65 : 0.4;
      const to = from + wanted.length;
      if (isElsewhere(text, to, place)) continue;
      found.push({ place, kind: 'name', role, trust, quote: quoteOf(text, from, to), passage, from, to });
    }
  }
  // "Topola B" isn't "Topola".
  yield* found.filter(
    (one) =>
      !found.some(
        (other) => other.to - other.from > one.to - one.from && other.from <= one.from && other.to >= one.to
      )
  );
}
