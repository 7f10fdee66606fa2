import { setImmediate as nextTurn } from 'node:timers/promises';
import { v7 as newId } from 'uuid';
import type { EntityFacts } from '#contract/asset-assurance.ts';
import type { ProcessingRun } from '#contract/assurance-documents.ts';
import { plotOf } from '#documents/property/place-index.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { afterRest, defineJob, growingPauses, startJob } from '../core/jobs.ts';
import type { Service } from '../core/service.ts';
import { filesAt } from '../drive/events.ts';
import { whereIs } from '../drive/nodes.ts';
import { wordsOf } from '../drive/vocabulary.ts';
import { matchOf } from '../drive/words.ts';
import { companyOfId, listWorkspaces } from '../drive/workspaces.ts';
import { inSlices, refreshPlace } from './checking.ts';
import { goesOn } from './scope.ts';
import { policyOf, type PortfolioRow } from './store.ts';

/** Reads what waits; in `papers.ts`. */
export const readingJob = 'PORTFOLIO_READING';

type Watched = Pick<PortfolioRow, 'id' | 'company_id' | 'folder_id'>;

/** Whether the portfolio looks for papers there. What was given as proof it takes from anywhere. */
function watches(db: Database, { id, company_id: companyId, folder_id: folderId }: Watched, nodeId: number) {
  const place = whereIs(db, nodeId);
  if (!place || place.isTrashed || place.companyId !== companyId) return false;
  return folderId === null || place.path.includes(folderId) || isProof(db, id, nodeId);
}

const isProof = (db: Database, portfolioId: string, nodeId: number) =>
  db.one(
    `SELECT 1 FROM issue_proofs JOIN portfolio_issues ON portfolio_issues.id = issue_id
     WHERE issue_proofs.node_id = :nodeId AND portfolio_id = :portfolioId`,
    { portfolioId, nodeId }
  ) !== undefined;

type NodeFacts = { id: number; name: string; size: number; content: number; modified_at: string };

/** A file that the portfolio sees for the first time, or that has changed, waits to be read. */
function note(db: Database, portfolio: PortfolioRow, node: NodeFacts) {
  const known = db.one<{ content: number; reading: string; health_error: string }>(
    'SELECT content, reading, health_error FROM portfolio_documents WHERE portfolio_id = :id AND node_id = :nodeId',
    { id: portfolio.id, nodeId: node.id }
  );
  if (known?.content === node.content && known.reading !== 'gone') return;
  const isWanted = policyOf(portfolio).is_automatic || isProof(db, portfolio.id, node.id);
  const isBack = known?.reading === 'gone' && known.content === node.content && !known.health_error;
  db.run(
    `INSERT INTO portfolio_documents (portfolio_id, node_id, company_id, title, size, updated_at, reading, search_text,
       found_in)
     VALUES (:portfolioId, :nodeId, :companyId, :title, :size, :at, :reading, :searchText, :folderId)
     ON CONFLICT DO UPDATE SET title = :title, size = :size, updated_at = :at, reading = :reading,
       search_text = :searchText, found_in = :folderId, version = version + 1`,
    {
      portfolioId: portfolio.id,
      nodeId: node.id,
      companyId: portfolio.company_id,
      title: node.name,
      size: node.size,
      at: node.modified_at,
      searchText: foldText(node.name),
      folderId: portfolio.folder_id,
      // What came out of the trash as it was needn't be read anew.
      reading: isBack ? 'read' : isWanted ? 'waiting' : 'untracked'
    }
  );
  if (isBack) refreshPlacesOf(db, [node.id]);
}

/** In the trash, deleted, or no longer in the watched folder: it proves nothing there. */
function forget(db: Database, portfolioId: string, nodeId: number) {
  const isNews = db.run(
    `UPDATE portfolio_documents SET reading = 'gone', version = version + 1
     WHERE portfolio_id = :portfolioId AND node_id = :nodeId AND reading <> 'gone'`,
    { portfolioId, nodeId }
  );
  if (isNews) refreshPlacesOf(db, [nodeId]);
}

/** Whatever becomes of a file changes the places that it speaks of. */
export function refreshPlacesOf(db: Database, nodeIds: number[]) {
  const places = db.all<{ entity_id: string }>(
    'SELECT DISTINCT entity_id FROM portfolio_links WHERE node_id IN (SELECT value FROM json_each(:ids))',
    { ids: JSON.stringify(nodeIds) }
  );
  const now = new Date().toISOString();
  for (const { entity_id: id } of places) refreshPlace(db, id, now);
}

const nodeSql = 'SELECT id, name, size, content, modified_at FROM drive_nodes';

type Looking = { portfolio: PortfolioRow; isPaused: boolean };

/** Looks at one file with the eyes of each portfolio. One that is paused only hears what is gone. */
function lookAt(db: Database, portfolios: Looking[], nodeId: number) {
  const node = db.one<NodeFacts>(`${nodeSql} WHERE id = :nodeId AND is_file = 1`, { nodeId });
  for (const { portfolio, isPaused } of portfolios) {
    if (!node || !watches(db, portfolio, nodeId)) forget(db, portfolio.id, nodeId);
    else if (!isPaused || isProof(db, portfolio.id, nodeId)) note(db, portfolio, node);
  }
}

const lookingIn = (db: Database, companyId: string) =>
  db
    .all<PortfolioRow>('SELECT * FROM portfolios WHERE company_id = :companyId', { companyId })
    .map((portfolio): Looking => ({ portfolio, isPaused: !goesOn(db, portfolio) }));

export const readLater = (db: Database, companyId: string) =>
  startJob(db, readingJob, { companyId }, null, { unlessWaiting: true });

type Telling = Pick<EntityFacts, 'display_name' | 'reference' | 'registry_reference' | 'address_line'>;

/** What a file must hold to speak of a place, in the form of the drive's index. */
function wordsTelling(workspaceId: number, place: Telling) {
  // Of a street and a name the last word tells most: those before it are shortened, or only say what it is.
  const lastOf = (text: string) => {
    const words = wordsOf(text);
    const last = words.findLast((word) => /^\p{L}{4,}$/u.test(word));
    return last ? [last] : words;
  };
  const signs = [
    lastOf(place.address_line),
    lastOf(place.display_name),
    wordsOf(place.reference),
    wordsOf(plotOf(place.registry_reference) ?? '')
  ];
  return signs
    .filter((words) => words.length > 0)
    .map((words) => `(${matchOf(workspaceId, words)})`)
    .join(' OR ');
}

/**
 * Papers that belong nowhere yet may speak of a place that is new, or has another address now; so may files that were none
 * of the portfolio's until now. Those whose proposals were `decided` may tell what they name inside of it.
 */
export function matchAgain(db: Database, portfolio: PortfolioRow, place?: Telling, decided: string[] = []) {
  const { id, company_id: companyId } = portfolio;
  if (!goesOn(db, portfolio)) return;
  db.run(
    `UPDATE portfolio_documents SET reading = 'waiting'
     WHERE portfolio_id = :id AND reading = 'read' AND (state = 'needs_review' OR node_id IN (
       SELECT node_id FROM portfolio_proposals p WHERE p.portfolio_id = :id AND (state = 'proposed' OR p.id IN (
         SELECT value FROM json_each(:decided)))))`,
    { id, decided: JSON.stringify(decided) }
  );
  const [workspace] = listWorkspaces(db, companyId);
  const words = workspace && place ? wordsTelling(workspace.id, place) : '';
  if (words)
    db.run(
      `UPDATE portfolio_documents SET reading = 'waiting' WHERE portfolio_id = :id AND reading = 'read' AND state = ''
         AND node_id IN (SELECT rowid FROM drive_index WHERE drive_index MATCH :words)`,
      { id, words }
    );
  if (startRun(db, portfolio, 'check')) readLater(db, companyId);
}

/** After an import: any file may speak of one of thousands of places. */
export async function readOthersAgain(db: Database, portfolio: PortfolioRow) {
  const { id } = portfolio;
  if (!goesOn(db, portfolio)) return;
  const others = db.all<{ node_id: number }>(
    "SELECT node_id FROM portfolio_documents WHERE portfolio_id = :id AND reading = 'read' AND state = ''",
    { id }
  );
  await inSlices(db, others, ({ node_id: nodeId }) =>
    db.run(
      "UPDATE portfolio_documents SET reading = 'waiting' WHERE portfolio_id = :id AND node_id = :nodeId AND reading = 'read'",
      { id, nodeId }
    )
  );
}

// ---- What the drive tells

during('file.read', (db, { nodeId }) => {
  const companyId = companyOfId(db, nodeId);
  const portfolios = companyId ? lookingIn(db, companyId) : [];
  if (portfolios.length === 0) return;
  lookAt(db, portfolios, nodeId);
  readLater(db, companyId!);
});

during('drive.renamed', (db, { nodeId, name }) => {
  db.run('UPDATE portfolio_documents SET title = :name, search_text = :text WHERE node_id = :nodeId', {
    nodeId,
    name,
    text: foldText(name)
  });
});

/** A whole folder can hold thousands of files, so a job looks at them. */
const lookingJob = 'PORTFOLIO_FILES';

for (const event of ['drive.moved', 'drive.trashed', 'drive.restored', 'drive.deleted'] as const) {
  during(event, (db, { companyId, nodeId }) => {
    if (!db.one('SELECT 1 FROM portfolios WHERE company_id = :companyId', { companyId })) return;
    const files = filesAt(db, nodeId);
    const isGone = event === 'drive.deleted' || event === 'drive.trashed';
    const ids = isGone
      ? db
          .all<{ node_id: number }>(
            'SELECT DISTINCT node_id FROM portfolio_documents WHERE node_id IN (SELECT value FROM json_each(:files))',
            { files: JSON.stringify(files) }
          )
          .map(({ node_id: id }) => id)
      : files;
    if (ids.length > 0) startJob(db, lookingJob, { companyId }, { ids });
  });
}

defineJob<{ ids: number[] }>(
  lookingJob,
  async ({ service, companyId }, { ids }) => {
    const { db } = service;
    const portfolios = lookingIn(db, companyId!);
    await inSlices(db, ids, (id) => lookAt(db, portfolios, id));
    readLater(db, companyId!);
  },
  { atOnce: 2, canStop: false, retryAfter: growingPauses, title: 'notifications.jobs.portfolios' }
);

// ---- The whole folder

export const discoveryJob = 'PORTFOLIO_DISCOVERY';

/** Looks through all that the portfolio watches. With other kinds of documents everything is read again. */
export function watchAgain(db: Database, portfolio: Watched, reason: ProcessingRun['reason']) {
  startJob(
    db,
    discoveryJob,
    { companyId: portfolio.company_id },
    { portfolioId: portfolio.id, reason },
    { line: portfolio.id }
  );
}

/** The folders in which a portfolio looks: the watched one, or all drives. */
const startsOf = (db: Database, { company_id: companyId, folder_id: folderId }: Watched) =>
  folderId === null ? listWorkspaces(db, companyId).map((workspace) => workspace.root_id) : [folderId];

defineJob<{ portfolioId: string; reason: ProcessingRun['reason'] }>(
  discoveryJob,
  ({ service }, { portfolioId, reason }) => lookThrough(service, portfolioId, reason),
  { atOnce: 2, canStop: false, retryAfter: growingPauses, title: 'notifications.jobs.portfolios' }
);

/** Finds what is new in the watched folder, and what is no longer there. */
export async function lookThrough(service: Service, portfolioId: string, reason: ProcessingRun['reason']) {
  const { db } = service;
  const portfolio = db.one<PortfolioRow>('SELECT * FROM portfolios WHERE id = :portfolioId', {
    portfolioId
  });
  const state = portfolio && goesOn(db, portfolio);
  if (state === 'rests') return afterRest();
  if (!state) return;
  const seen = new Set<number>();
  const folders = startsOf(db, portfolio).filter((id) => whereIs(db, id)?.isTrashed === false);
  for (let folder; !service.closed && (folder = folders.pop());) {
    const nodes = db.all<NodeFacts & { is_file: number }>(
      `${nodeSql.replace('SELECT', 'SELECT is_file,')} WHERE parent_id = :folder AND is_file IN (0, 1)`,
      { folder }
    );
    folders.push(...nodes.filter((node) => !node.is_file).map(({ id }) => id));
    const files = nodes.filter((node) => node.is_file);
    for (const { id } of files) seen.add(id);
    if (files.length > 0) await inSlices(db, files, (file) => note(db, portfolio, file));
    else await nextTurn();
  }
  if (service.closed) return;
  const known = db.all<{ node_id: number }>(
    "SELECT node_id FROM portfolio_documents WHERE portfolio_id = :portfolioId AND reading <> 'gone'",
    { portfolioId }
  );
  await inSlices(
    db,
    known.filter(({ node_id: id }) => !seen.has(id)),
    ({ node_id: id }) => lookAt(db, [{ portfolio, isPaused: false }], id)
  );
  // What was read by other words, what nobody has told to read, and what could not be read before.
  const again = reason === 'configuration' ? "('read', 'failed')" : "('untracked', 'failed')";
  db.run(
    `UPDATE portfolio_documents SET reading = 'waiting' WHERE portfolio_id = :portfolioId AND reading IN ${again}`,
    { portfolioId }
  );
  startRun(db, portfolio, reason);
  readLater(db, portfolio.company_id);
}

/** Files are read in runs, so that people see what became of each. Those that wait belong to the one that is open. */
export function startRun(
  db: Database,
  { id, company_id: companyId }: Watched,
  reason: ProcessingRun['reason']
) {
  const open = db.one<{ id: string }>(
    "SELECT id FROM portfolio_runs WHERE portfolio_id = :id AND status = 'running'",
    { id }
  );
  if (open) return open.id;
  // Files that are dropped together arrive one by one. Whatever else begins a run reads all of them anew.
  const last =
    reason === 'new_files' &&
    db.one<{ id: string }>(
      `SELECT id FROM portfolio_runs WHERE portfolio_id = :id AND reason = 'new_files' AND status = 'completed'
         AND finished_at > :recently ORDER BY started_at DESC LIMIT 1`,
      { id, recently: new Date(Date.now() - 60_000).toISOString() }
    );
  const waits = db.one("SELECT 1 FROM portfolio_documents WHERE portfolio_id = :id AND reading = 'waiting'", {
    id
  });
  if (!waits) return;
  if (last) {
    db.update('portfolio_runs', last.id, { status: 'running', finished_at: null });
    return last.id;
  }
  const runId = newId();
  db.insert('portfolio_runs', {
    id: runId,
    company_id: companyId,
    portfolio_id: id,
    reason,
    status: 'running',
    started_at: new Date().toISOString()
  });
  return runId;
}
