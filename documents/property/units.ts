import { plain } from '../invoices/sheet.ts';
import type { NamedPlace } from './named-addresses.ts';
import type { Passage } from './paper.ts';
import { unitKey, type PaperPlace, type PlaceIndex } from './place-index.ts';
import { isBeside, type PlaceText } from './place-roles.ts';

export type WeighedPlace = { place: PaperPlace; confidence: number; quote: string };
export type WeighedBuilding = WeighedPlace & { passages: Passage[]; doors: string[] };

const unitKinds: [string, string][] = [
  [
    'flat',
    'stan|stana|stanu|stanom|stanov[aei]|garsonjer[a-z]*|apartman[a-z]*|apartments?|apt|flats?|wohnung|wohnungen|whg|stanovanj[ea]|stanovanju'
  ],
  ['shop', 'lokal[a-z]*|shops?|geschaftslokal|geschaft|laden|trgovin[a-z]*'],
  ['office', 'kancelarij[a-z]*|ured|offices?|buros?|pisarn[a-z]*'],
  ['hall', 'hal[aeiu]|magacin[a-z]*|skladist[a-z]*|warehouse|halle|lager|skladisc[a-z]*'],
  ['garage', 'garaz[a-z]*|parking[a-z]*|garage|stellplatz|parkirn[a-z]*'],
  ['store', 'ostav[a-z]*|podrum[a-z]*|keller[a-z]*|klet|storage|kelleabteil'],
  [
    '',
    'prostor[a-z]*|jedinic[a-z]*|units?|suites?|rooms?|einheit|einheiten|top|tur|tur-nr|objekt|enot[a-z]*|del'
  ]
];
const unitPhrase = new RegExp(
  `\\b(?:${unitKinds.map(([, words]) => `(${words})`).join('|')})(?![a-z])[\\s.:]*(?:pod |oznacen\\S* |sa |with )?(?:(?:broj(?:em)?|br|no|nr|number|nummer|st|stevilka|oznak\\S*)[\\s.:]*)?#?([a-z]{0,2}-?\\d+[a-z]?|[a-z]\\d*)(?![\\w/²]|\\.? ?(?:og|ug|dg|stock|etage|obergeschoss|sprat|nadstrop|floor)| ?(?:m2|m²|sob|sprat|kvm|qm|komad))`,
  'g'
);
const kindIn = (name: string) =>
  unitKinds.find(([kind, words]) => kind && new RegExp(`\\b(${words})\\b`).test(plain(name)))?.[0];

/** The units of a building that a paper names; only papers of tenants name units far from the address. */
export function findUnits(
  index: PlaceIndex,
  building: WeighedBuilding,
  texts: PlaceText[],
  isOfLease: boolean
) {
  const units = index.units.get(building.place.id);
  const found: (WeighedPlace & Partial<Named>)[] = [];
  const proposed: NamedPlace[] = [];
  const isNear = ({ passage }: PlaceText) =>
    building.passages.some(
      (one) => one === passage || Math.abs(one.cells[0]!.line - passage.cells[0]!.line) < 2
    );
  for (const text of texts) {
    const { passage } = text;
    if (!isOfLease && !isNear(text)) continue;
    for (const match of passage.key.matchAll(unitPhrase)) {
      const at = match.slice(1, -1).findIndex(Boolean);
      const kind = unitKinds[at]![0];
      const number = unitKey(match.at(-1)!);
      if (isBeside(passage.key.slice(Math.max(0, match.index - 60), match.index))) continue;
      const isExtra = kind === 'garage' || kind === 'store';
      // "Kellerabteil Nr. 3" isn't "Top 3".
      const same = (units?.get(number) ?? []).filter(
        ({ display_name }) => !kind || (kindIn(display_name) ?? (isExtra ? '' : kind)) === kind
      );
      const quote = wordsOf(passage, match.index, match.index + match[0].length);
      const confidence = building.confidence * (same.length > 1 ? 0.6 : isNear(text) ? 0.98 : 0.88);
      const [from, to] = [match.index, match.index + match[0].length];
      for (const place of same) found.push({ place, confidence, quote, passage, from, to });
      // "Lokali 1 i 2"
      for (const next of severalUnits.test(match[0]) ? furtherNumbers(passage.key, to) : [])
        for (const place of units?.get(unitKey(next.number)) ?? [])
          found.push({ place, confidence, quote, passage, from: next.from, to: next.to });
      const isRented = isOfLease && isNear(text) && !isExtra && /\d/.test(number);
      if (!same.length && isRented) {
        proposed.push({
          entity_type: 'unit',
          parent_id: building.place.id,
          display_name: capital(quote),
          unit_reference: match.at(-1)!.toUpperCase(),
          address_line: '',
          postal_code: '',
          city: '',
          confidence: 0.7,
          quote
        });
      }
    }
  }
  for (const door of building.doors) {
    for (const place of units?.get(door) ?? []) {
      found.push({ place, confidence: building.confidence * 0.9, quote: building.quote });
    }
  }
  const once = found.filter(({ place }, at) => found.findIndex((one) => one.place === place) === at);
  const isDoubtful = isOfLease && once.length > 1 && !areListed(once, found);
  const weighed = once.map(({ place, confidence, quote }) => ({
    place,
    confidence: isDoubtful ? Math.min(confidence, doubtful) : confidence,
    quote
  }));
  // A list of all units speaks of the building.
  return { found: once.length > 3 ? [] : weighed, proposed: once.length ? [] : proposed.slice(0, 1) };
}

/** Where a unit is named. */
type Named = { passage: Passage; from: number; to: number };

/** A lease also names the neighbours. What isn't sure counts only once a person has said so. */
const doubtful = 0.85;

const severalUnits =
  /^(stanovi|stanova|stanove|lokal[aei]|kancelarij[aei]|garaz[ae]|flats|units|offices|shops|apartments|suites|rooms|wohnungen|buros|einheiten|garagen|pisarne|stanovanja|enote|prostor[ia])\b/;

/** "…, 2 i 3": numbers that go on a list, and count nothing else. */
function furtherNumbers(key: string, from: number) {
  const numbers: { number: string; from: number; to: number }[] = [];
  const next =
    /^(?:,| i| and| und| in| te| &)+ ?(?:br(?:oj)?\.? |no\.? |nr\.? )?([a-z]{0,2}-?\d+[a-z]?)(?=[,.;)]| (?:i|and|und|in|te|u|na|im|at|,)\b|$)/;
  for (let at = from; ;) {
    const match = next.exec(key.slice(at));
    if (!match) return numbers;
    at += match[0].length;
    numbers.push({ number: match[1]!, from: at - match[1]!.length, to: at });
  }
}

/** Nothing but joints and areas stands between what is let together: "lokal 1 (86 m²) i lokal 2". */
const joint =
  /^(?:[\s,;()+&/-]|\d+(?:[.,]\d+)? ?(?:m2|m²|qm|sqm|kvm)|(?:i|and|und|in|te|ter|sa|with|mit|z|sowie|kao|plus|as|well|povrsine|of|von|povrsini|the|jedn\w+|pripadajuc\w+)\b)*$/;
const areListed = (units: Partial<Named & WeighedPlace>[], mentions: WeighedPlace[]) => {
  // One that is named again without the others is the one that is let.
  const times = units.map((one) => mentions.filter(({ place }) => place === one.place).length);
  if (new Set(times).size > 1) return false;
  const inOrder = units.toSorted((one, other) => (one.from ?? 0) - (other.from ?? 0));
  return inOrder.every(({ passage, from }, at) => {
    const before = inOrder[at - 1];
    return (
      !before || (passage && before.passage === passage && joint.test(passage.key.slice(before.to, from)))
    );
  });
};

const wordsOf = ({ words }: Passage, from: number, to: number) =>
  words
    .filter(({ at, text }) => at + text.length > from && at < to)
    .map(({ text }) => text)
    .join(' ')
    .replace(/[,;.]+$/, '');
const capital = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);
