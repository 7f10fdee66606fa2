import { setImmediate as nextTurn } from 'node:timers/promises';
import { v7 as newId } from 'uuid';
import type { ProcessingPolicy } from '#contract/assurance-settings.ts';
import { readAddress } from '#documents/property/addresses.ts';
import type { Database } from '../core/database.ts';
import { afterRest, again, defineJob } from '../core/jobs.ts';
import type { Service } from '../core/service.ts';
import { inThreads } from '../core/workers.ts';
import { scansOf } from '../drive/texts.ts';
import { refreshPlace } from './checking.ts';
import { noteLinkEvent, settleState } from './links.ts';
import { findBlind } from './naming.ts';
import { settleProofs } from './proofs.ts';
import type * as reading from './reading.ts';
import type { Known, PaperFile, ReadFile } from './reading.ts';
import { goesOn } from './scope.ts';
import { configurationOf, listPortfolioRows, policyOf, type PortfolioRow } from './store.ts';
import { readingJob, startRun } from './watching.ts';

const { choosePapers, readPapers } = inThreads<typeof reading>(new URL('./reading.ts', import.meta.url));

type Waiting = {
  node_id: number;
  name: string;
  size: number;
  content: number;
  hash: string;
  category: string;
  text: string | null;
  status: string | null;
  is_category_decided: number;
  mime_type: string;
  /** It is linked with a place, or was called a paper. */
  is_wanted: number;
  /** A person has done so. */
  is_chosen: number;
  /** Those who have named places for which it must not be looked through. */
  blind: string[];
};

/** As many texts are looked through at once; of those that are papers, fewer are read whole. */
const perLook = 40;
const mostBytes = 24 * 1024 * 1024;
const largestPaper = 60 * 1024 * 1024;

/** With a file that somebody has given as proof, or linked himself, there is nothing to choose. */
const linkedSql = (more = '') => `(d.is_category_decided OR EXISTS (
  SELECT 1 FROM portfolio_links l WHERE l.portfolio_id = d.portfolio_id AND l.node_id = d.node_id ${more}))`;
const waitingSql = `
  SELECT d.node_id, n.name, n.mime_type, v.size, n.content, v.hash, d.category, d.is_category_decided, t.text, t.status,
    ${linkedSql()} AS is_wanted, ${linkedSql("AND (l.is_given OR l.state = 'confirmed')")} AS is_chosen
  FROM portfolio_documents d JOIN drive_nodes n ON n.id = d.node_id
  JOIN drive_versions v ON v.node_id = n.id AND v.number = n.content
  LEFT JOIN drive_texts t ON t.node_id = n.id
  WHERE d.portfolio_id = :portfolioId AND d.reading = 'waiting' AND coalesce(t.status, '') <> 'processing'
  ORDER BY is_wanted DESC, d.node_id LIMIT ${perLook}`;

defineJob(readingJob, (job) => readWaiting(job.service, job.companyId!, () => job.othersWait), {
  atOnce: 2,
  canStop: false,
  retryAfter: [10, 60, 600],
  title: 'notifications.jobs.portfolios'
});

/** Reads all that waits in a company's portfolios, or goes on later. */
export async function readWaiting(service: Service, companyId: string, othersWait = () => false) {
  const { db } = service;
  for (const portfolio of listPortfolioRows(db, companyId)) {
    // Of one that pauses only proofs still wait.
    if (goesOn(db, portfolio) === 'rests') return afterRest();
    const runId = startRun(db, portfolio, 'new_files');
    for (let files; !service.closed && (files = nextFiles(db, portfolio)).length > 0;) {
      const current = findRow(db, portfolio.id);
      if (!current) break;
      await readSome(service, current, runId!, files);
      if (othersWait()) return again();
      await nextTurn();
    }
    if (runId && !service.closed) finishRun(db, portfolio.id, runId);
  }
}

const findRow = (db: Database, id: string) =>
  db.one<PortfolioRow>('SELECT * FROM portfolios WHERE id = :id', { id });

function nextFiles(db: Database, portfolio: PortfolioRow): Waiting[] {
  const files = db.all<Omit<Waiting, 'blind'>>(waitingSql, { portfolioId: portfolio.id });
  const blind = findBlind(
    db,
    portfolio,
    files.map((file) => file.node_id)
  );
  return files.map((file) => ({ ...file, blind: blind.get(file.node_id)! }));
}

function finishRun(db: Database, portfolioId: string, runId: string) {
  // Files whose text isn't read yet come back with "file.read".
  const waits = db.one(
    "SELECT 1 FROM portfolio_documents WHERE portfolio_id = :portfolioId AND reading = 'waiting'",
    { portfolioId }
  );
  if (waits) return;
  db.run("UPDATE portfolio_runs SET status = 'completed', finished_at = :now WHERE id = :runId", {
    runId,
    now: new Date().toISOString()
  });
}

const perList = 1000;

/** Others get their answers between two lists. */
async function placesOf(db: Database, portfolioId: string) {
  const places: string[] = [];
  for (let last: string | null = ''; last !== null;) {
    const list: { places: string; last: string | null } = db.one(
      `SELECT json_group_array(json_object('id', id, 'parent_id', parent_id, 'entity_type', entity_type,
         'display_name', display_name, 'reference', reference, 'registry_reference', registry_reference,
         'unit_reference', unit_reference, 'address_line', address_line, 'postal_code', postal_code, 'city', city, 'is_archived', status = 'archived',
         'named_by', named_by)) AS places,
         max(id) AS last
       FROM (SELECT * FROM portfolio_entities WHERE portfolio_id = :portfolioId AND id > :last
             ORDER BY id LIMIT ${perList})`,
      { portfolioId, last }
    )!;
    places.push(list.places);
    last = list.last;
    await nextTurn();
  }
  return places;
}

const kindOf = ({ mime_type: type }: Waiting): ProcessingPolicy['file_kinds'][number] =>
  type === 'application/pdf'
    ? 'pdf'
    : type.startsWith('image/')
      ? 'image'
      : type === 'message/rfc822'
        ? 'mail'
        : 'office';

/** What is known of a file of a kind that the portfolio doesn't read. */
const nothing: ReadFile = {
  isRead: true,
  type: undefined,
  pages: [],
  values: [],
  isAnnex: false,
  places: [],
  proposals: []
};

async function readSome(service: Service, portfolio: PortfolioRow, runId: string, waiting: Waiting[]) {
  const { db } = service;
  const { file_kinds: kinds, reads_scans } = policyOf(portfolio);
  const files = waiting.filter((file) => file.is_chosen || kinds.includes(kindOf(file)));
  // What other rules were set for meanwhile is read by those.
  const isOutdated = () => {
    const current = findRow(db, portfolio.id);
    return current?.configuration !== portfolio.configuration || current.policy !== portfolio.policy;
  };
  const keep = async (file: Waiting, read: ReadFile) => {
    if (isOutdated()) return;
    db.withoutWaiting(() => db.transaction(() => keepPaper(db, portfolio, runId, file, read)));
    await nextTurn();
  };
  for (const file of waiting) if (!files.includes(file)) await keep(file, nothing);
  if (files.length === 0) return;
  const known = {
    types: configurationOf(portfolio).document_types,
    places: await placesOf(db, portfolio.id),
    reads_scans
  };
  const isTooLarge = ({ size }: Waiting) => size === 0 || size > largestPaper;
  const chosen = await choosePapers({
    ...known,
    texts: files.map(({ text }) => (text ?? '').slice(0, 200_000))
  });
  if (isOutdated()) return;
  // Why one has no text, as one that is locked, only shows when it is opened.
  const papers = files.filter(
    (file, index) => !isTooLarge(file) && (chosen[index] || file.is_wanted || file.status === 'failed')
  );
  const others = files.filter((file) => !papers.includes(file));
  db.transaction(() => {
    for (const file of others) keepOther(db, portfolio, runId, file);
  });
  for (let rest = papers; rest.length > 0 && !service.closed;) {
    let bytes = 0;
    const fitting = rest.findIndex((file) => (bytes += file.size) > mostBytes);
    const some = rest.slice(0, fitting < 0 ? rest.length : Math.max(1, fitting));
    rest = rest.slice(some.length);
    const results = await readAll(service, known, some);
    if (service.closed || isOutdated()) return;
    for (const [index, file] of some.entries()) await keep(file, results[index]!);
  }
}

/** One broken file that ends its thread doesn't take the others along. */
async function readAll(service: Service, known: Known, some: Waiting[]): Promise<ReadFile[]> {
  const load = async ({ node_id: id, name, hash, blind, ...row }: Waiting): Promise<PaperFile> => ({
    name,
    type: row.is_category_decided ? row.category : undefined,
    file: await service.files.bytes(hash),
    scans: scansOf(service.db, id),
    blind
  });
  try {
    return await readPapers(async () => ({ ...known, files: await Promise.all(some.map(load)) }));
  } catch (error) {
    if (some.length === 1) {
      console.error(`[portfolios] ${some[0]!.name} can't be read:`, error);
      return [{ isRead: false, reason: 'damaged' }];
    }
    const results = [];
    for (const file of some) results.push(...(await readAll(service, known, [file])));
    return results;
  }
}

/** Whether it still waits as it was: not changed, thrown away, read by another or called something else by a person. */
const stillWaits = (db: Database, portfolioId: string, file: Waiting) =>
  db.one(
    `SELECT 1 FROM portfolio_documents d JOIN drive_nodes n ON n.id = d.node_id
     WHERE d.portfolio_id = :portfolioId AND d.node_id = :nodeId AND d.reading = 'waiting' AND n.content = :content
       AND d.category = :category AND d.is_category_decided = :isDecided`,
    {
      portfolioId,
      nodeId: file.node_id,
      content: file.content,
      category: file.category,
      isDecided: file.is_category_decided
    }
  ) !== undefined;

/** What is no paper of the portfolio is known, and stays out of its register. */
function keepOther(db: Database, portfolio: PortfolioRow, runId: string, file: Waiting) {
  if (!stillWaits(db, portfolio.id, file)) return;
  const isTooLarge = file.size > largestPaper && ['pdf', 'image'].includes(kindOf(file));
  const isUnreadable = isTooLarge || file.status === 'failed';
  const reason = isTooLarge ? 'too-large' : isUnreadable ? 'damaged' : '';
  if (reason) keepPage(db, runId, file, { number: 1, method: 'none', failure: reason });
  note(db, portfolio, runId, file, {
    reading: isUnreadable ? 'failed' : file.status === 'ready' ? 'read' : 'unsupported',
    health_error: reason,
    // A scan that nobody can read may be just the paper that is missed.
    state: isUnreadable ? 'failed' : ''
  });
  const now = new Date().toISOString();
  settleProofs(db, portfolio.id, file.node_id, now);
  refreshPlacesAfter(db, portfolio.id, file.node_id, now);
}

type PageOutcome = { number: number; method: string; failure: string };
const keepPage = (db: Database, runId: string, { node_id: nodeId }: Waiting, page: PageOutcome) =>
  db.insert('portfolio_pages', { run_id: runId, node_id: nodeId, ...page });

function note(
  db: Database,
  portfolio: PortfolioRow,
  runId: string,
  { node_id: nodeId, content }: Waiting,
  columns: Record<string, string | number | null>
) {
  const names = Object.keys(columns);
  db.run(
    `UPDATE portfolio_documents SET ${names.map((name) => `${name} = :${name}`).join(', ')}, content = :content,
       run_id = :runId, version = version + 1 WHERE portfolio_id = :portfolioId AND node_id = :nodeId`,
    { ...columns, portfolioId: portfolio.id, nodeId, content, runId }
  );
  db.run(
    'UPDATE portfolio_runs SET file_count = file_count + 1, failed_count = failed_count + :failed WHERE id = :runId',
    { runId, failed: columns.reading === 'failed' }
  );
}

function keepPaper(db: Database, portfolio: PortfolioRow, runId: string, file: Waiting, read: ReadFile) {
  if (!stillWaits(db, portfolio.id, file)) return;
  const { node_id: nodeId, is_category_decided: decided } = file;
  const now = new Date().toISOString();
  if (!read.isRead) {
    keepPage(db, runId, file, { number: 1, method: 'none', failure: read.reason });
    note(db, portfolio, runId, file, { reading: 'failed', health_error: read.reason, state: 'failed' });
  } else {
    for (const page of read.pages) keepPage(db, runId, file, page);
    const policy = policyOf(portfolio);
    const type = read.type && read.type.confidence >= policy.type_threshold ? read.type : undefined;
    note(db, portfolio, runId, file, {
      reading: 'read',
      health_error: '',
      page_count: read.pages.length,
      is_annex: Number(read.isAnnex),
      ...(!decided && { category: type?.key ?? '', category_confidence: type?.confidence ?? null })
    });
    const category = decided ? file.category : (type?.key ?? '');
    // Of another kind than the person has said, its values would be those of another paper.
    const values = read.type?.key === category ? read.values : [];
    keepValues(
      db,
      portfolio,
      file,
      category,
      values.filter(({ confidence }) => confidence >= policy.value_threshold),
      now
    );
    keepLinks(
      db,
      portfolio,
      file,
      read.places.filter(({ confidence }) => confidence >= policy.link_threshold),
      now
    );
    keepProposals(db, portfolio, nodeId, category ? read.proposals : []);
  }
  settleState(db, portfolio.id, nodeId);
  settleProofs(db, portfolio.id, nodeId, now);
  refreshPlacesAfter(db, portfolio.id, nodeId, now);
}

/** Of papers that are read anew by other kinds, the last one speaks for its place: until then they don't fit together. */
function refreshPlacesAfter(db: Database, portfolioId: string, nodeId: number, now: string) {
  const places = db.all<{ entity_id: string }>(
    `SELECT entity_id FROM portfolio_links l WHERE portfolio_id = :portfolioId AND node_id = :nodeId AND NOT EXISTS (
       SELECT 1 FROM portfolio_links o JOIN portfolio_documents d USING (portfolio_id, node_id)
       JOIN drive_nodes n ON n.id = d.node_id
       WHERE o.entity_id = l.entity_id AND d.reading = 'waiting' AND d.content = n.content)`,
    { portfolioId, nodeId }
  );
  for (const { entity_id: id } of places) refreshPlace(db, id, now);
}

type Read = Extract<ReadFile, { isRead: true }>;

/** The same value again is the one that people know, with its place in the newest content. */
function keepValues(
  db: Database,
  portfolio: PortfolioRow,
  { node_id: nodeId, content }: Waiting,
  category: string,
  values: Read['values'],
  now: string
) {
  const known = db.all<{ id: string; field_key: string; value: string }>(
    'SELECT id, field_key, value FROM portfolio_values WHERE portfolio_id = :portfolioId AND node_id = :nodeId',
    { portfolioId: portfolio.id, nodeId }
  );
  const kept = new Set<string>();
  for (const { key, value, confidence, page, boxes, quote } of values) {
    const fieldKey = `${category}.${key}`;
    const text = JSON.stringify(value);
    const same = known.find((one) => one.field_key === fieldKey && one.value === text);
    const place = { confidence, content, page, boxes: JSON.stringify(boxes), quote, raw_value: quote };
    if (same) {
      kept.add(same.id);
      db.update('portfolio_values', same.id, place);
      continue;
    }
    db.insert('portfolio_values', {
      id: newId(),
      company_id: portfolio.company_id,
      portfolio_id: portfolio.id,
      node_id: nodeId,
      field_key: fieldKey,
      value: text,
      ...place,
      observed_at: now
    });
  }
  for (const { id } of known)
    if (!kept.has(id)) db.run('DELETE FROM portfolio_values WHERE id = :id', { id });
}

/** Proposes places, and withdraws what it has proposed before. What a person has said of a link stays. */
function keepLinks(
  db: Database,
  portfolio: PortfolioRow,
  { node_id: nodeId, blind }: Waiting,
  places: Read['places'],
  now: string
) {
  const known = db.all<{ id: string; entity_id: string; state: string; is_given: number }>(
    // Places that weren't looked for keep what they have.
    `SELECT l.id, entity_id, l.state, is_given OR named_by IN (SELECT value FROM json_each(:blind)) AS is_given
     FROM portfolio_links l JOIN portfolio_entities e ON e.id = entity_id
     WHERE l.portfolio_id = :portfolioId AND node_id = :nodeId`,
    { portfolioId: portfolio.id, nodeId, blind: JSON.stringify(blind) }
  );
  for (const { id: entityId, confidence, quote } of places) {
    const link = known.find((one) => one.entity_id === entityId);
    if (link) {
      if (link.state === 'proposed') db.update('portfolio_links', link.id, { confidence, quote });
      continue;
    }
    db.insert('portfolio_links', {
      id: newId(),
      company_id: portfolio.company_id,
      portfolio_id: portfolio.id,
      node_id: nodeId,
      entity_id: entityId,
      state: 'proposed',
      confidence,
      quote
    });
    noteLinkEvent(db, portfolio, nodeId, { at: now, entityId, action: 'proposed' });
  }
  for (const { id, entity_id: entityId, state, is_given: isGiven } of known) {
    if (state !== 'proposed' || isGiven || places.some((place) => place.id === entityId)) continue;
    db.run('DELETE FROM portfolio_links WHERE id = :id', { id });
    refreshPlace(db, entityId, now);
  }
}

type Proposal = Read['proposals'][number];

/** "Kneza Mutimira 30" and "30 Kneza Mutimira Street" are one place. */
function nameOf({ entity_type: type, parent_id: parent, address_line: line, city, ...one }: Proposal) {
  const { street, number } = readAddress(line);
  return [type, parent, ...street, number, city, one.unit_reference].join('|').toLowerCase();
}

function keepProposals(db: Database, portfolio: PortfolioRow, nodeId: number, read: Proposal[]) {
  const proposals = read.map((one) => withTown(db, portfolio, one));
  const named = proposals.map(nameOf);
  db.run(
    `DELETE FROM portfolio_proposals WHERE portfolio_id = :portfolioId AND node_id = :nodeId AND state = 'proposed'
       AND named NOT IN (SELECT value FROM json_each(:named))`,
    { portfolioId: portfolio.id, nodeId, named: JSON.stringify(named) }
  );
  for (const [index, one] of proposals.entries()) {
    db.run(
      `INSERT OR IGNORE INTO portfolio_proposals (id, company_id, portfolio_id, node_id, entity_type, parent_id,
         display_name, unit_reference, address_line, postal_code, city, confidence, quote, named)
       VALUES (:id, :companyId, :portfolioId, :nodeId, :type, :parentId, :name, :unit, :line, :code, :city, :confidence,
         :quote, :named)`,
      {
        id: newId(),
        companyId: portfolio.company_id,
        portfolioId: portfolio.id,
        nodeId,
        type: one.entity_type,
        parentId: one.parent_id,
        name: one.display_name,
        unit: one.unit_reference,
        line: one.address_line,
        code: one.postal_code,
        city: one.city,
        confidence: one.confidence,
        quote: one.quote,
        named: named[index]
      }
    );
    tellTown(db, portfolio, one);
  }
}

/**
 * A paper that leaves the town out speaks of the house that another one names with its town. What was decided there counts
 * too, or the next reading would propose the place anew. Two towns may have such a street: then nobody knows.
 */
function withTown(db: Database, { id }: PortfolioRow, one: Proposal): Proposal {
  if (one.entity_type !== 'building' || one.city) return one;
  const start = nameOf(one).slice(0, -1);
  const towns = db.all<Pick<Proposal, 'city' | 'postal_code'>>(
    `SELECT city, postal_code FROM portfolio_proposals
     WHERE portfolio_id = :id AND city <> '' AND substr(named, 1, :length) = :start GROUP BY named LIMIT 2`,
    { id, start, length: start.length }
  );
  return towns.length === 1 ? { ...one, ...towns[0] } : one;
}

/** The same for papers that were read before. */
function tellTown(db: Database, { id }: PortfolioRow, one: Proposal) {
  if (one.entity_type !== 'building' || !one.city) return;
  db.run(
    `UPDATE OR IGNORE portfolio_proposals SET named = :named, city = :city, postal_code = :code
     WHERE portfolio_id = :id AND named = :withoutTown`,
    {
      id,
      named: nameOf(one),
      city: one.city,
      code: one.postal_code,
      withoutTown: nameOf({ ...one, city: '' })
    }
  );
}
