import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { EntityFacts } from '#contract/asset-assurance.ts';
import {
  importFields,
  type dryRunImport,
  type ImportFault,
  type ImportField,
  type ImportItem
} from '#contract/assurance-imports.ts';
import type { Answer } from '#contract/endpoint.ts';
import { hasMonthFirst, readDay } from '#documents/reading/days.ts';
import { countryCodeOf } from '#domain/countries.ts';
import { canLieIn, entityTypes, type EntityType } from '#domain/property-places.ts';
import type { Database } from '../core/database.ts';
import { eachInTurn } from '../core/pieces.ts';
import { columnsOf, type EntityRow } from './entities.ts';
import type { PortfolioRow } from './store.ts';

/** A line of the table as it is written there, by the fields of its columns. */
export type Written = { number: number; values: Record<string, string> };
/** Lines of a lower step come first: buildings before what lies in them. */
type Line = Written & { step: number } & Pick<ImportItem, 'outcome' | 'error' | 'emptied'>;

const typeWords: Record<EntityType, RegExp> = {
  building: /^(building|property|objekat|zgrada|gebäude|objekt|liegenschaft|stavba|nepremičnina)$/i,
  unit: /^(unit|jedinica|lokal|stan|einheit|top|enota)$/i,
  lease: /^(lease|zakup|ugovor o zakupu|mietvertrag|najem)$/i
};
export function typeOf({
  entity_type: typed = '',
  parent_key: parent = ''
}: Record<string, string>): EntityType | undefined {
  if (!typed) return parent ? 'unit' : 'building';
  return entityTypes.find((type) => typeWords[type].test(typed));
}

const dayFields = ['valid_from', 'valid_to'] as const;

/**
 * Days are kept as they are read: one day above 12 tells for the whole table whether the month comes first. Where none does,
 * it answers a day that could be another one, too.
 */
export async function settleDays(records: Written[]) {
  const written: string[] = [];
  const eachDay = (work: (values: Written['values'], field: 'valid_from' | 'valid_to') => void) =>
    eachInTurn(records, ({ values }) => {
      for (const field of dayFields) if (values[field]) work(values, field);
    });
  await eachDay((values, field) => written.push(values[field]!));
  const isMonthFirst = hasMonthFirst(written);
  let isProven = false;
  let unsure: Answer<typeof dryRunImport>['unsure_day'] = null;
  await eachDay((values, field) => {
    const text = values[field]!;
    const [read, other] = [readDay(text, isMonthFirst), readDay(text, !isMonthFirst)];
    if (!read !== !other) isProven = true;
    else if (read !== other) unsure ??= { written: text, read };
    values[field] = read || text;
  });
  return isProven ? null : unsure;
}

const decimal = (text: string) => Number(text.replace(',', '.'));

/** The record that a line stands for. An empty cell empties its field; fields without a column keep what the property has. */
export function factsOf(
  values: Record<string, string>,
  known: EntityRow | undefined,
  portfolio: PortfolioRow
): EntityFacts {
  const text = (field: ImportField) => values[field] ?? (known?.[field as 'city'] || '');
  const number = (field: 'latitude' | 'longitude') => {
    const written = values[field];
    return written === undefined ? (known?.[field] ?? null) : written === '' ? null : decimal(written);
  };
  const day = (field: 'valid_from' | 'valid_to') => readDay(values[field] ?? known?.[field] ?? '') || null;
  return {
    display_name: text('display_name'),
    reference: values.canonical_key ?? '',
    registry_reference: text('registry_reference'),
    unit_reference: text('unit_reference'),
    asset_class: text('asset_class'),
    address_line: text('address_line'),
    postal_code: text('postal_code'),
    city: text('city'),
    country_code: countryCodeOf(text('country_code')) ?? (known ?? portfolio).country_code,
    latitude: number('latitude'),
    longitude: number('longitude'),
    valid_from: day('valid_from'),
    valid_to: day('valid_to')
  };
}

function faultIn(values: Record<string, string>): ImportFault | '' {
  if (!values.display_name) return 'NAME_MISSING';
  if (!values.canonical_key) return 'KEY_MISSING';
  if (!typeOf(values)) return 'TYPE_UNKNOWN';
  if (values.country_code && !countryCodeOf(values.country_code)) return 'COUNTRY_UNKNOWN';
  for (const field of dayFields) if (values[field] && !readDay(values[field])) return 'DATE_INVALID';
  const [latitude, longitude] = [values.latitude, values.longitude].map((value) =>
    value ? decimal(value) : 0
  );
  const isPlace = Math.abs(latitude!) <= 90 && Math.abs(longitude!) <= 180;
  return isPlace ? '' : 'PLACE_INVALID';
}

const longest = Object.entries(EntityFacts.properties).map(
  ([name, field]) =>
    [name as keyof EntityFacts, (field as { maxLength?: number }).maxLength ?? Infinity] as const
);
/** What is longer than its field could never be saved again. */
const isTooLong = (facts: EntityFacts) =>
  longest.some(([name, most]) => String(facts[name] ?? '').length > most);

const endsTooEarly = ({ valid_from: from, valid_to: to }: EntityFacts) =>
  from !== null && to !== null && to < from;

/** More than any building has: what lies deeper lies in itself. */
const mostLevels = 30;

/** How many places a place lies in. */
function levelOf(key: string, parentOf: Map<string, string>) {
  let level = 0;
  for (let at = parentOf.get(key); at && level < mostLevels; at = parentOf.get(at)) level += 1;
  return level;
}

const perRead = 500;

/** All places of a portfolio, by their id. */
async function readPlaces(db: Database, portfolioId: string) {
  const ids = db
    .all<{ id: string }>('SELECT id FROM portfolio_entities WHERE portfolio_id = :portfolioId', {
      portfolioId
    })
    .map(({ id }) => id);
  const places = new Map<string, EntityRow>();
  for (let start = 0; start < ids.length; start += perRead) {
    await nextTurn();
    const some = db.all<EntityRow>(
      'SELECT * FROM portfolio_entities WHERE id IN (SELECT value FROM json_each(:ids))',
      { ids: JSON.stringify(ids.slice(start, start + perRead)) }
    );
    for (const place of some) places.set(place.id, place);
  }
  return places;
}

type Known = {
  portfolio: PortfolioRow;
  source: string;
  /** Those that have a number of this source, or one that people have entered, by it. */
  places: Map<string, EntityRow>;
  /** In which place each one lies, and in which it will; those without a number of their own are named by their id. */
  parents: Map<string, string>;
  newParents: Map<string, string>;
  types: Map<string, EntityType>;
  /** Numbers that the table has twice. */
  doubled: Set<string>;
};

/** Where the table doesn't tell it, a property stays what it is. */
const typeIn = (values: Line['values'], { places }: Pick<Known, 'places'>) =>
  (!values.entity_type && places.get(values.canonical_key ?? '')?.entity_type) || typeOf(values);

/** All that a line is judged by: the portfolio as it is, and the other lines. */
async function lookAround(
  db: Database,
  portfolio: PortfolioRow,
  source: string,
  records: Written[]
): Promise<Known> {
  const rows = await readPlaces(db, portfolio.id);
  const places = new Map<string, EntityRow>();
  const parents = new Map<string, string>();
  const types = new Map<string, EntityType>();
  const isKnown = (row: EntityRow) => row.reference !== '' && isFrom(source, row);
  const keyOf = (row: EntityRow) => (isKnown(row) ? row.reference : row.id);
  await eachInTurn(rows.values(), (row) => {
    const parent = row.parent_id === null ? undefined : rows.get(row.parent_id);
    if (parent) parents.set(keyOf(row), keyOf(parent));
    if (!isKnown(row)) return;
    places.set(row.reference, row);
    types.set(row.reference, row.entity_type);
  });
  const newParents = new Map(parents);
  const seen = new Set<string>();
  const doubled = new Set<string>();
  await eachInTurn(records, ({ values }) => {
    const { canonical_key: key = '', parent_key: parent = '' } = values;
    if (seen.has(key)) doubled.add(key);
    seen.add(key);
    const type = typeIn(values, { places });
    if (type) types.set(key, type);
    if (key && parent) newParents.set(key, parent);
  });
  return { portfolio, source, places, parents, newParents, types, doubled };
}

function judge({ number, values }: Written, known: Known): Line {
  const { portfolio, places, parents, newParents, types, doubled } = known;
  const { canonical_key: key = '', parent_key: parent } = values;
  const step = levelOf(key, newParents);
  const row = places.get(key);
  const type = typeIn(values, known);
  const parentType = parent ? types.get(parent) : row?.parent_id ? undefined : null;
  const facts = factsOf(values, row, portfolio);
  const error =
    faultIn(values) ||
    (isTooLong(facts) && 'TOO_LONG') ||
    (endsTooEarly(facts) && 'DATE_INVALID') ||
    (doubled.has(key) && 'KEY_DOUBLED') ||
    (parent && !parentType && 'PARENT_UNKNOWN') ||
    (parentType === null && type !== 'building' && 'PARENT_MISSING') ||
    (parent &&
      row?.status !== 'archived' &&
      places.get(parent)?.status === 'archived' &&
      'PARENT_ARCHIVED') ||
    (row && row.entity_type !== type && 'TYPE_CHANGED') ||
    ((step === mostLevels || (parentType !== undefined && !canLieIn(type!, parentType))) && 'WRONG_PARENT') ||
    '';
  // What can't be taken in has no record to compare.
  if (error) return { number, step, outcome: 'invalid', error, emptied: [], values };
  const columns = columnsOf(facts);
  const isSame = row && parents.get(key) === newParents.get(key) && isUnchanged(row, columns);
  const outcome = !row ? 'created' : isSame ? 'unchanged' : 'updated';
  const emptied =
    outcome === 'updated' ? importFields.filter((field) => isEmptied(field, row!, columns)) : [];
  return { number, step, outcome, error, emptied, values };
}

/** Two systems may both have a number 1, and mean two buildings. What people have entered themselves is taken over. */
const isFrom = (source: string, { source_system: system }: EntityRow) =>
  system === '' || system.toLowerCase() === source.toLowerCase();

const isUnchanged = (row: EntityRow, columns: Record<string, unknown>) =>
  Object.entries(columns).every(([name, value]) => row[name as keyof EntityRow] === value);

const isEmptied = (field: string, row: EntityRow, columns: Record<string, unknown>) =>
  [null, ''].includes(columns[field] as string | null) && ![null, ''].includes(row[field as 'city']);

/** What would become of each line, and a fingerprint of that: it changes where the portfolio does. */
export async function judgeLines(db: Database, portfolio: PortfolioRow, source: string, records: Written[]) {
  const known = await lookAround(db, portfolio, source, records);
  const lines: Line[] = [];
  await eachInTurn(records, (record) => lines.push(judge(record, known)));
  // What lies in a line that isn't taken in has no place either.
  const missing = new Set<string>();
  const bySteps = [...Map.groupBy(lines, (line) => line.step)].toSorted(([one], [other]) => one - other);
  for (const [, some] of bySteps)
    await eachInTurn(some, (line) => {
      const { canonical_key: key = '', parent_key: parent = '' } = line.values;
      if (!line.error && missing.has(parent))
        Object.assign(line, { error: 'PARENT_UNKNOWN', outcome: 'invalid' });
      if (line.error && key && !known.places.has(key)) missing.add(key);
    });
  const hash = createHash('sha256');
  await eachInTurn(lines, (line) => hash.update(JSON.stringify(line)));
  return { lines, fingerprint: hash.digest('hex') };
}
