import { tokensOf } from './addresses.ts';
import { namedAddresses } from './named-addresses.ts';
import type { Paper, Passage } from './paper.ts';
import type { PaperPlace, PlaceIndex } from './place-index.ts';
import type { PlaceText } from './place-roles.ts';
import { byAddress, byName, byNumber, type Sign } from './place-signs.ts';
import type { PaperType } from './types.ts';
import { findUnits, type WeighedBuilding, type WeighedPlace } from './units.ts';

export type FoundPlace = { id: string; confidence: number; quote: string };

/** Which places a paper speaks of: the nearest ones, such as a flat in place of its building. */
export function findIn(paper: Paper, index: PlaceIndex, type?: PaperType) {
  const texts = textsOf(paper);
  const whole = ` ${texts.flatMap(({ tokens }) => tokens.map(({ key }) => key)).join(' ')} `;
  const signs = texts.flatMap((text) => [
    ...byAddress(paper, index, text, whole),
    ...byNumber(paper, index, text),
    ...byName(paper, index, text)
  ]);
  const isOfLease = type?.catalogueKey === 'lease' || type?.catalogueKey === 'handover';
  // Who has something inspected at his seat often tells no other address; who rents or insures lives elsewhere.
  const isOfSeat = type !== undefined && !isOfLease && type.catalogueKey !== 'insurance';
  const buildings = weigh(
    signs.filter(({ place, role }) => place.entity_type === 'building' && role !== 'neighbour'),
    isOfSeat ? 0.7 : 0.4
  );
  const leases = signs.filter(({ place }) => place.entity_type === 'lease');
  const units = buildings.length === 1 ? findUnits(index, buildings[0]!, texts, isOfLease) : undefined;
  return {
    places: nearest(index, buildings, units?.found ?? [], leases, isOfLease),
    proposals: type ? [...(units?.proposed ?? []), ...namedAddresses(paper, texts, signs)].slice(0, 10) : []
  };
}

/** Passages, and the cells of narrow columns in which an address breaks. */
function textsOf({ sheet, passages, passageOf }: Paper): PlaceText[] {
  const seen: Parameters<typeof tokensOf>[1] = new Map();
  const text = (passage: Passage, words: string[], joint?: number): PlaceText => ({
    passage,
    words,
    tokens: tokensOf(words, seen),
    joint
  });
  const broken = sheet.cells.flatMap((cell) => {
    const below = sheet.lines[cell.line + 1]?.cells.find(
      (one) =>
        one.page === cell.page && Math.abs(one.x - cell.x) < cell.h * 0.6 && one.y - cell.y < cell.h * 2
    );
    const isOne = !below || passageOf.get(below) === passageOf.get(cell);
    if (isOne || cell.text.length > 45 || /\d/.test(cell.text.slice(-3)) || !/\d/.test(below.text)) return [];
    const words = [...cell.words, ...below.words].map((word) => word.text);
    return [text(passageOf.get(cell)!, words, cell.words.length)];
  });
  return [
    ...passages.map((passage) =>
      text(
        passage,
        passage.words.map((word) => word.text)
      )
    ),
    ...broken
  ];
}

function weigh(signs: Sign[], seatWeight: number): WeighedBuilding[] {
  const about = signs.filter(({ role }) => role !== 'seat');
  // Where somebody has his seat isn't what the paper is about, unless it names nothing else.
  const counted = about.length ? about : signs.map((sign) => ({ ...sign, trust: sign.trust * seatWeight }));
  const weighed = Array.from(
    Map.groupBy(counted, ({ place }) => place),
    ([place, found]) => {
      const [best] = found.sort((one, other) => other.trust - one.trust);
      // An address, a name and a number together are surer than each alone.
      const kinds = found.filter(({ kind }, at) => found.findIndex((one) => one.kind === kind) === at);
      const doubt = kinds.reduce((product, { trust }) => product * (1 - trust), 1);
      const isObject = found.some(({ role }) => role === 'object');
      return {
        place,
        confidence: Math.min(0.98, 1 - doubt) - (about.length && !isObject ? 0.04 : 0),
        quote: best!.quote,
        passages: found.map(({ passage }) => passage),
        doors: found.flatMap(({ door }) => door || []),
        isObject
      };
    }
  ).sort((one, other) => other.confidence - one.confidence);
  const best = weighed[0]?.confidence ?? 0;
  const hasObject = weighed.some(({ isObject }) => isObject);
  // A paper can be about several buildings, but what is only named beside them isn't one.
  return weighed.filter(
    ({ confidence, isObject }) => confidence >= best - (isObject || !hasObject ? 0.35 : 0.1)
  );
}

/** The places themselves, without those in which they lie. */
function nearest(
  index: PlaceIndex,
  buildings: WeighedPlace[],
  units: WeighedPlace[],
  leases: Sign[],
  isOfLease: boolean
): FoundPlace[] {
  const isBelow = (place: PaperPlace, above: PaperPlace) => {
    for (let one = place, depth = 0; one.parent_id && depth < 20; depth++) {
      if (one.parent_id === above.id) return true;
      const parent = index.places.get(one.parent_id);
      if (!parent) return false;
      one = parent;
    }
    return false;
  };
  const places = [...units, ...buildings];
  const named = leases.flatMap(({ place, kind, trust, quote }) => {
    if (kind === 'reference') return [{ place, confidence: trust, quote }];
    // A tenant's name alone says little: he can have rented elsewhere, too.
    const home = places.find((one) => isBelow(place, one.place));
    const isThere = home && (!units.length || units.includes(home));
    if (!isOfLease || (buildings.length && !isThere)) return [];
    return [{ place, confidence: home ? Math.min(0.95, home.confidence) : 0.6, quote }];
  });
  const all = [...named, ...places];
  const once = all.filter(({ place }, at) => all.findIndex((one) => one.place === place) === at);
  return once
    .filter(({ place }) => !once.some((other) => isBelow(other.place, place)))
    .map(({ place, confidence, quote }) => ({
      id: place.id,
      confidence: Math.round(confidence * 100) / 100,
      quote
    }));
}
