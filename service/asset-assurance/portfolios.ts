import { v7 as newId } from 'uuid';
import {
  createPortfolio,
  getPortfolio,
  getPortfolioOverview,
  getPortfolioSnapshot,
  listPortfolios,
  type BuildingReadiness,
  type Portfolio,
  type PortfolioSnapshot
} from '#contract/asset-assurance.ts';
import { holdsAny, type Caller, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { addressSql } from './entities.ts';
import { firstConfiguration, usualPolicy } from './first-types.ts';
import { chooseFolder, mayAnswerFor } from './scope.ts';
import { mayOpen, supportOf } from './sight.ts';
import { findPortfolio, listPortfolioRows, type PortfolioRow } from './store.ts';
import { watchAgain } from './watching.ts';

type Asking = { db: Database; caller: Caller; now: string; company: CompanyAccess };

const show = (call: Asking, row: PortfolioRow): Portfolio => ({
  id: row.id,
  name: row.name,
  country_code: row.country_code,
  base_currency: row.base_currency,
  is_published: row.published_at !== null && row.draft === null,
  building_count: countPlaces(call.db, row.id).buildings,
  can_export:
    holdsAny(call.company.permissions, ['asset-assurance-manage']) ||
    Boolean(supportOf(call, row.company_id)?.some((one) => one.portfolio_id === row.id && one.export_access)),
  has_drive: supportOf(call, row.company_id) === undefined,
  can_set_reading: mayAnswerFor(call, row.folder_id),
  created_at: row.created_at,
  version: row.version
});

handle(listPortfolios, (call) => ({
  items: listPortfolioRows(call.db, call.company.id)
    .filter((row) => mayOpen(call, row.id))
    .map((row) => show(call, row))
}));

handle(getPortfolio, (call) => show(call, findPortfolio(call)));

handle(createPortfolio, (call) => {
  const { db, company, body, now } = call;
  const name = body.name.trim();
  if (!name) throw new Refusal(400, 'NAME_REQUIRED', 'A portfolio needs a name');
  const isTaken = listPortfolioRows(db, company.id).some(
    (known) => known.name.toLowerCase() === name.toLowerCase()
  );
  if (isTaken) throw new Refusal(409, 'NAME_TAKEN', `There is a portfolio "${name}" already`);
  const { folder_id: folderId, created_by: userId } = chooseFolder(call, body.folder_id);
  const { country } = db.one<{ country: string }>('SELECT country FROM companies WHERE id = :id', {
    id: company.id
  })!;
  const id = addPortfolio(
    db,
    { companyId: company.id, name, country, currency: body.base_currency, folderId, userId },
    now
  );
  return show(call, findPortfolio({ ...call, params: { portfolioId: id } }));
});

type NewPortfolio = {
  companyId: string;
  name: string;
  country: string;
  currency: string;
  folderId: number | null;
  /** Who answers for what it looks through. */
  userId: string | null;
};

/** It looks through its folder at once. */
export function addPortfolio(
  db: Database,
  { companyId, name, country, currency, folderId, userId }: NewPortfolio,
  now: string
) {
  const id = newId();
  db.insert('portfolios', {
    id,
    company_id: companyId,
    name,
    country_code: country,
    base_currency: currency,
    folder_id: folderId,
    created_by: userId,
    configuration: JSON.stringify(firstConfiguration(db, companyId)),
    published_at: now,
    policy: JSON.stringify(usualPolicy),
    created_at: now
  });
  watchAgain(db, { id, company_id: companyId, folder_id: folderId }, 'new_files');
  return id;
}

// ---- Overview

function countPlaces(db: Database, portfolioId: string) {
  const counts = db.all<{ entity_type: string; count: number }>(
    `SELECT entity_type, count(*) AS count FROM portfolio_entities
     WHERE portfolio_id = :portfolioId AND status = 'active' GROUP BY entity_type`,
    { portfolioId }
  );
  const of = (type: string) => counts.find((row) => row.entity_type === type)?.count ?? 0;
  return { buildings: of('building'), units: of('unit'), leases: of('lease') };
}

const count = (db: Database, sql: string, portfolioId: string) =>
  db.one<{ count: number }>(`SELECT count(*) AS count FROM ${sql}`, { portfolioId })!.count;

/** Of papers that lie in the trash nothing waits. */
const proposedSql = (table: 'portfolio_links' | 'portfolio_proposals') =>
  `${table} p JOIN portfolio_documents d ON d.portfolio_id = p.portfolio_id AND d.node_id = p.node_id
     AND d.reading <> 'gone' WHERE p.portfolio_id = :portfolioId AND p.state = 'proposed'`;

/** What waits for a person: links, places and values. */
export const countReviews = (db: Database, portfolioId: string) => ({
  document_links: count(db, proposedSql('portfolio_links'), portfolioId),
  entity_proposals: count(
    db,
    `(SELECT DISTINCT named FROM ${proposedSql('portfolio_proposals')})`,
    portfolioId
  ),
  field_claims: count(
    db,
    `portfolio_fields f JOIN portfolio_entities e ON e.id = f.entity_id AND e.status = 'active'
     WHERE f.portfolio_id = :portfolioId AND f.state IN ('conflict', 'needs_review', 'provisional')`,
    portfolioId
  )
});

export function countIssues(db: Database, portfolioId: string) {
  const open = db.one<{ open: number; deadlines: number }>(
    `SELECT count(*) AS open, coalesce(sum(issue_type IN ('expired', 'expiring')), 0) AS deadlines
     FROM portfolio_issues WHERE portfolio_id = :portfolioId AND closed_at IS NULL`,
    { portfolioId }
  )!;
  const completed = count(
    db,
    'portfolio_issues WHERE portfolio_id = :portfolioId AND closed_at IS NOT NULL',
    portfolioId
  );
  return { ...open, completed };
}

function snapshotOf(db: Database, row: PortfolioRow): PortfolioSnapshot {
  const { open, deadlines } = countIssues(db, row.id);
  const reviews = countReviews(db, row.id);
  return {
    ...countPlaces(db, row.id),
    open_issues: open,
    deadlines,
    pending_review: reviews.document_links + reviews.entity_proposals + reviews.field_claims,
    checked_at: row.checked_at
  };
}

handle(getPortfolioSnapshot, (call) => snapshotOf(call.db, findPortfolio(call)));

/** Rows that are answered as they are: with ten thousand buildings each step more can be felt. */
const readinessSql = `
  SELECT id, display_name, ${addressSql} AS address, city, country_code, latitude, longitude,
    CASE WHEN documents = 0 THEN 'none' WHEN failed > 0 THEN 'failed' WHEN waiting > 0 THEN 'needsReview'
      ELSE 'reviewed' END AS state,
    documents AS total, processed, failed, open_issues
  FROM portfolio_entities
  WHERE portfolio_id = :id AND entity_type = 'building' AND status = 'active' ORDER BY sort_name, id`;

handle(getPortfolioOverview, (call) => {
  const row = findPortfolio(call);
  return {
    building_readiness: call.db.all<BuildingReadiness>(readinessSql, { id: row.id }),
    snapshot: snapshotOf(call.db, row),
    map_tiles: process.env.VELMORA_MAP_TILES ?? ''
  };
});
