import {
  checkPortfolio,
  getDiscovery,
  listProcessingPages,
  listProcessingRuns,
  listSourceFiles,
  setDiscoveryFolder,
  type DiscoveryStatus,
  type ProcessingPageOutcome,
  type ProcessingRun,
  type SourceFile,
  type SourceSummary
} from '#contract/assurance-documents.ts';
import type { Caller } from '../core/access.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { checkLater } from './checking.ts';
import { chooseFolder } from './scope.ts';
import { addNames, seenIn, visitIn } from './sight.ts';
import { findPortfolio, type PortfolioRow } from './store.ts';
import { wordsFor } from './types.ts';
import { discoveryJob, readingJob, watchAgain } from './watching.ts';

type Call = { db: Database; caller: Caller; now: string };

// ---- Where it looks

type JobRow = {
  id: string;
  status: string;
  created_at: string;
  finished_at: string | null;
  result: string | null;
};
const jobStates: Record<string, NonNullable<DiscoveryStatus['last_job']>['status']> = {
  queued: 'pending',
  running: 'running',
  cancelling: 'running',
  completed: 'completed'
};

function showDiscovery(call: Call, portfolio: PortfolioRow): DiscoveryStatus {
  const { db } = call;
  const { id, company_id: companyId, folder_id: folderId } = portfolio;
  const counts = countSources(db, id);
  const last = db.one<JobRow>(
    `SELECT id, status, created_at, finished_at, result FROM jobs
     WHERE company_id = :companyId AND (type = '${discoveryJob}' AND line = :id OR type = '${readingJob}')
     ORDER BY status IN ('running', 'queued') DESC, created_at DESC LIMIT 1`,
    { companyId, id }
  );
  const { viewer } = visitIn(call, portfolio);
  const rights = folderId === null ? undefined : viewer.rightsOn(folderId);
  const isSeen = rights !== undefined && rights.mask > 0;
  return {
    document_scope: folderId === null ? 'company' : 'folder',
    folder:
      folderId === null
        ? null
        : {
            id: String(folderId),
            workspace_id: isSeen ? String(rights.path[0]!.workspace_id) : '',
            name: isSeen ? rights.path[0]!.name : '',
            path: isSeen
              ? rights.path
                  .toReversed()
                  .map(({ name }) => name)
                  .join(' / ')
              : '',
            is_gone: !rights || rights.isTrashed
          },
    is_paused: portfolio.is_paused === 1,
    counts: {
      files_total: counts.total_files,
      files_processing: counts.processing_files,
      files_pending_recognition: countUnread(db, portfolio),
      files_failed: counts.error_files
    },
    last_job: last
      ? {
          id: last.id,
          status: jobStates[last.status] ?? 'failed',
          created_at: last.created_at,
          completed_at: last.finished_at,
          result: last.result === null ? null : (JSON.parse(last.result) as unknown)
        }
      : null
  };
}

/** Those whose text the drive itself is still reading. */
const countUnread = (db: Database, { id }: PortfolioRow) =>
  db.one<{ count: number }>(
    `SELECT count(*) AS count FROM portfolio_documents d JOIN drive_texts t ON t.node_id = d.node_id
     WHERE d.portfolio_id = :id AND d.reading = 'waiting' AND t.status = 'processing'`,
    { id }
  )!.count;

handle(getDiscovery, (call) => showDiscovery(call, findPortfolio(call)));

handle(setDiscoveryFolder, (call) => {
  const { db, body } = call;
  const portfolio = findPortfolio(call);
  const chosen = chooseFolder(call, body.folder_id, portfolio);
  db.update('portfolios', portfolio.id, { ...chosen, version: portfolio.version + 1 });
  const changed = { ...portfolio, ...chosen };
  // What it has missed while it was paused was perhaps read by other words, too.
  watchAgain(db, changed, portfolio.is_paused ? 'configuration' : 'new_files');
  return showDiscovery(call, changed);
});

handle(checkPortfolio, (call) => {
  const portfolio = findPortfolio(call);
  watchAgain(call.db, portfolio, 'check');
  checkLater(call.db, portfolio);
  return showDiscovery(call, portfolio);
});

// ---- Its files

type Count = { reading: string; state: string; count: number };

export function countSources(db: Database, portfolioId: string): SourceSummary {
  const rows = db.all<Count>(
    `SELECT reading, state, count(*) AS count FROM portfolio_documents
     WHERE portfolio_id = :portfolioId AND reading <> 'gone' GROUP BY reading, state`,
    { portfolioId }
  );
  const sum = (is: (row: Count) => boolean) => rows.filter(is).reduce((all, { count }) => all + count, 0);
  return {
    total_files: sum(() => true),
    terminal_files: sum(({ reading }) => reading === 'read' || reading === 'unsupported'),
    mapped_files: sum(({ state }) => state === 'linked'),
    unmapped_files: sum(({ reading, state }) => reading === 'read' && state !== 'linked'),
    processing_files: sum(({ reading }) => reading === 'waiting'),
    error_files: sum(({ reading }) => reading === 'failed'),
    needs_review_files: sum(({ state }) => state === 'needs_review'),
    untracked_files: sum(({ reading }) => reading === 'untracked')
  };
}

type FileRow = {
  node_id: number;
  title: string;
  reading: string;
  state: string;
  category: string;
  updated_at: string;
  size: number;
  page_count: number;
  health_error: string;
  folder: string | null;
};

const stateOf = ({ reading, state }: FileRow): SourceFile['status'] => {
  if (reading === 'waiting') return 'processing';
  if (reading === 'failed') return 'failed';
  if (state === 'needs_review') return 'needs_review';
  return state === 'linked' ? 'processed' : 'unmapped';
};

/** The number of rows before; a list that others add to at its top shows some twice, and none too few. */
export function readOffset(cursor: string | undefined) {
  if (cursor && !/^\d{1,9}$/.test(cursor))
    throw new Refusal(400, 'INVALID_CURSOR', 'This list has no such place');
  return Number(cursor ?? 0);
}

handle(listSourceFiles, (call) => {
  const { db, caller, query } = call;
  const portfolio = findPortfolio(call);
  const { limit = 100 } = query;
  const offset = readOffset(query.cursor);
  const wanted = new Conditions().add('d.portfolio_id = ?', portfolio.id).add("reading <> 'gone'");
  addNames(call, portfolio, wanted, query.search);
  const rows = db.all<FileRow>(
    `SELECT d.node_id, title, reading, state, category, d.updated_at, d.size, page_count, health_error, parent.name AS folder
     FROM portfolio_documents d LEFT JOIN drive_nodes n ON n.id = d.node_id
     LEFT JOIN drive_nodes parent ON parent.id = n.parent_id
     WHERE ${wanted.sql} ORDER BY d.updated_at DESC, d.node_id DESC LIMIT :most OFFSET :offset`,
    { ...wanted.values, most: limit + 1, offset }
  );
  const shown = rows.slice(0, limit);
  const seen = seenIn(
    call,
    portfolio,
    shown.map((row) => row.node_id)
  );
  const words = wordsFor(db, caller, portfolio);
  return {
    items: shown.map((row) => ({
      document_record_id: String(row.node_id),
      name: seen.has(row.node_id) ? row.title : '',
      folder: seen.has(row.node_id) ? (row.folder ?? '') : '',
      status: stateOf(row),
      type_name: words.typeName(row.category),
      updated_at: row.updated_at,
      size_bytes: row.size,
      page_count: row.page_count,
      health_error: row.health_error
    })),
    next_cursor: rows.length > limit ? String(offset + limit) : '',
    summary: countSources(db, portfolio.id)
  };
});

// ---- How they were read

handle(listProcessingRuns, (call) => {
  const { db, query } = call;
  const { id } = findPortfolio(call);
  const { limit = 50 } = query;
  const offset = readOffset(query.cursor);
  const rows = db.all<ProcessingRun>(
    `SELECT id, started_at, finished_at, status, reason, file_count, failed_count FROM portfolio_runs
     WHERE portfolio_id = :id ORDER BY started_at DESC, id DESC LIMIT :most OFFSET :offset`,
    { id, most: limit + 1, offset }
  );
  return { items: rows.slice(0, limit), next_cursor: rows.length > limit ? String(offset + limit) : '' };
});

type PageRow = {
  id: number;
  node_id: number;
  number: number;
  method: ProcessingPageOutcome['method'];
  failure: string;
  name: string | null;
};

handle(listProcessingPages, (call) => {
  const { db, params, query } = call;
  const portfolio = findPortfolio(call);
  const run = db.one('SELECT 1 FROM portfolio_runs WHERE id = :runId AND portfolio_id = :id', {
    runId: params.runId,
    id: portfolio.id
  });
  if (!run) throw notFound('This run');
  const { after_page: after = 0, limit = 100 } = query;
  const rows = db.all<PageRow>(
    `SELECT p.id, p.node_id, p.number, method, failure, n.name FROM portfolio_pages p
     LEFT JOIN drive_nodes n ON n.id = p.node_id
     WHERE run_id = :runId ORDER BY failure = '', p.id LIMIT :most OFFSET :after`,
    { runId: params.runId, after, most: limit + 1 }
  );
  const shown = rows.slice(0, limit);
  const seen = seenIn(
    call,
    portfolio,
    shown.map((row) => row.node_id)
  );
  return {
    items: shown.map((row) => ({
      id: String(row.id),
      document_record_id: String(row.node_id),
      document_name: seen.has(row.node_id) ? (row.name ?? '') : '',
      page_number: row.number,
      method: row.method,
      processing_failure_code: row.failure
    })),
    next_page_after: rows.length > limit ? after + limit : 0
  };
});
