import { setImmediate as nextTurn } from 'node:timers/promises';
import { v7 as newId } from 'uuid';
import {
  commitImport,
  dryRunImport,
  importFields,
  importOutcomes,
  inspectImport,
  largestImport,
  listImportItems,
  requiredImportFields,
  type ImportField,
  type ImportItem,
  type ImportRun
} from '#contract/assurance-imports.ts';
import { userIdOf } from '../core/access.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { beforeUpload, handle, handleSlowly, type Upload } from '../core/handle.ts';
import { eachInTurn } from '../core/pieces.ts';
import { notFound, Refusal, versionConflict } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { inThreads } from '../core/workers.ts';
import { checkLater, inSlices } from './checking.ts';
import {
  columnsOf,
  findEntity,
  followStatus,
  insertEntity,
  joinBuilding,
  settleEnd,
  type EntityRow
} from './entities.ts';
import { factsOf, judgeLines, settleDays, typeOf, type Written } from './import-lines.ts';
import { namedAnew, namerOf, type Namer } from './naming.ts';
import { takeContract } from './reviews.ts';
import { findPortfolio, type PortfolioRow } from './store.ts';
import type * as tableReading from './table-reading.ts';
import { matchAgain, readOthersAgain } from './watching.ts';

const { readTable } = inThreads<typeof tableReading>(new URL('./table-reading.ts', import.meta.url), {
  forCaller: true
});

for (const endpoint of [inspectImport, dryRunImport]) beforeUpload(endpoint, () => largestImport);

async function tableOf(service: Service, [upload]: Upload[]) {
  if (!upload) throw new Refusal(400, 'FILE_REQUIRED', 'There is no file');
  return readTable(async () => ({
    file: await service.files.bytes(upload.hash),
    name: upload.name
  }));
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
  const records: Written[] = [];
  await eachInTurn(lines, ({ cells, number }) => {
    const values = [...columns].map(([field, column]) => [field, (cells[column] ?? '').trim()] as const);
    records.push({ number, values: Object.fromEntries(values) });
  });
  const unsureDay = await settleDays(records);
  const source = body.source_system.trim();
  const { lines: judged, fingerprint } = await judgeLines(db, portfolio, source, records);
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
    source_system: source,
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
      emptied: JSON.stringify(line.emptied),
      contents: JSON.stringify(line.values)
    })
  );
  return {
    run: showRun(findRun(db, company.id, id)),
    ...readItems(db, id),
    outcomes: importOutcomes.map((key) => ({
      key,
      value: judged.filter(({ outcome }) => outcome === key).length
    })),
    unsure_day: unsureDay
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
  const rows = db.all<Omit<ImportItem, 'values' | 'emptied'> & { emptied: string; contents: string }>(
    `SELECT number AS row_number, outcome, error, emptied, contents FROM portfolio_import_rows
     WHERE ${wanted.sql} ORDER BY number LIMIT :most`,
    { ...wanted.values, most: limit + 1 }
  );
  const items = rows.slice(0, limit).map(({ contents, emptied, ...row }) => ({
    ...row,
    emptied: JSON.parse(emptied) as ImportField[],
    values: JSON.parse(contents) as Record<string, string>
  }));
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
  if (run.status === 'previewed' && run.version !== body.expected_version) throw versionConflict();
  if (run.status === 'previewed') await refuseStale(db, portfolio, run, body.preview_fingerprint);
  db.update('portfolio_imports', run.id, { status: 'running' });
  const waiting = db.all<{ number: number }>(
    `SELECT number FROM portfolio_import_rows
     WHERE import_id = :id AND is_done = 0 AND outcome IN ('created', 'updated') ORDER BY step, number`,
    { id: run.id }
  );
  const namer = namerOf(call, portfolio);
  await inSlices(db, waiting, ({ number }) => {
    const line = { id: run.id, number };
    const { contents } = db.one<{ contents: string }>(
      'SELECT contents FROM portfolio_import_rows WHERE import_id = :id AND number = :number',
      line
    )!;
    takeIn(db, portfolio, run.source_system, JSON.parse(contents) as Record<string, string>, namer);
    db.run('UPDATE portfolio_import_rows SET is_done = 1 WHERE import_id = :id AND number = :number', line);
  });
  if (waiting.length > 0 && namer === null) await readOthersAgain(db, portfolio);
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
  const records: Written[] = [];
  const readAfter = (number: number) =>
    db.all<{ number: number; contents: string }>(
      `SELECT number, contents FROM portfolio_import_rows
       WHERE import_id = :id AND number > :number ORDER BY number LIMIT 500`,
      { id: run.id, number }
    );
  for (let rows = readAfter(0); rows.length > 0; rows = readAfter(rows.at(-1)!.number)) {
    for (const { number, contents } of rows)
      records.push({ number, values: JSON.parse(contents) as Written['values'] });
    await nextTurn();
  }
  const now = await judgeLines(db, portfolio, run.source_system, records);
  if (now.fingerprint !== run.fingerprint || fingerprint !== run.fingerprint)
    throw new Refusal(409, 'STALE_PREVIEW', 'The portfolio has changed since: look at the preview again');
}

function takeIn(
  db: Database,
  portfolio: PortfolioRow,
  source: string,
  values: Record<string, string>,
  namer: Namer
) {
  const find = (reference: string) =>
    db.one<EntityRow>(
      // The index holds only those that have one, and is used where the search says so.
      `SELECT * FROM portfolio_entities WHERE portfolio_id = :id AND reference = :reference AND reference <> ''
         AND source_system COLLATE NOCASE IN ('', :source)`,
      { id: portfolio.id, reference, source }
    );
  const known = find(values.canonical_key!);
  const parent = values.parent_key ? find(values.parent_key) : undefined;
  const facts = factsOf(values, known, portfolio);
  const now = new Date().toISOString();
  if (!known) {
    const type = typeOf(values)!;
    const id = insertEntity(db, portfolio, { type, parent, facts, source, namer });
    if (type === 'lease') takeContract(db, portfolio, findEntity(db, portfolio.id, id), { now });
    return;
  }
  const columns = columnsOf(facts);
  const wanted = { ...known, valid_to: facts.valid_to, ...(parent && { parent_id: parent.id }) };
  const settled = settleEnd(db, known, wanted, now);
  db.update('portfolio_entities', known.id, {
    ...columns,
    ...settled,
    named_by: namedAnew(namer, known, columns),
    source_system: known.source_system || source,
    ...(parent && { parent_id: parent.id }),
    version: known.version + 1
  });
  if (settled.status !== known.status) followStatus(db, known, settled.status);
  if (parent && parent.building_id !== known.building_id) joinBuilding(db, known.id, parent.building_id);
}
