import { createHash } from 'node:crypto';
import { buffer } from 'node:stream/consumers';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { v7 as newId } from 'uuid';
import type { EntityFacts } from '#contract/asset-assurance.ts';
import {
  commitImport,
  dryRunImport,
  importFields,
  importOutcomes,
  inspectImport,
  largestImport,
  listImportItems,
  requiredImportFields,
  type ImportFault,
  type ImportField,
  type ImportItem,
  type ImportRun
} from '#contract/assurance-imports.ts';
import { readDay } from '#documents/reading/days.ts';
import { canLieIn, entityTypes, type EntityType } from '#domain/property-places.ts';
import { userIdOf } from '../core/access.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { beforeUpload, handle, handleSlowly, type Upload } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { inThreads } from '../core/workers.ts';
import { checkLater, inSlices } from './checking.ts';
import { columnsOf, insertEntity, joinBuilding, type EntityRow } from './entities.ts';
import { findPortfolio, type PortfolioRow } from './store.ts';
import type * as tableReading from './table-reading.ts';
import { matchAgain } from './watching.ts';

const { readTable } = inThreads<typeof tableReading>(new URL('./table-reading.ts', import.meta.url));

for (const endpoint of [inspectImport, dryRunImport]) beforeUpload(endpoint, () => largestImport);

async function tableOf(service: Service, [upload]: Upload[]) {
  if (!upload) throw new Refusal(400, 'FILE_REQUIRED', 'There is no file');
  return readTable({ file: await buffer(service.files.read(upload.hash)), name: upload.name });
}

handleSlowly(inspectImport, async (call) => {
  findPortfolio(call);
  const { headers, lines } = await tableOf(call.service, call.uploads);
  return {
    source_system: call.body.source_system.trim(),
    headers,
    samples: lines.slice(0, 5).map((line) => headers.map((_, column) => line.cells[column] ?? '')),
    row_count: lines.length
  };
});

// ---- What would become of each line

type Line = {
  number: number;
  step: number;
  outcome: ImportItem['outcome'];
  error: ImportFault | '';
  values: Record<string, string>;
};

const typeWords: Record<EntityType, RegExp> = {
  building: /^(building|property|objekat|zgrada|gebäude|objekt|liegenschaft|stavba|nepremičnina)$/i,
  unit: /^(unit|jedinica|lokal|stan|einheit|top|enota)$/i,
  lease: /^(lease|zakup|ugovor o zakupu|mietvertrag|najem)$/i
};
function typeOf({
  entity_type: typed = '',
  parent_key: parent = ''
}: Record<string, string>): EntityType | undefined {
  if (!typed) return parent ? 'unit' : 'building';
  return entityTypes.find((type) => typeWords[type].test(typed));
}

function readMapping(text: string, headers: string[]) {
  let mapping: unknown;
  try {
    mapping = JSON.parse(text);
  } catch {
    mapping = null;
  }
  const chosen = Object.entries((mapping ?? {}) as Record<string, unknown>).filter(
    (entry): entry is [ImportField, string] =>
      (importFields as readonly string[]).includes(entry[0]) &&
      typeof entry[1] === 'string' &&
      entry[1] !== ''
  );
  const columns = new Map(chosen.map(([field, header]) => [field, headers.indexOf(header)]));
  const isUsable =
    requiredImportFields.every((field) => (columns.get(field) ?? -1) >= 0) &&
    [...columns.values()].every((column) => column >= 0) &&
    new Set(columns.values()).size === columns.size;
  if (!isUsable) throw new Refusal(422, 'WRONG_MAPPING', 'Choose a column of its own for each field');
  return columns;
}

const decimal = (text: string) => Number(text.replace(',', '.'));

/** The record that a line stands for. Fields without a column keep what the property has. */
function factsOf(
  values: Record<string, string>,
  known: EntityRow | undefined,
  portfolio: PortfolioRow
): EntityFacts {
  const text = (field: ImportField) => values[field] ?? (known?.[field as 'city'] || '');
  const number = (field: 'latitude' | 'longitude') =>
    values[field] ? decimal(values[field]) : (known?.[field] ?? null);
  const day = (field: 'valid_from' | 'valid_to') =>
    values[field] ? (readDay(values[field]) ?? null) : (known?.[field] ?? null);
  return {
    display_name: text('display_name'),
    reference: values.canonical_key ?? '',
    registry_reference: text('registry_reference'),
    unit_reference: text('unit_reference'),
    asset_class: text('asset_class'),
    address_line: text('address_line'),
    postal_code: text('postal_code'),
    city: text('city'),
    country_code: text('country_code') || (known ? '' : portfolio.country_code),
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
  if (Object.values(values).some((value) => value.length > 200)) return 'TOO_LONG';
  for (const field of ['valid_from', 'valid_to'] as const)
    if (values[field] && !readDay(values[field])) return 'DATE_INVALID';
  const [latitude, longitude] = [values.latitude, values.longitude].map((value) =>
    value ? decimal(value) : 0
  );
  const isPlace = Math.abs(latitude!) <= 90 && Math.abs(longitude!) <= 180;
  return isPlace ? '' : 'PLACE_INVALID';
}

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

/** In which place each one lies; those without a number of their own are named by their id. */
const readParents = (db: Database, portfolioId: string) =>
  new Map(
    db
      .all<{ key: string; parent: string }>(
        `SELECT iif(e.reference = '', e.id, e.reference) AS key, iif(p.reference = '', p.id, p.reference) AS parent
         FROM portfolio_entities e JOIN portfolio_entities p ON p.id = e.parent_id WHERE e.portfolio_id = :portfolioId`,
        { portfolioId }
      )
      .map(({ key, parent }) => [key, parent])
  );

/** Between the steps others get their answers, however large the table and the portfolio are. */
async function judgeLines(
  db: Database,
  portfolio: PortfolioRow,
  source: string,
  records: Pick<Line, 'number' | 'values'>[]
): Promise<Line[]> {
  /** What people have entered themselves has no source, and is taken over. */
  const isOthers = (row: EntityRow) =>
    row.source_system !== '' && row.source_system.toLowerCase() !== source.toLowerCase();
  const known = new Map(
    db
      .all<EntityRow>("SELECT * FROM portfolio_entities WHERE portfolio_id = :id AND reference <> ''", {
        id: portfolio.id
      })
      .map((row) => [row.reference, row])
  );
  await nextTurn();
  /** Where the table doesn't tell it, a property stays what it is. */
  const typeIn = (values: Line['values']) =>
    (!values.entity_type && known.get(values.canonical_key ?? '')?.entity_type) || typeOf(values);
  const doubled = new Set<string>();
  const typeByKey = new Map<string, EntityType>([...known].map(([key, row]) => [key, row.entity_type]));
  const seen = new Set<string>();
  for (const { values } of records) {
    const key = values.canonical_key ?? '';
    if (seen.has(key)) doubled.add(key);
    seen.add(key);
    const type = typeIn(values);
    if (type) typeByKey.set(key, type);
  }
  await nextTurn();
  const parents = readParents(db, portfolio.id);
  await nextTurn();
  const newParents = new Map(parents);
  for (const { values } of records)
    if (values.canonical_key && values.parent_key) newParents.set(values.canonical_key, values.parent_key);
  const judge = ({ number, values }: (typeof records)[number]): Line => {
    const key = values.canonical_key ?? '';
    const step = levelOf(key, newParents);
    const row = known.get(key);
    const type = typeIn(values);
    const parentType = values.parent_key
      ? typeByKey.get(values.parent_key)
      : row?.parent_id
        ? undefined
        : null;
    const error =
      faultIn(values) ||
      (endsTooEarly(factsOf(values, row, portfolio)) && 'DATE_INVALID') ||
      (doubled.has(key) && 'KEY_DOUBLED') ||
      (values.parent_key && !parentType && 'PARENT_UNKNOWN') ||
      (parentType === null && type !== 'building' && 'PARENT_MISSING') ||
      // Two systems may both have a number 1, and mean two buildings.
      (row && isOthers(row) && 'KEY_TAKEN') ||
      (row && row.entity_type !== type && 'TYPE_CHANGED') ||
      ((step === mostLevels || (parentType !== undefined && !canLieIn(type!, parentType))) &&
        'WRONG_PARENT') ||
      '';
    const isSame =
      row &&
      !error &&
      parents.get(key) === newParents.get(key) &&
      isUnchanged(row, columnsOf(factsOf(values, row, portfolio)));
    return {
      number,
      step,
      outcome: error ? 'invalid' : !row ? 'created' : isSame ? 'unchanged' : 'updated',
      error,
      values
    };
  };
  const lines: Line[] = [];
  for (const record of records) {
    lines.push(judge(record));
    if (lines.length % 500 === 0) await nextTurn();
  }
  // What lies in a line that isn't taken in has no place either.
  const missing = new Set<string>();
  for (const line of lines.toSorted((one, other) => one.step - other.step)) {
    const { canonical_key: key = '', parent_key: parent = '' } = line.values;
    if (!line.error && missing.has(parent))
      Object.assign(line, { error: 'PARENT_UNKNOWN', outcome: 'invalid' });
    if (line.error && key && !known.has(key)) missing.add(key);
  }
  return lines;
}

const fingerprintOf = (lines: Line[]) => createHash('sha256').update(JSON.stringify(lines)).digest('hex');

const isUnchanged = (row: EntityRow, columns: Record<string, unknown>) =>
  Object.entries(columns).every(([name, value]) => row[name as keyof EntityRow] === value);

type RunRow = Omit<ImportRun, 'preview_fingerprint'> & {
  fingerprint: string;
  portfolio_id: string;
  company_id: string;
};
const showRun = ({
  fingerprint,
  portfolio_id: _portfolio,
  company_id: _company,
  ...run
}: RunRow): ImportRun => ({
  ...run,
  preview_fingerprint: fingerprint
});
const findRun = (db: Database, companyId: string, id: string) => {
  const run = db.one<RunRow>(
    `SELECT id, company_id, portfolio_id, status, version, fingerprint, source_system, file_name, created_at, completed_at
     FROM portfolio_imports WHERE id = :id AND company_id = :companyId`,
    { id, companyId }
  );
  if (!run) throw notFound('This import');
  return run;
};

handleSlowly(dryRunImport, async (call) => {
  const { db, service, company, caller, uploads, body, now } = call;
  const portfolio = findPortfolio(call);
  const { headers, lines } = await tableOf(service, uploads);
  const columns = readMapping(body.mapping, headers);
  const records = lines.map(({ cells, number }) => ({
    number,
    values: Object.fromEntries(
      [...columns].map(([field, column]) => [field, (cells[column] ?? '').trim()])
    ) as Line['values']
  }));
  await nextTurn();
  const judged = await judgeLines(db, portfolio, body.source_system.trim(), records);
  await nextTurn();
  const fingerprint = fingerprintOf(judged);
  await nextTurn();
  const id = newId();
  // Yesterday's previews that nobody took are of no use; a colleague may still look at today's.
  db.run(
    "DELETE FROM portfolio_imports WHERE portfolio_id = :id AND status = 'previewed' AND created_at < :yesterday",
    { id: portfolio.id, yesterday: new Date(Date.parse(now) - dayLength).toISOString() }
  );
  db.insert('portfolio_imports', {
    id,
    company_id: company.id,
    portfolio_id: portfolio.id,
    status: 'previewed',
    source_system: body.source_system.trim(),
    file_name: uploads[0]!.name,
    fingerprint,
    created_by: userIdOf(caller),
    created_at: now
  });
  await inSlices(db, judged, (line) =>
    db.insert('portfolio_import_rows', {
      import_id: id,
      number: line.number,
      step: line.step,
      outcome: line.outcome,
      error: line.error,
      contents: JSON.stringify(line.values)
    })
  );
  return {
    run: showRun(findRun(db, company.id, id)),
    ...readItems(db, id),
    outcomes: importOutcomes.map((key) => ({
      key,
      value: judged.filter(({ outcome }) => outcome === key).length
    }))
  };
});

function readItems(
  db: Database,
  runId: string,
  {
    after = 0,
    limit = 200,
    outcome
  }: { after?: number; limit?: number; outcome?: ImportItem['outcome'] } = {}
) {
  const wanted = new Conditions()
    .add('import_id = ?', runId)
    .add('number > ?', after)
    .add('outcome = ?', outcome);
  const rows = db.all<Omit<ImportItem, 'values'> & { contents: string }>(
    `SELECT number AS row_number, outcome, error, contents FROM portfolio_import_rows
     WHERE ${wanted.sql} ORDER BY number LIMIT :most`,
    { ...wanted.values, most: limit + 1 }
  );
  const items = rows
    .slice(0, limit)
    .map(({ contents, ...row }) => ({ ...row, values: JSON.parse(contents) as Record<string, string> }));
  return { items, next_row: rows.length > limit ? items.at(-1)!.row_number : 0 };
}

handle(listImportItems, ({ db, company, params, query }) => {
  const run = findRun(db, company.id, params.runId);
  return {
    ...readItems(db, run.id, { after: query.after_row, limit: query.limit, outcome: query.outcome }),
    run: showRun(run)
  };
});

// ---- Taking it in

handleSlowly(commitImport, async (call) => {
  const { db, company, params, body } = call;
  const portfolio = findPortfolio(call);
  const run = findRun(db, company.id, params.runId);
  if (run.portfolio_id !== portfolio.id) throw notFound('This import');
  // Asked again after a lost answer, or after the service was stopped in the middle.
  if (run.status === 'completed') return { run: showRun(run) };
  if (run.status === 'previewed' && run.version !== body.expected_version)
    throw new Refusal(409, 'VERSION_CONFLICT', 'Somebody else has changed this meanwhile');
  if (run.status === 'previewed') await refuseStale(db, portfolio, run, body.preview_fingerprint);
  db.update('portfolio_imports', run.id, { status: 'running' });
  const waiting = db.all<{ number: number; contents: string }>(
    `SELECT number, contents FROM portfolio_import_rows
     WHERE import_id = :id AND is_done = 0 AND outcome IN ('created', 'updated') ORDER BY step, number`,
    { id: run.id }
  );
  await inSlices(db, waiting, ({ number, contents }) => {
    takeIn(db, portfolio, run.source_system, JSON.parse(contents) as Record<string, string>);
    db.run('UPDATE portfolio_import_rows SET is_done = 1 WHERE import_id = :id AND number = :number', {
      id: run.id,
      number
    });
  });
  return call.change(() => {
    db.update('portfolio_imports', run.id, {
      status: 'completed',
      completed_at: new Date().toISOString(),
      version: run.version + 1
    });
    checkLater(db, portfolio);
    matchAgain(db, portfolio);
    return { run: showRun(findRun(db, company.id, run.id)) };
  });
});

async function refuseStale(db: Database, portfolio: PortfolioRow, run: RunRow, fingerprint: string) {
  const rows = db.all<{ number: number; contents: string }>(
    'SELECT number, contents FROM portfolio_import_rows WHERE import_id = :id ORDER BY number',
    { id: run.id }
  );
  const records = rows.map(({ number, contents }) => ({
    number,
    values: JSON.parse(contents) as Line['values']
  }));
  await nextTurn();
  const now = await judgeLines(db, portfolio, run.source_system, records);
  await nextTurn();
  const isSame = fingerprintOf(now) === run.fingerprint;
  if (!isSame || fingerprint !== run.fingerprint)
    throw new Refusal(409, 'STALE_PREVIEW', 'The portfolio has changed since: look at the preview again');
}

function takeIn(db: Database, portfolio: PortfolioRow, source: string, values: Record<string, string>) {
  const find = (reference: string) =>
    db.one<EntityRow>(
      // The index holds only those that have one, and is used where the search says so.
      "SELECT * FROM portfolio_entities WHERE portfolio_id = :id AND reference = :reference AND reference <> ''",
      {
        id: portfolio.id,
        reference
      }
    );
  const known = find(values.canonical_key!);
  const parent = values.parent_key ? find(values.parent_key) : undefined;
  const facts = factsOf(values, known, portfolio);
  if (!known) {
    insertEntity(db, portfolio, { type: typeOf(values)!, parent, facts, source });
    return;
  }
  db.update('portfolio_entities', known.id, {
    ...columnsOf(facts),
    ...(parent && { parent_id: parent.id }),
    version: known.version + 1
  });
  if (parent && parent.building_id !== known.building_id) joinBuilding(db, known.id, parent.building_id);
}
