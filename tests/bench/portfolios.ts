import { setTimeout as pause } from 'node:timers/promises';
import type { PortfolioRequirement } from '#contract/assurance-rulebooks.ts';
import { refreshPlace } from '#service/asset-assurance/checking.ts';
import type { Database } from '#service/core/database.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { signIn } from '../sign-in.ts';
import { middleTime, type Figure } from './figure.ts';

const buildings = 2000;
const units = 10_000;
const documents = 50_000;
const requirements = 20;

/** A landlord with many buildings sees them as one with few does, also while a new checklist is compared with all. */
export async function measure(): Promise<Figure[]> {
  const { address, service, stop } = await startTemporaryService();
  try {
    const { db } = service;
    const portfolio = db.one<Portfolio>('SELECT id, company_id FROM portfolios')!;
    const headers = { ...(await signIn(address, 'zoran.stojic')), company_id: portfolio.company_id };
    const ask = async <Answer>(path: string, body?: object) => {
      const response = await fetch(`${address}/v1/company/${portfolio.company_id}/asset-assurance${path}`, {
        headers: { ...headers, ...(body && { 'Content-Type': 'application/json' }) },
        ...(body && { method: 'POST', body: JSON.stringify(body) })
      });
      const answer = await response.text();
      if (!response.ok) throw new Error(`${path} answered ${answer}`);
      return JSON.parse(answer) as Answer;
    };
    db.transaction(() => fillUp(db, portfolio));
    db.run('ANALYZE');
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
    const reads: number[] = [];
    const isRunning = () =>
      db.one("SELECT 1 FROM jobs WHERE type = 'PORTFOLIO_CHECK' AND status IN ('queued', 'running')");
    while (isRunning()) {
      const start = performance.now();
      await ask('/portfolios');
      reads.push(performance.now() - start);
      await pause(5);
    }
    const slowest = reads.toSorted((one, other) => one - other)[Math.floor(reads.length * 0.99)] ?? Infinity;
    figures.push({
      name: 'read while a checklist is compared with 12,000 places',
      value: `${slowest.toFixed(0)} ms`,
      limit: 'at most 50 ms for 99 of 100 reads',
      ok: slowest <= 50
    });
    db.run('ANALYZE');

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
      overview: `${base}/overview`,
      'source files': `${base}/sources?limit=200`,
      'dossier of a building': `${base}/entities/${id}/dossier?limit=100`
    };
    for (const [name, path] of Object.entries(lists))
      add(`portfolio with 50,000 documents: ${name}`, await middleTime(() => ask(path), 9), 15);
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
  db.run(
    `${numbers} INSERT INTO portfolio_links (id, company_id, portfolio_id, node_id, entity_id, state)
     SELECT 'l' || n, :companyId, :id, :last + 1 + n, 'b' || (n % ${buildings}), iif(n % 10, 'confirmed', 'proposed')
     FROM numbers`,
    { count: documents, last, ...values }
  );
}
