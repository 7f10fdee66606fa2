import type { PortfolioPart } from '#contract/assistants.ts';
import { readIssues } from '../asset-assurance/issues.ts';
import { isValueTold, seenIn } from '../asset-assurance/sight.ts';
import { findPortfolio, listPortfolioRows, type PortfolioRow } from '../asset-assurance/store.ts';
import { wordsFor } from '../asset-assurance/types.ts';
import { findCompanyAccess, holdsAny } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import type { Connection } from './connections.ts';

const mostPlaces = 500;
const mostTasks = 100;
const mostValues = 300;

type Visitor = { db: Database; connection: Connection; now: string };

/** The portfolios that the user has opened to the assistant, or what it may see of one. */
export function describePortfolios({ db, connection, now }: Visitor, portfolioId?: string) {
  const { caller, companyId, portfolios } = connection;
  const access = findCompanyAccess(db, caller, companyId, now);
  if (!access || !holdsAny(access.permissions, ['asset-assurance-read']))
    throw new Refusal(403, 'FORBIDDEN', 'The user may not see real estate');
  const open = listPortfolioRows(db, companyId).filter(({ id }) => portfolios.portfolio_ids.includes(id));
  if (!portfolioId)
    return open.map(({ id, name }) => `${id}: ${name}`).join('\n') || 'No portfolio is open to you';
  if (!open.some(({ id }) => id === portfolioId))
    throw new Refusal(403, 'FORBIDDEN', 'The user has not opened this portfolio to you');

  const call = { db, caller, now, company: { id: companyId }, params: { portfolioId } };
  const portfolio = findPortfolio(call);
  const describe: Record<PortfolioPart, () => string[]> = {
    places: () => listPlaces(db, portfolio),
    tasks: () =>
      readIssues(call, portfolioId, { view: 'open', limit: mostTasks }).items.map(
        ({ subject, issue_type: type, entity_name: place, due_at: due, owner_name: owner }) =>
          [subject, type.replaceAll('_', ' '), place, due?.slice(0, 10), owner].filter(Boolean).join(', ')
      ),
    values: () => listValues(call, portfolio)
  };
  return portfolios.parts
    .map((part) => [`${part}:`, ...describe[part]().map((line) => `- ${line}`)].join('\n'))
    .join('\n\n');
}

function listPlaces(db: Database, { id }: PortfolioRow) {
  const rows = db.all<{ type: string; name: string; inside: string | null; address: string }>(
    `SELECT e.entity_type AS type, e.display_name AS name, p.display_name AS inside,
       trim(e.address_line || ' ' || e.city) AS address
     FROM portfolio_entities e JOIN portfolio_entities b ON b.id = e.building_id
     LEFT JOIN portfolio_entities p ON p.id = e.parent_id
     WHERE e.portfolio_id = :id AND e.status = 'active' ORDER BY b.sort_name, b.id, e.entity_type, e.sort_name
     LIMIT ${mostPlaces}`,
    { id }
  );
  return rows.map(({ type, name, inside, address }) =>
    [`${type} ${name}`, inside && `in ${inside}`, address].filter(Boolean).join(', ')
  );
}

function listValues(call: Parameters<typeof findPortfolio>[0], portfolio: PortfolioRow) {
  const words = wordsFor(call.db, call.caller, portfolio);
  const rows = call.db.all<{
    place: string;
    field_key: string;
    value: string;
    state: string;
    decided: string;
    node_id: number | null;
  }>(
    `SELECT e.display_name AS place, field_key, value, state, decided, node_id FROM portfolio_fields f
     JOIN portfolio_entities e ON e.id = entity_id
     WHERE f.portfolio_id = :id AND value <> 'null' AND e.status = 'active' ORDER BY e.sort_name, e.id, field_key
     LIMIT ${mostValues}`,
    { id: portfolio.id }
  );
  const seen = seenIn(
    call,
    portfolio,
    rows.map((row) => row.node_id)
  );
  const told = rows.filter((row) => isValueTold(row, seen));
  return told.map(({ place, field_key: key, value, state }) => {
    const known = JSON.parse(value) as string | number | boolean | Record<string, unknown>;
    const text = typeof known === 'object' ? Object.values(known).join(' ') : String(known);
    return `${place}, ${words.field(key).label}: ${text}${state === 'verified' ? '' : ' (not confirmed)'}`;
  });
}
