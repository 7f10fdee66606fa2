import type { PortfolioEntity } from '#contract/asset-assurance.ts';
import { plain } from '../invoices/sheet.ts';
import { readAddress, stemOf, tokensOf } from './addresses.ts';

export type PaperPlace = Pick<
  PortfolioEntity,
  | 'id'
  | 'parent_id'
  | 'entity_type'
  | 'display_name'
  | 'reference'
  | 'registry_reference'
  | 'unit_reference'
  | 'address_line'
  | 'postal_code'
  | 'city'
> & {
  /** Its papers stay with it, unless a place in use has taken over its name. */
  is_archived?: boolean | number;
};

/** A row of words that are looked for together, below the one that says most. */
type Phrase = { tokens: string[]; anchor: number };
type Street = Phrase & { houses: Map<string, PaperPlace[]> };
type Name = Phrase & { place: PaperPlace };

export type PlaceIndex = {
  places: Map<string, PaperPlace>;
  streets: Map<string, Street[]>;
  /** Streets by their word with one letter less, for slips of the pen. */
  slips: Map<string, string[]>;
  names: Map<string, Name[]>;
  references: Map<string, PaperPlace[]>;
  /** Leases by the number of their contract, however it is written. */
  contracts: Map<string, PaperPlace[]>;
  plots: Map<string, PaperPlace[]>;
  /** Units of a building by what tells them apart: "304", "l1". */
  units: Map<string, Map<string, PaperPlace[]>>;
};

/** Made once for all papers of a portfolio: then a paper costs the same with ten places or 12,000. */
export function placeIndex(list: readonly PaperPlace[]): PlaceIndex {
  const index: PlaceIndex = {
    places: new Map(list.map((place) => [place.id, place])),
    streets: new Map(),
    slips: new Map(),
    names: new Map(),
    references: new Map(),
    contracts: new Map(),
    plots: new Map(),
    units: new Map()
  };
  const streets = new Map<string, Street>();
  const inOrder = [...list.filter((one) => !one.is_archived), ...list.filter((one) => one.is_archived)];
  for (const place of inOrder) {
    if (place.reference) addPlace(index.references, referenceKey(place.reference), place);
    if (place.entity_type === 'lease' && /\d/.test(place.reference))
      addPlace(index.contracts, contractKey(place.reference), place);
    if (place.entity_type === 'unit') addUnit(index, place);
    else addName(index, place);
    if (place.entity_type !== 'building') continue;
    const plot = plotOf(place.registry_reference);
    if (plot) addPlace(index.plots, plot, place);
    const { street, number } = readAddress(place.address_line);
    if (!street.length) continue;
    const known = streets.get(street.join(' ')) ?? { ...phrase(street), houses: new Map() };
    if (!streets.has(street.join(' '))) {
      streets.set(street.join(' '), known);
      const anchor = street[known.anchor]!;
      add(index.streets, anchor, known);
      for (const slip of shorter(anchor)) add(index.slips, slip, anchor);
    }
    addPlace(known.houses, number, place);
  }
  return index;
}

const add = <Value>(map: Map<string, Value[]>, key: string, value: Value) => {
  const values = map.get(key);
  if (values) values.push(value);
  else map.set(key, [value]);
};

/** A place out of use whose name another one bears now; those in use are added first. */
const isReplaced = ({ is_archived: isArchived }: PaperPlace, namesakes: PaperPlace[] = []) =>
  Boolean(isArchived) && namesakes.some((one) => !one.is_archived);

function addPlace(map: Map<string, PaperPlace[]>, key: string, place: PaperPlace) {
  if (!isReplaced(place, map.get(key))) add(map, key, place);
}

/** The last name of whom a street honours: the others are often shortened. */
function phrase(tokens: string[]): Phrase {
  const telling = tokens.findLastIndex((token) => token.length > 3 && !/\d/.test(token) && !ways.has(token));
  return { tokens, anchor: telling < 0 ? 0 : telling };
}

const ways = new Set(
  'cesta trg put pot nasip naselje lane road avenue drive square close court place way gasse platz weg allee ring zona zone park'
    .split(' ')
    .map((word) => stemOf(word))
);

export const referenceKey = (reference: string) => plain(reference).replace(/\s+/g, '');

/** "ZAK-2024/017" and "ZAK 24/17" as people copy them: without marks, leading zeros and the century. */
export const contractKey = (reference: string) =>
  (plain(reference).match(/[a-z]+|\d+/g) ?? [])
    .map((part) => part.replace(/^20(?=\d\d$)|^0+(?=\d)/, ''))
    .join(' ');

/** The number in "KP 4471/2 KO Novi Sad I" and "1736-512". */
export const plotOf = (reference: string) => /\d+(?:[/-]\d+)+|\d{3,}/.exec(reference)?.[0];

/** A word with one letter less, each. Short words differ by one letter from too many others. */
export const shorter = (word: string) =>
  word.length < 6 || /\d/.test(word)
    ? []
    : Array.from(word, (_letter, at) => word.slice(0, at) + word.slice(at + 1));

function addName(index: PlaceIndex, place: PaperPlace) {
  const tokens = tokensOf(place.display_name.split(/\s+/)).map(({ key }) => key);
  // "Zgrada 1" is a name within a portfolio, but any paper speaks of buildings.
  if (!tokens.some((token) => token.length > 2 && !/\d/.test(token) && !commonNames.has(token))) return;
  const name = phrase(tokens);
  const anchor = tokens[name.anchor]!;
  const namesakes = (index.names.get(anchor) ?? []).filter(
    (one) => one.tokens.join(' ') === tokens.join(' ')
  );
  const others = namesakes.map((one) => one.place);
  if (!isReplaced(place, others)) add(index.names, anchor, { ...name, place });
}

const commonNames = new Set(
  'zgrada objekat kuca poslovni poslovna stambena stambeno centar prostor magacin hala skladiste stavba hisa objekt building house office warehouse block tower centre center property haus gebaude wohnhaus burogebaude lager halle garaza garage'
    .split(' ')
    .map((word) => stemOf(word))
);

function addUnit(index: PlaceIndex, unit: PaperPlace) {
  let building = unit;
  for (let depth = 0; building.parent_id && depth < 20; depth++) {
    building = index.places.get(building.parent_id) ?? { ...building, parent_id: null };
  }
  const units = index.units.get(building.id) ?? new Map<string, PaperPlace[]>();
  index.units.set(building.id, units);
  const numbers = [unit.unit_reference, unit.display_name.split(/\s+/).at(-1)!].map(unitKey);
  for (const number of new Set(numbers)) if (/\d|^[a-z]$/.test(number)) addPlace(units, number, unit);
}

/** "L-1", "0012" and "2 B" as they are compared. */
export const unitKey = (reference: string) => plain(reference).replace(/[^a-z\d/]/g, '');
