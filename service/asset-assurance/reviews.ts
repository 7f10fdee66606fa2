import { v7 as newId } from 'uuid';
import {
  decideDocumentLink,
  decideEntityProposal,
  decideRenewal,
  listDocumentLinks,
  listEntityProposals,
  listRenewals,
  type DocumentRegisterItem,
  type ProposedDocumentLink,
  type Renewal
} from '#contract/assurance-documents.ts';
import { readAddress, tokensOf } from '#documents/property/addresses.ts';
import { foldText } from '#domain/search-text.ts';
import { userIdOf, type Caller } from '../core/access.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { dayLength, dayOf } from '../core/days.ts';
import { handle } from '../core/handle.ts';
import { notFound, versionConflict } from '../core/refusal.ts';
import { refreshPlace } from './checking.ts';
import { addressOf, findEntity, insertEntity, type EntityRow } from './entities.ts';
import { dropDecisions, isCountedSql, moveDecisions } from './fields.ts';
import { noteLinkEvent } from './links.ts';
import { namerOf, standBy, type Namer } from './naming.ts';
import { countReviews } from './portfolios.ts';
import { settleLink } from './proofs.ts';
import { seenIn } from './sight.ts';
import { readOffset } from './sources.ts';
import { findPortfolio, type PortfolioRow } from './store.ts';
import { wordsFor } from './types.ts';
import { matchAgain } from './watching.ts';

type Asking = { db: Database; caller: Caller; now: string };
type Entity = DocumentRegisterItem['entities'][number];
const entitySql = (alias: string) =>
  `json_object('id', ${alias}.id, 'display_name', ${alias}.display_name, 'entity_type', ${alias}.entity_type)`;

const seenBy = (call: Asking, portfolio: PortfolioRow, rows: { node_id: number }[]) =>
  seenIn(
    call,
    portfolio,
    rows.map((row) => row.node_id)
  );

// ---- Links

type LinkRow = {
  id: string;
  version: number;
  node_id: number;
  title: string;
  category: string;
  entity: string;
  confidence: number | null;
  quote: string;
};

handle(listDocumentLinks, (call) => {
  const { db, caller, query } = call;
  const portfolio = findPortfolio(call);
  const { limit = 100 } = query;
  const offset = readOffset(query.cursor);
  const rows = db.all<LinkRow>(
    `SELECT l.id, l.version, l.node_id, d.title, d.category, ${entitySql('e')} AS entity, l.confidence, l.quote
     FROM portfolio_links l JOIN portfolio_entities e ON e.id = l.entity_id
     JOIN portfolio_documents d ON d.portfolio_id = l.portfolio_id AND d.node_id = l.node_id AND d.reading <> 'gone'
     WHERE l.portfolio_id = :id AND l.state = 'proposed' ORDER BY l.id LIMIT :most OFFSET :offset`,
    { id: portfolio.id, most: limit + 1, offset }
  );
  const shown = rows.slice(0, limit);
  const seen = seenBy(call, portfolio, shown);
  const words = wordsFor(db, caller, portfolio);
  return {
    items: shown.map((row): ProposedDocumentLink => {
      const sees = seen.has(row.node_id);
      return {
        id: row.id,
        version: row.version,
        document_record_id: String(row.node_id),
        document_title: sees ? row.title : '',
        category_name: words.typeName(row.category),
        entity: JSON.parse(row.entity) as Entity,
        confidence: row.confidence ?? 0,
        quoted_text: sees ? row.quote : ''
      };
    }),
    next_cursor: rows.length > limit ? String(offset + limit) : '',
    total: countReviews(db, portfolio.id).document_links
  };
});

/** Decides about a link, and with it about the file as a proof. */
export function decideLink(
  db: Database,
  portfolio: PortfolioRow,
  link: { id: string; node_id: number; entity_id: string },
  {
    state,
    userId,
    note,
    now
  }: { state: 'confirmed' | 'rejected'; userId?: string; note: string; now: string }
) {
  db.run('UPDATE portfolio_links SET state = :state, version = version + 1 WHERE id = :id', {
    id: link.id,
    state
  });
  noteLinkEvent(db, portfolio, link.node_id, {
    at: now,
    entityId: link.entity_id,
    action: state,
    userId,
    note
  });
  if (state === 'rejected') dropDecisions(db, link.node_id, link.entity_id);
  settleLink(db, portfolio, link.node_id, link.entity_id, now, userId);
}

handle(decideDocumentLink, (call) => {
  const { db, caller, params, body, now } = call;
  const portfolio = findPortfolio(call);
  const link = db.one<{ id: string; node_id: number; entity_id: string; version: number }>(
    'SELECT * FROM portfolio_links WHERE id = :id AND portfolio_id = :portfolioId',
    { id: params.linkId, portfolioId: portfolio.id }
  );
  if (!link || !seenBy(call, portfolio, [link]).has(link.node_id)) throw notFound('This link');
  if (link.version !== body.expected_version) throw versionConflict();
  decideLink(db, portfolio, link, {
    state: body.decision === 'confirm' ? 'confirmed' : 'rejected',
    userId: userIdOf(caller),
    note: body.review_note,
    now
  });
});

// ---- Places that papers name

type ProposalRow = {
  id: string;
  version: number;
  state: string;
  node_id: number;
  title: string;
  entity_type: 'building' | 'unit';
  parent_id: string | null;
  parent: string | null;
  display_name: string;
  unit_reference: string;
  address_line: string;
  postal_code: string;
  city: string;
  confidence: number;
  quote: string;
  named: string;
};
const proposalsSql = `
  SELECT p.*, d.title, iif(e.id IS NULL, NULL, ${entitySql('e')}) AS parent FROM portfolio_proposals p
  JOIN portfolio_documents d ON d.portfolio_id = p.portfolio_id AND d.node_id = p.node_id AND d.reading <> 'gone'
  LEFT JOIN portfolio_entities e ON e.id = p.parent_id`;

handle(listEntityProposals, (call) => {
  const { db } = call;
  const portfolio = findPortfolio(call);
  const rows = db.all<ProposalRow>(
    `${proposalsSql} WHERE p.portfolio_id = :id AND p.state = 'proposed' ORDER BY p.confidence DESC, p.id LIMIT 200`,
    { id: portfolio.id }
  );
  const seen = seenBy(call, portfolio, rows);
  const named = new Set<string>();
  return {
    items: rows
      .filter((row) => seen.has(row.node_id) && !named.has(row.named) && named.add(row.named))
      .map((row) => ({
        id: row.id,
        version: row.version,
        entity_type: row.entity_type,
        display_name: row.display_name,
        address: addressOf(row),
        parent: row.parent === null ? null : (JSON.parse(row.parent) as Entity),
        document_record_id: String(row.node_id),
        document_title: row.title,
        confidence: row.confidence,
        quoted_text: row.quote
      })),
    counts: countReviews(db, portfolio.id)
  };
});

handle(decideEntityProposal, (call) => {
  const { db, caller, params, body, now } = call;
  const portfolio = findPortfolio(call);
  const proposal = db.one<ProposalRow>(`${proposalsSql} WHERE p.id = :id AND p.portfolio_id = :portfolioId`, {
    id: params.proposalId,
    portfolioId: portfolio.id
  });
  if (!proposal || !seenBy(call, portfolio, [proposal]).has(proposal.node_id))
    throw notFound('This proposal');
  if (proposal.version !== body.expected_version || proposal.state !== 'proposed') throw versionConflict();
  // What is said of a place holds for all papers that name it.
  const same = db.all<{ id: string; node_id: number; quote: string }>(
    `SELECT id, node_id, quote FROM portfolio_proposals
     WHERE portfolio_id = :portfolioId AND state = 'proposed' AND named = :named`,
    { portfolioId: portfolio.id, named: proposal.named }
  );
  const state = body.decision === 'reject' ? 'rejected' : 'confirmed';
  for (const { id } of same) db.update('portfolio_proposals', id, { state, version: proposal.version + 1 });
  if (body.decision === 'reject') return;
  const namer = namerOf(call, portfolio);
  const entityId =
    body.decision === 'merge'
      ? findEntity(db, portfolio.id, body.target_entity_id).id
      : (findUnsought(db, portfolio, proposal) ?? makePlace(db, portfolio, proposal, namer));
  const isSoughtNow = standBy(db, entityId, namer);
  for (const { id, node_id: nodeId, quote } of same) {
    // What a paper tells of a flat it doesn't tell of the house.
    if (proposal.parent_id && proposal.parent_id !== entityId) {
      db.run(
        'DELETE FROM portfolio_links WHERE portfolio_id = :id AND node_id = :nodeId AND entity_id = :parentId',
        { id: portfolio.id, nodeId, parentId: proposal.parent_id }
      );
      moveDecisions(db, nodeId, { from: proposal.parent_id, to: entityId });
    }
    db.run(
      `INSERT INTO portfolio_links (id, company_id, portfolio_id, node_id, entity_id, state, quote)
       VALUES (:id, :companyId, :portfolioId, :nodeId, :entityId, 'confirmed', :quote)
       ON CONFLICT DO UPDATE SET state = 'confirmed', version = version + 1`,
      {
        id: `${id}-link`,
        companyId: portfolio.company_id,
        portfolioId: portfolio.id,
        nodeId,
        entityId,
        quote
      }
    );
    noteLinkEvent(db, portfolio, nodeId, {
      at: now,
      entityId,
      action: 'confirmed',
      userId: userIdOf(caller),
      note: body.review_note
    });
    settleLink(db, portfolio, nodeId, entityId, now, userIdOf(caller));
  }
  if (proposal.parent_id) refreshPlace(db, proposal.parent_id, now);
  if (body.decision === 'confirm' || isSoughtNow)
    matchAgain(
      db,
      portfolio,
      findEntity(db, portfolio.id, entityId),
      same.map(({ id }) => id)
    );
});

/** Somebody who doesn't see the paper has entered its building already. */
function findUnsought(db: Database, { id }: PortfolioRow, proposal: ProposalRow) {
  if (proposal.entity_type !== 'building') return;
  const addressOf = (line: string) => Object.values(readAddress(line)).flat().join(' ');
  const places = db.all<{ id: string; address_line: string; city: string }>(
    `SELECT id, address_line, city FROM portfolio_entities
     WHERE portfolio_id = :id AND named_by IS NOT NULL AND entity_type = 'building' AND status = 'active'`,
    { id }
  );
  return places.find(
    ({ address_line: line, city }) =>
      addressOf(line) === addressOf(proposal.address_line) &&
      (!city || !proposal.city || foldText(city) === foldText(proposal.city))
  )?.id;
}

function makePlace(db: Database, portfolio: PortfolioRow, proposal: ProposalRow, namer: Namer) {
  const parent = proposal.parent_id ? findEntity(db, portfolio.id, proposal.parent_id) : undefined;
  return insertEntity(db, portfolio, {
    type: proposal.entity_type,
    parent,
    namer,
    facts: {
      display_name: proposal.display_name,
      reference: '',
      registry_reference: '',
      unit_reference: proposal.unit_reference,
      asset_class: '',
      address_line: proposal.address_line,
      postal_code: proposal.postal_code,
      city: proposal.city,
      country_code: portfolio.country_code,
      latitude: null,
      longitude: null,
      valid_from: null,
      valid_to: null
    }
  });
}

/** Contracts decline their tenant: "zaključen sa Milenom Obradov". */
const stemsOf = (name: string) =>
  tokensOf(name.split(/\s+/))
    .map(({ key }) => key)
    .join(' ');

/**
 * The contract of a unit goes over to the lease that is entered there under its tenant's name, with what was confirmed in it.
 * Another tenant's stays.
 */
export function takeContract(
  db: Database,
  portfolio: PortfolioRow,
  lease: EntityRow,
  { now, userId }: { now: string; userId?: string }
) {
  const name = stemsOf(lease.display_name);
  const contracts = db
    .all<{ id: string; node_id: number; tenant: string }>(
      `SELECT l.id, l.node_id, v.value ->> '$' AS tenant FROM portfolio_links l
       JOIN portfolio_documents d ON d.portfolio_id = l.portfolio_id AND d.node_id = l.node_id AND d.category = 'lease'
       JOIN portfolio_values v ON v.portfolio_id = l.portfolio_id AND v.node_id = l.node_id AND v.field_key = 'lease.tenant'
       JOIN portfolio_entities u ON u.id = l.entity_id AND u.entity_type = 'unit'
       WHERE l.entity_id = :unitId AND ${isCountedSql('l')}`,
      { unitId: lease.parent_id }
    )
    .filter(({ tenant }) => stemsOf(tenant).startsWith(name) || name.startsWith(stemsOf(tenant)));
  for (const { id, node_id: nodeId } of contracts) {
    db.run(
      `INSERT INTO portfolio_links (id, company_id, portfolio_id, node_id, entity_id, state, confidence, quote)
       SELECT :newId, company_id, portfolio_id, node_id, :leaseId, state, confidence, quote FROM portfolio_links WHERE id = :id`,
      { newId: newId(), leaseId: lease.id, id }
    );
    // Read again, it isn't proposed there anew.
    db.run("UPDATE portfolio_links SET state = 'rejected', version = version + 1 WHERE id = :id", { id });
    moveDecisions(db, nodeId, { from: lease.parent_id!, to: lease.id });
    noteLinkEvent(db, portfolio, nodeId, { at: now, entityId: lease.id, action: 'confirmed', userId });
    settleLink(db, portfolio, nodeId, lease.id, now, userId);
  }
  if (contracts.length > 0) refreshPlace(db, lease.parent_id!, now);
}

// ---- Renewals

type RenewalRow = Pick<Renewal, 'id' | 'version' | 'state' | 'activate_at'> & {
  category: string;
  entity_id: string;
  entity: string;
  node_id: number;
  title: string;
  content: number;
  previous_node_id: number;
  previous_title: string | null;
};
const renewalsSql = `
  SELECT r.*, ${entitySql('e')} AS entity, d.title, d.content, previous.title AS previous_title FROM portfolio_renewals r
  JOIN portfolio_entities e ON e.id = r.entity_id
  JOIN portfolio_documents d ON d.portfolio_id = r.portfolio_id AND d.node_id = r.node_id
  LEFT JOIN portfolio_documents previous ON previous.portfolio_id = r.portfolio_id AND previous.node_id = r.previous_node_id`;

function showRenewals(call: Asking, portfolio: PortfolioRow, rows: RenewalRow[]): Renewal[] {
  const seen = seenIn(
    call,
    portfolio,
    rows.flatMap((row) => [row.node_id, row.previous_node_id])
  );
  const words = wordsFor(call.db, call.caller, portfolio);
  return rows.map((row) => ({
    id: row.id,
    version: row.version,
    state: row.state,
    // The day stands in the paper.
    activate_at: seen.has(row.node_id) ? row.activate_at : null,
    entity: JSON.parse(row.entity) as Entity,
    type_name: words.typeName(row.category),
    document_record_id: seen.has(row.node_id) ? String(row.node_id) : '',
    document_title: seen.has(row.node_id) ? row.title : '',
    content_version_id: seen.has(row.node_id) ? String(row.content) : '',
    previous_title: seen.has(row.previous_node_id) ? (row.previous_title ?? '') : ''
  }));
}

handle(listRenewals, (call) => {
  const { db, query, now } = call;
  const portfolio = findPortfolio(call);
  const lastYear = dayOf(new Date(Date.parse(now) - 365 * dayLength).toISOString());
  const wanted = new Conditions()
    .add('r.portfolio_id = ?', portfolio.id)
    .add('r.state = ?', query.state)
    .add("(r.state <> 'active' OR r.activate_at >= ?)", lastYear);
  const rows = db.all<RenewalRow>(
    `${renewalsSql} WHERE ${wanted.sql} ORDER BY r.state = 'active', r.activate_at, r.id LIMIT 500`,
    wanted.values
  );
  const renewals = showRenewals(call, portfolio, rows);
  // Among the others its place would tell when a paper takes effect that the caller may not see.
  const isSeen = ({ document_record_id: id }: Renewal) => id !== '';
  return { items: [...renewals.filter(isSeen), ...renewals.filter((one) => !isSeen(one))] };
});

handle(decideRenewal, (call) => {
  const { db, params, body, now } = call;
  const portfolio = findPortfolio(call);
  const find = () =>
    db.one<RenewalRow>(`${renewalsSql} WHERE r.id = :id AND r.portfolio_id = :portfolioId`, {
      id: params.renewalId,
      portfolioId: portfolio.id
    });
  const renewal = find();
  if (!renewal || !seenBy(call, portfolio, [renewal]).has(renewal.node_id)) throw notFound('This renewal');
  db.updateVersion('portfolio_renewals', renewal.id, body.expected_version, {});
  db.run(
    `UPDATE portfolio_links SET renewal_decision = :decision
     WHERE portfolio_id = :portfolioId AND node_id = :nodeId AND entity_id = :entityId`,
    {
      decision: { hold: 'held', reject: 'rejected', resume: '' }[body.decision],
      portfolioId: portfolio.id,
      nodeId: renewal.node_id,
      entityId: renewal.entity_id
    }
  );
  refreshPlace(db, renewal.entity_id, now);
  // Where nothing was before it, it is in force, and renews nothing any more.
  return showRenewals(call, portfolio, [find() ?? { ...renewal, state: 'active' }])[0]!;
});
