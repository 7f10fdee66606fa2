import { v7 as newId } from 'uuid';
import {
  deleteReport,
  getCurrentReport,
  getReport,
  listReports,
  saveReport,
  type PortfolioReport,
  type SavedReport
} from '#contract/assurance-settings.ts';
import { personSql, userIdOf } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { handle } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { requirementsFor } from './checking.ts';
import { addressSql } from './entities.ts';
import { rememberedIn } from './sight.ts';
import { countSources } from './sources.ts';
import { findPortfolio, type PortfolioRow } from './store.ts';

type Figures = Omit<PortfolioReport, 'originals_available'>;
/** `files` are those that alone say something of it. Older reports don't name them. */
type SavedFigures = Figures & { files?: number[] };
type BuildingRow = {
  id: string;
  name: string;
  address: string;
  units: number;
  leased_units: number;
  documents: number;
  open_issues: number;
  critical_issues: number;
};

/** Of a building, by currency; those without one aren't known. */
type Rents = {
  building_id: string;
  currency: string | null;
  leases: number;
  cents: number;
  unconfirmed: number;
};

const fieldSql = (place: string, key: string) =>
  `(SELECT nullif(value, 'null') FROM portfolio_fields WHERE entity_id = ${place}.id AND field_key = 'lease.${key}')`;

/** It has begun and hasn't ended: without an end it goes on, and without a start it began when the place came in. */
const runsSql = (place: string) =>
  `coalesce(${fieldSql(place, 'start')} ->> '$', ${place}.valid_from, '') <= :today
     AND coalesce(${fieldSql(place, 'end')} ->> '$', '9') >= :today`;

/** A lease runs there. Its paper may speak of the unit alone. */
const isLeasedSql = `
  EXISTS (SELECT 1 FROM portfolio_entities l
    WHERE (l.parent_id = u.id AND l.entity_type = 'lease' AND l.status = 'active' OR l.id = u.id AND EXISTS (
        SELECT 1 FROM portfolio_fields f WHERE f.entity_id = u.id AND f.field_key LIKE 'lease.%' AND f.value <> 'null'))
      AND ${runsSql('l')})`;

/** The same paper tells the rent of a place inside, too: it is paid once. */
const isToldInsideSql = `
  EXISTS (SELECT 1 FROM portfolio_links k JOIN portfolio_entities i ON i.id = k.entity_id
    JOIN portfolio_fields r ON r.entity_id = i.id AND r.field_key = 'lease.rent'
    WHERE k.portfolio_id = l.portfolio_id AND k.node_id = f.node_id AND r.node_id = f.node_id AND r.value <> 'null'
      AND i.building_id = l.building_id AND i.status = 'active' AND i.id <> l.id
      AND (l.entity_type = 'building' OR i.parent_id = l.id))`;

/** A unit has one rent: the one that its lease tells, else its own. */
const isToldByOtherSql = `
  EXISTS (SELECT 1 FROM portfolio_entities o
    WHERE (l.entity_type = 'unit' AND o.parent_id = l.id AND o.entity_type = 'lease' AND o.status = 'active'
        AND (nullif(f.value, 'null') IS NULL OR ${fieldSql('o', 'rent')} IS NOT NULL)
      OR l.entity_type = 'lease' AND o.id = l.parent_id AND o.entity_type = 'unit'
        AND nullif(f.value, 'null') IS NULL AND ${fieldSql('o', 'rent')} IS NOT NULL)
      AND ${runsSql('o')})`;

/** All that is known, with what nobody has confirmed yet. */
function figuresOf(db: Database, portfolio: PortfolioRow, now: string): SavedFigures {
  const at = { id: portfolio.id, today: dayOf(now) };
  const files = db.all<{ id: number }>(
    `SELECT node_id AS id FROM portfolio_fields
     WHERE portfolio_id = :id AND field_key = 'lease.rent' AND decided <> 'verified' AND value <> 'null' AND node_id IS NOT NULL
     UNION
     SELECT node_id FROM portfolio_issues
     WHERE portfolio_id = :id AND closed_at IS NULL AND verification = 'provisional' AND node_id IS NOT NULL`,
    { id: portfolio.id }
  );
  const buildings = db.all<BuildingRow>(
    `SELECT b.id, b.display_name AS name, ${addressSql} AS address, b.documents, b.open_issues,
       (SELECT count(*) FROM portfolio_entities u WHERE u.building_id = b.id AND u.entity_type = 'unit'
         AND u.status = 'active') AS units,
       (SELECT count(*) FROM portfolio_entities u WHERE u.building_id = b.id AND u.entity_type = 'unit'
         AND u.status = 'active' AND ${isLeasedSql}) AS leased_units,
       (SELECT count(*) FROM portfolio_issues i WHERE i.building_id = b.id AND i.closed_at IS NULL
         AND severity = 'critical') AS critical_issues
     FROM portfolio_entities b WHERE b.portfolio_id = :id AND b.entity_type = 'building' AND b.status = 'active'
     ORDER BY b.sort_name, b.id`,
    at
  );
  const rents = db.all<Rents>(
    `SELECT l.building_id, f.value ->> '$.currency' AS currency, count(*) AS leases,
       sum(round(f.value ->> '$.amount' * 100)) AS cents,
       sum(iif(f.decided = 'verified', 0, round(f.value ->> '$.amount' * 100))) AS unconfirmed
     FROM portfolio_entities l
     LEFT JOIN portfolio_fields f ON f.entity_id = l.id AND f.field_key = 'lease.rent'
     WHERE l.portfolio_id = :id AND l.status = 'active' AND coalesce(f.state, '') <> 'not_applicable'
       AND (l.entity_type = 'lease' OR coalesce(f.state, 'unresolved') <> 'unresolved')
       AND ${runsSql('l')} AND NOT ${isToldInsideSql} AND NOT ${isToldByOtherSql}
     GROUP BY l.building_id, currency ORDER BY currency`,
    at
  );
  const rentsOf = Map.groupBy(rents, ({ building_id: id }) => id);
  const deadlines = db.all<{
    due_at: string;
    subject: string;
    subject_key: string;
    entity_name: string;
    verification: string;
  }>(
    `SELECT due_at, subject, subject_key, coalesce(e.display_name, '') AS entity_name, verification
     FROM portfolio_issues i LEFT JOIN portfolio_entities e ON e.id = i.entity_id
     WHERE i.portfolio_id = :id AND closed_at IS NULL AND issue_type IN ('expired', 'expiring') AND due_at IS NOT NULL
     ORDER BY due_at, i.id LIMIT 500`,
    { id: portfolio.id }
  );
  return {
    portfolio_name: portfolio.name,
    created_at: now,
    buildings: buildings.map(({ id, ...building }) => ({
      ...building,
      rent: (rentsOf.get(id) ?? []).flatMap(({ currency, cents, unconfirmed }) =>
        currency === null
          ? []
          : {
              currency,
              amount: (cents / 100).toFixed(2),
              ...(unconfirmed && { unconfirmed: (unconfirmed / 100).toFixed(2) })
            }
      ),
      unknown_rents: rentsOf.get(id)?.find(({ currency }) => currency === null)?.leases ?? 0
    })),
    deadlines: deadlines.map(({ due_at: dueAt, verification, ...deadline }) => ({
      ...deadline,
      due_on: dayOf(dueAt),
      is_verified: verification === 'verified'
    })),
    has_requirements: requirementsFor(db, portfolio).size > 0,
    sources: countSources(db, portfolio.id),
    files: files.map(({ id }) => id)
  };
}

/** For whoever may not see all the files behind it, only what a person has confirmed. */
function tell(
  call: Parameters<typeof findPortfolio>[0],
  portfolio: PortfolioRow,
  { files, ...figures }: SavedFigures
): Figures {
  // An older report is for those who also see what has been deleted since.
  const asked = files ?? [0];
  const known = rememberedIn(call, portfolio, asked);
  if (asked.every((id) => known.has(id))) return figures;
  return {
    ...figures,
    buildings: figures.buildings.map((building) => ({
      ...building,
      rent: building.rent
        .map(({ currency, amount, unconfirmed = '0' }) => ({
          currency,
          amount: (Math.round(Number(amount) * 100 - Number(unconfirmed) * 100) / 100).toFixed(2)
        }))
        .filter(({ amount }) => Number(amount) > 0)
    })),
    deadlines: figures.deadlines.filter(({ is_verified: isVerified }) => isVerified),
    leaves_out: true
  };
}

handle(getCurrentReport, (call) => {
  const portfolio = findPortfolio(call);
  return { ...tell(call, portfolio, figuresOf(call.db, portfolio, call.now)), originals_available: true };
});

type Row = { id: string; name: string; figures: string; created_at: string; created_by_name: string };
const reportsSql = `
  SELECT r.id, r.name, figures, r.created_at, ${personSql()} AS created_by_name
  FROM portfolio_reports r LEFT JOIN users ON users.id = created_by`;

function show({ figures, ...row }: Row): SavedReport {
  const { buildings } = JSON.parse(figures) as Figures;
  return {
    ...row,
    building_count: buildings.length,
    open_issues: buildings.reduce((sum, building) => sum + building.open_issues, 0)
  };
}

handle(listReports, (call) => ({
  items: call.db
    .all<Row>(`${reportsSql} WHERE portfolio_id = :id ORDER BY r.created_at DESC LIMIT 500`, {
      id: findPortfolio(call).id
    })
    .map(show)
}));

function findReport(db: Database, portfolioId: string, id: string) {
  const row = db.one<Row>(`${reportsSql} WHERE r.id = :id AND portfolio_id = :portfolioId`, {
    id,
    portfolioId
  });
  if (!row) throw notFound('This report');
  return row;
}

handle(saveReport, (call) => {
  const { db, caller, now } = call;
  const portfolio = findPortfolio(call);
  const id = newId();
  db.insert('portfolio_reports', {
    id,
    company_id: portfolio.company_id,
    portfolio_id: portfolio.id,
    name: portfolio.name,
    figures: JSON.stringify(figuresOf(db, portfolio, now)),
    created_by: userIdOf(caller),
    created_at: now
  });
  return show(findReport(db, portfolio.id, id));
});

handle(getReport, (call) => {
  const { db, params } = call;
  const portfolio = findPortfolio(call);
  const figures = JSON.parse(findReport(db, portfolio.id, params.reportId).figures) as SavedFigures;
  const gone = db.one(
    "SELECT 1 FROM portfolio_documents WHERE portfolio_id = :id AND reading = 'gone' AND state <> ''",
    {
      id: portfolio.id
    }
  );
  return { ...tell(call, portfolio, figures), originals_available: !gone };
});

handle(deleteReport, (call) => {
  const { db, params } = call;
  const { id } = findReport(db, findPortfolio(call).id, params.reportId);
  db.run('DELETE FROM portfolio_reports WHERE id = :id', { id });
});
