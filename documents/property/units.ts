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
    'stan|stana|stanu|stanom|garsonjer[a-z]*|apartman[a-z]*|apartment|apt|flat|wohnung|whg|stanovanj[ea]|stanovanju'
  ],
  ['shop', 'lokal[a-z]*|shop|geschaftslokal|geschaft|laden|trgovin[a-z]*'],
  ['office', 'kancelarij[a-z]*|ured|office|buro|pisarn[a-z]*'],
  ['hall', 'hal[aeiu]|magacin[a-z]*|skladist[a-z]*|warehouse|halle|lager|skladisc[a-z]*'],
  ['garage', 'garaz[a-z]*|parking[a-z]*|garage|stellplatz|parkirn[a-z]*'],
  ['store', 'ostav[a-z]*|podrum[a-z]*|keller[a-z]*|klet|storage|kelleabteil'],
  ['', 'prostor[a-z]*|jedinic[a-z]*|unit|suite|room|einheit|top|tur|tur-nr|objekt|enot[a-z]*|del']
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
  const found: WeighedPlace[] = [];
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
      const same = (units?.get(number) ?? []).filter(
        ({ display_name }) => !kind || (kindIn(display_name) ?? kind) === kind
      );
      const quote = wordsOf(passage, match.index, match.index + match[0].length);
      const confidence = building.confidence * (same.length > 1 ? 0.6 : isNear(text) ? 0.98 : 0.88);
      for (const place of same) found.push({ place, confidence, quote });
      const isRented = isOfLease && isNear(text) && !['garage', 'store'].includes(kind) && /\d/.test(number);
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
  // A list of all units speaks of the building.
  return { found: once.length > 3 ? [] : once, proposed: once.length ? [] : proposed.slice(0, 1) };
}

const wordsOf = ({ words }: Passage, from: number, to: number) =>
  words
    .filter(({ at, text }) => at + text.length > from && at < to)
    .map(({ text }) => text)
    .join(' ')
    .replace(/[,;.]+$/, '');
const capital = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);
