import { setTimeout as pause } from 'node:timers/promises';
import type { ImportRun } from '#contract/assurance-imports.ts';
import type { PortfolioRequirement } from '#contract/assurance-rulebooks.ts';
import { refreshPlace } from '#service/asset-assurance/checking.ts';
import type { Database } from '#service/core/database.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { signIn } from '../sign-in.ts';
import { longestDuring, middleTime, type Figure } from './figure.ts';

const buildings = 2000;
const units = 10_000;
const documents = 50_000;
const requirements = 20;
const imported = 10_000;
/** So many of the 5,000 that an import has read again show how long others wait. */
const readAgain = 400;

/** A landlord with many buildings sees them as one with few does, also while a new checklist is compared with all. */
export async function measure(): Promise<Figure[]> {
  const { address, service, stop } = await startTemporaryService();
  try {
    const { db } = service;
    const portfolio = db.one<Portfolio>('SELECT id, company_id FROM portfolios')!;
    const headers = { ...(await signIn(address, 'zoran.stojic')), company_id: portfolio.company_id };
    const ask = async <Answer>(path: string, body?: object) => {
      const isForm = body instanceof FormData;
      const response = await fetch(`${address}/v1/company/${portfolio.company_id}/asset-assurance${path}`, {
        headers: { ...headers, ...(body && !isForm && { 'Content-Type': 'application/json' }) },
        ...(body && { method: 'POST', body: isForm ? body : JSON.stringify(body) })
      });
      const answer = await response.text();
      if (!response.ok) throw new Error(`${path} answered ${answer}`);
      return JSON.parse(answer) as Answer;
    };
    db.transaction(() => fillUp(db, portfolio));
    db.run('PRAGMA wal_checkpoint(TRUNCATE)');

    const figures: Figure[] = [];
    const add = (name: string, taken: number, limit: number) =>
      figures.push({
        name,
        value: `${taken.toFixed(1)} ms`,
        limit: `at most ${limit} ms`,
        ok: taken <= limit
      });

    const draft = await ask<{ id: string; revision: number }>('/rulebooks', {
      ...{ name: 'Sve', country_code: 'RS', expected_revision: 0 },
      requirements: Array.from({ length: requirements }, (_, number) => requirement(number))
    });
    await ask(`/rulebooks/${draft.id}/application`, { expected_revision: draft.revision });
    const addLongest = async (what: string, limit: number, work: Promise<unknown>) => {
      const longest = await longestDuring(work, () => ask('/portfolios'));
      figures.push({
        name: `read while ${what}`,
        value: `${longest.toFixed(0)} ms`,
        limit: `at most ${limit} ms for 99 of 100 reads`,
        ok: longest <= limit
      });
    };
    const until = async (isDone: () => unknown) => {
      while (!isDone()) await pause(20);
    };
    const isRunning = () =>
      db.one("SELECT 1 FROM jobs WHERE type = 'PORTFOLIO_CHECK' AND status IN ('queued', 'running')");
    await addLongest(
      'a checklist is compared with 12,000 places',
      50,
      until(() => !isRunning())
    );

    const { id } = db.one<{ id: string }>(
      `SELECT id FROM portfolio_entities WHERE display_name = 'Zgrada 1500'`
    )!;
    const now = new Date().toISOString();
    add('a new file rechecks its place', await middleTime(() => refreshPlace(db, id, now), 9), 20);

    const base = `/portfolios/${portfolio.id}`;
    const lists = {
      'its buildings': `${base}/entities?entity_type=building&limit=100`,
      'what lies in a building': `${base}/entity-tree?parent_id=${id}&limit=100`,
      documents: `${base}/documents?per_page=100`,
      'documents by name': `${base}/documents?per_page=100&search=polisa`,
      'open tasks': `${base}/issues?view=open&limit=100`,
      'values to review': `${base}/review-values?limit=100`,
      'source files': `${base}/sources?limit=200`,
      'dossier of a building': `${base}/entities/${id}/dossier?limit=100`
    };
    for (const [name, path] of Object.entries(lists))
      add(`portfolio with 50,000 documents: ${name}`, await middleTime(() => ask(path), 9), 15);
    // It brings every building, for the map.
    add('overview of 2,000 buildings', await middleTime(() => ask(`${base}/overview`), 9), 30);

    const takeIn = async () => {
      const { run } = await ask<{ run: ImportRun }>(`${base}/imports`, importForm());
      await ask(`${base}/imports/${run.id}/commit`, {
        preview_fingerprint: run.preview_fingerprint,
        expected_version: run.version
      });
    };
    await addLongest(`${imported.toLocaleString('en')} places are imported`, 100, takeIn());
    const waiting = () =>
      db.one<{ count: number }>(
        "SELECT count(*) AS count FROM portfolio_documents WHERE reading = 'waiting'"
      )!.count;
    const rest = waiting() - readAgain;
    await addLongest(
      'its documents are read again',
      100,
      until(() => waiting() <= rest)
    );
    return figures;
  } finally {
    await stop();
  }
}

type Portfolio = { id: string; company_id: string };

const requirement = (number: number): PortfolioRequirement => ({
  requirement_type: 'document',
  document_category: `papir-${number}`,
  document_link_role: '',
  field_key: '',
  data_type: 'text',
  label: `Papir ${number}`,
  entity_types: ['building'],
  deadline_obligation_type: '',
  expiry_warning_days: null
});

/** Nine of ten lie in the others. */
function importForm() {
  const lines = Array.from({ length: imported }, (_, number) =>
    number < imported / 10
      ? `Z-${number};Objekat ${number};`
      : `L-${number};Prostor ${number};Z-${number % (imported / 10)}`
  );
  const form = new FormData();
  form.set('source_system', 'Evidencija');
  form.set('mapping', JSON.stringify({ canonical_key: 'Broj', display_name: 'Naziv', parent_key: 'Zgrada' }));
  form.set('file', new Blob([['Broj;Naziv;Zgrada', ...lines].join('\n')]), 'objekti.csv');
  return form;
}

function fillUp(db: Database, { id, company_id: companyId }: Portfolio) {
  const now = new Date().toISOString();
  const numbers = 'WITH RECURSIVE numbers (n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM numbers LIMIT :count)';
  const values = { id, companyId };
  const columns =
    'id, company_id, portfolio_id, parent_id, building_id, entity_type, display_name, sort_name, search_text';
  db.run(
    `${numbers} INSERT INTO portfolio_entities (${columns})
     SELECT 'b' || n, :companyId, :id, NULL, 'b' || n, 'building', 'Zgrada ' || n, 'zgrada ' || n, 'zgrada ' || n
     FROM numbers`,
    { ...values, count: buildings }
  );
  db.run(
    `${numbers} INSERT INTO portfolio_entities (${columns})
     SELECT 'u' || n, :companyId, :id, 'b' || (n % ${buildings}), 'b' || (n % ${buildings}), 'unit', 'Lokal ' || n,
       'lokal ' || n, 'lokal ' || n FROM numbers`,
    { ...values, count: units }
  );
  const { parent, workspace, last } = db.one<{ parent: number; workspace: number; last: number }>(
    `SELECT folder_id AS parent, workspace_id AS workspace,
       (SELECT max(id) FROM drive_nodes WHERE workspace_id = n.workspace_id) AS last
     FROM portfolios JOIN drive_nodes n ON n.id = folder_id WHERE portfolios.id = :id`,
    { id }
  )!;
  const file = { count: documents, last, now };
  db.run(
    `${numbers} INSERT INTO drive_nodes
       (id, parent_id, workspace_id, is_file, name, sort_name, mime_type, size, content, created_at, modified_at, updated_at)
     SELECT :last + 1 + n, :parent, :workspace, 1, 'Polisa ' || n || '.pdf', 'polisa ' || n, 'application/pdf', 1000, 1,
       :now, :now, :now FROM numbers`,
    { ...file, parent, workspace }
  );
  db.run(
    `${numbers} INSERT INTO portfolio_documents
       (portfolio_id, node_id, company_id, title, size, updated_at, reading, content, category, state, search_text)
     SELECT :id, :last + 1 + n, :companyId, 'Polisa ' || n || '.pdf', 1000, :now, 'read', 1, 'insurance',
       iif(n % 10, 'linked', 'needs_review'), 'polisa ' || n FROM numbers`,
    { ...file, ...values }
  );
  // Those that belong nowhere yet are read again when places are new: each is a copy of one of the samples.
  db.run(
    `INSERT INTO drive_versions (node_id, number, workspace_id, size, hash, created_at)
     SELECT d.node_id, 1, :workspace, paper.size, paper.hash, :now FROM portfolio_documents d, (
       SELECT size, hash FROM drive_versions
       WHERE node_id IN (SELECT node_id FROM portfolio_documents WHERE category = 'insurance') LIMIT 1
     ) paper WHERE d.node_id > :last AND state = 'needs_review'`,
    { last, workspace, now }
  );
  db.run(
    `${numbers} INSERT INTO portfolio_links (id, company_id, portfolio_id, node_id, entity_id, state)
     SELECT 'l' || n, :companyId, :id, :last + 1 + n, 'b' || (n % ${buildings}), iif(n % 10, 'confirmed', 'proposed')
     FROM numbers`,
    { count: documents, last, ...values }
  );
}
