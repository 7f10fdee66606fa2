import { v7 as newId } from 'uuid';
import {
  getDocumentContent,
  getRegisterDocument,
  linkDocument,
  listLinkHistory,
  listRegisterDocuments,
  reportPortfolioExport,
  setDocumentFamily,
  setDocumentType,
  type DocumentFact,
  type DocumentLink,
  type DocumentRegisterItem,
  type LinkEvent,
  type RegisterDocument
} from '#contract/assurance-documents.ts';
import { personSql, userIdOf, type Caller } from '../core/access.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { FileAnswer, handle, handleSlowly } from '../core/handle.ts';
import { notFound, versionConflict } from '../core/refusal.ts';
import { inThreads } from '../core/workers.ts';
import { findNode } from '../drive/nodes.ts';
import { currentHash } from '../drive/tree.ts';
import { belowSql, findEntity } from './entities.ts';
import { noteLinkEvent } from './links.ts';
import { namerOf, standBy } from './naming.ts';
import type * as picturing from './picture-pages.ts';
import { settleLink } from './proofs.ts';
import { addNames, noteSupport, seenIn, visitIn } from './sight.ts';
import { readOffset } from './sources.ts';
import { findPortfolio, type PortfolioRow } from './store.ts';
import { wordsFor, type Words } from './types.ts';
import { matchAgain, readLater, refreshPlacesOf } from './watching.ts';

type Call = { db: Database; caller: Caller; now: string };

type Row = {
  node_id: number;
  title: string;
  size: number;
  updated_at: string;
  reading: string;
  health_error: string;
  content: number;
  category: string;
  state: DocumentRegisterItem['state'];
  family: string;
  version: number;
  entities: string;
  workspace_id: number | null;
  parent_id: number | null;
};

const rowsSql = `
  SELECT d.*, n.workspace_id, n.parent_id, (
    SELECT json_group_array(json_object('id', e.id, 'display_name', e.display_name, 'entity_type', e.entity_type))
    FROM portfolio_links l JOIN portfolio_entities e ON e.id = l.entity_id
    WHERE l.portfolio_id = d.portfolio_id AND l.node_id = d.node_id AND l.state <> 'rejected'
  ) AS entities
  FROM portfolio_documents d LEFT JOIN drive_nodes n ON n.id = d.node_id`;

/** Of a file that the caller may not see, only its kind and its places are told. */
const showRow = (row: Row, sees: boolean, words: Words): DocumentRegisterItem => ({
  document_record_id: String(row.node_id),
  title: sees ? row.title : '',
  category: row.category,
  category_name: words.typeName(row.category),
  state: row.state,
  health_error: row.health_error,
  updated_at: row.updated_at,
  size_bytes: row.size,
  content_version_id: row.content ? String(row.content) : '',
  entities: JSON.parse(row.entities) as DocumentRegisterItem['entities'],
  version: row.version
});

handle(listRegisterDocuments, (call) => {
  const { db, caller, query } = call;
  const portfolio = findPortfolio(call);
  const { page: wantedPage = 1, per_page: perPage = 25 } = query;
  const wanted = new Conditions()
    .add('d.portfolio_id = ?', portfolio.id)
    .add("d.state <> '' AND d.reading <> 'gone'")
    .add('d.state = ?', query.state)
    .add('d.category = ?', query.category)
    .add(
      `d.node_id IN (SELECT node_id FROM portfolio_links WHERE state <> 'rejected' AND entity_id IN (${belowSql('?')}))`,
      query.entity_id
    );
  addNames(call, portfolio, wanted, query.search);
  const { total } = db.one<{ total: number }>(
    `SELECT count(*) AS total FROM portfolio_documents d WHERE ${wanted.sql}`,
    wanted.values
  )!;
  const page = Math.min(wantedPage, Math.max(1, Math.ceil(total / perPage)));
  const rows = db.all<Row>(
    `${rowsSql} WHERE ${wanted.sql} ORDER BY d.updated_at DESC, d.node_id DESC LIMIT :perPage OFFSET :offset`,
    { ...wanted.values, perPage, offset: (page - 1) * perPage }
  );
  const seen = seenIn(
    call,
    portfolio,
    rows.map((row) => row.node_id)
  );
  const words = wordsFor(db, caller, portfolio);
  return { items: rows.map((row) => showRow(row, seen.has(row.node_id), words)), page, total_items: total };
});

// ---- One document

const findRow = (db: Database, portfolio: PortfolioRow, documentId: string) => {
  const row = db.one<Row>(`${rowsSql} WHERE d.portfolio_id = :id AND d.node_id = :nodeId`, {
    id: portfolio.id,
    nodeId: /^\d{1,16}$/.test(documentId) ? Number(documentId) : -1
  });
  if (!row) throw notFound('This document');
  return row;
};

type FactRow = {
  field_key: string;
  value: string;
  confidence: number | null;
  content: number | null;
  page: number;
  boxes: string;
  quote: string;
};

function showDocument(call: Call, portfolio: PortfolioRow, documentId: string): RegisterDocument {
  const { db, caller } = call;
  const row = findRow(db, portfolio, documentId);
  // Whoever may not see the file has no business with what it says.
  findNode(visitIn(call, portfolio), row.node_id);
  const words = wordsFor(db, caller, portfolio);
  const at = { id: portfolio.id, nodeId: row.node_id };
  const facts = db.all<FactRow>(
    `SELECT field_key, value, confidence, content, page, boxes, quote FROM portfolio_values
     WHERE portfolio_id = :id AND node_id = :nodeId ORDER BY page, rowid`,
    at
  );
  const links = db.all<Omit<DocumentLink, 'entity'> & { entity: string }>(
    `SELECT l.id, state, confidence, l.version,
       json_object('id', e.id, 'display_name', e.display_name, 'entity_type', e.entity_type) AS entity
     FROM portfolio_links l JOIN portfolio_entities e ON e.id = l.entity_id
     WHERE l.portfolio_id = :id AND node_id = :nodeId ORDER BY state, e.sort_name`,
    at
  );
  const firstLink = links.find((link) => link.state !== 'rejected');
  return {
    ...showRow(row, true, words),
    facts: facts.map((fact): DocumentFact => {
      const { name, data_type } = words.field(fact.field_key);
      return {
        field_key: fact.field_key,
        label: name,
        data_type,
        value: JSON.parse(fact.value) as unknown,
        confidence: fact.confidence,
        entity_id: firstLink ? (JSON.parse(firstLink.entity) as { id: string }).id : null,
        evidence: {
          page_number: fact.page,
          bounding_boxes: JSON.parse(fact.boxes) as DocumentFact['evidence']['bounding_boxes'],
          quoted_text: fact.quote,
          content_version_id: String(fact.content ?? '')
        }
      };
    }),
    links: links.map((link) => ({ ...link, entity: JSON.parse(link.entity) as DocumentLink['entity'] })),
    family: familyOf(call, portfolio, row),
    workspace_id: String(row.workspace_id),
    parent_node_id: row.parent_id === null ? null : String(row.parent_id)
  };
}

/** Documents that people have put together, and those that renew each other: a policy that covers something else doesn't. */
function familyOf(call: Call, portfolio: PortfolioRow, row: Row): RegisterDocument['family'] {
  const relatives = call.db.all<{ node_id: number; title: string; valid_from: string | null }>(
    `SELECT DISTINCT d.node_id, d.title, (
       SELECT value ->> '$' FROM portfolio_values v WHERE v.portfolio_id = d.portfolio_id AND v.node_id = d.node_id
         AND v.field_key LIKE '%.valid_from' LIMIT 1
     ) AS valid_from
     FROM portfolio_documents d WHERE d.portfolio_id = :id AND d.reading <> 'gone' AND (
       :family <> '' AND d.family = :family OR d.node_id IN (
         WITH RECURSIVE kin (id) AS (
           SELECT :nodeId UNION
           SELECT iif(r.node_id = kin.id, r.previous_node_id, r.node_id) FROM kin JOIN portfolio_renewals r
             ON r.portfolio_id = :id AND r.previous_node_id > 0 AND kin.id IN (r.node_id, r.previous_node_id)
         ) SELECT id FROM kin
       )
     ) ORDER BY valid_from, d.updated_at`,
    { id: portfolio.id, family: row.family, nodeId: row.node_id }
  );
  const seen = seenIn(
    call,
    portfolio,
    relatives.map((one) => one.node_id)
  );
  return relatives
    .filter((one) => seen.has(one.node_id))
    .map((one) => ({
      document_record_id: String(one.node_id),
      title: one.title,
      valid_from: one.valid_from
    }));
}

handle(getRegisterDocument, (call) => showDocument(call, findPortfolio(call), call.params.documentId));

const { asPdf } = inThreads<typeof picturing>(new URL('./picture-pages.ts', import.meta.url), {
  forCaller: true
});

/** The page that shows it draws PDFs alone, and its boxes stand on a page. */
handleSlowly(getDocumentContent, async (call) => {
  const { db, service, query } = call;
  const portfolio = findPortfolio(call);
  const row = findRow(db, portfolio, call.params.documentId);
  const node = findNode(visitIn(call, portfolio), row.node_id).row;
  const content = currentHash(db, node, Number(query.content_version_id ?? (row.content || node.content)));
  if (!content) throw notFound('This version of the file');
  noteSupport(call, portfolio, 'read', node);
  if (!node.mime_type.startsWith('image/'))
    return new FileAnswer(node.name, node.mime_type || 'application/octet-stream', { hash: content.hash });
  const pdf = await asPdf(async () => ({ picture: await service.files.bytes(content.hash) }));
  return new FileAnswer(`${node.name}.pdf`, 'application/pdf', pdf);
});

handle(reportPortfolioExport, (call) => {
  noteSupport(call, findPortfolio(call), 'exported', { name: call.body.content });
});

handle(setDocumentType, (call) => {
  const { db, caller, body, now } = call;
  const portfolio = findPortfolio(call);
  const row = findRow(db, portfolio, call.params.documentId);
  findNode(visitIn(call, portfolio), row.node_id);
  refuseStale(row, body.expected_version);
  db.run(
    `UPDATE portfolio_documents SET category = :category, category_confidence = NULL, is_category_decided = 1,
       reading = 'waiting', version = version + 1 WHERE portfolio_id = :id AND node_id = :nodeId`,
    { category: body.category, id: portfolio.id, nodeId: row.node_id }
  );
  const words = wordsFor(db, caller, portfolio);
  noteLinkEvent(db, portfolio, row.node_id, {
    at: now,
    action: 'type_changed',
    userId: userIdOf(caller),
    note: words.typeName(body.category)
  });
  // As another kind of paper it says other things.
  readLater(db, portfolio.company_id);
  refreshPlacesOf(db, [row.node_id]);
  return showDocument(call, portfolio, call.params.documentId);
});

function refuseStale({ version }: Row, expected: number) {
  if (version !== expected) throw versionConflict();
}

handle(linkDocument, (call) => {
  const { db, caller, body, now } = call;
  const portfolio = findPortfolio(call);
  const row = findRow(db, portfolio, call.params.documentId);
  findNode(visitIn(call, portfolio), row.node_id);
  const entity = findEntity(db, portfolio.id, body.entity_id);
  db.run(
    `INSERT INTO portfolio_links (id, company_id, portfolio_id, node_id, entity_id, state)
     VALUES (:linkId, :companyId, :id, :nodeId, :entityId, 'confirmed')
     ON CONFLICT DO UPDATE SET state = 'confirmed', version = version + 1`,
    {
      linkId: newId(),
      companyId: portfolio.company_id,
      id: portfolio.id,
      nodeId: row.node_id,
      entityId: entity.id
    }
  );
  noteLinkEvent(db, portfolio, row.node_id, {
    at: now,
    entityId: entity.id,
    action: 'confirmed',
    userId: userIdOf(caller)
  });
  settleLink(db, portfolio, row.node_id, entity.id, now, userIdOf(caller));
  if (standBy(db, entity.id, namerOf(call, portfolio))) matchAgain(db, portfolio, entity);
  return showDocument(call, portfolio, call.params.documentId);
});

handle(setDocumentFamily, (call) => {
  const { db, body } = call;
  const portfolio = findPortfolio(call);
  const row = findRow(db, portfolio, call.params.documentId);
  refuseStale(row, body.expected_version);
  const other = body.with_document_id ? findRow(db, portfolio, body.with_document_id) : undefined;
  if (other) findNode(visitIn(call, portfolio), other.node_id);
  const family = other?.family || newId();
  for (const one of [row, ...(other ? [other] : [])])
    db.run(
      'UPDATE portfolio_documents SET family = :family, version = version + 1 WHERE portfolio_id = :id AND node_id = :nodeId',
      { family, id: portfolio.id, nodeId: one.node_id }
    );
  return showDocument(call, portfolio, call.params.documentId);
});

handle(listLinkHistory, (call) => {
  const { db, query } = call;
  const portfolio = findPortfolio(call);
  const row = findRow(db, portfolio, call.params.documentId);
  findNode(visitIn(call, portfolio), row.node_id);
  const { limit = 20 } = query;
  const offset = readOffset(query.cursor);
  const rows = db.all<LinkEvent>(
    `SELECT l.id, at, entity_name, action, note, ${personSql()} AS user_name
     FROM portfolio_link_events l LEFT JOIN users ON users.id = user_id
     WHERE portfolio_id = :id AND node_id = :nodeId ORDER BY l.id DESC LIMIT :most OFFSET :offset`,
    { id: portfolio.id, nodeId: row.node_id, most: limit + 1, offset }
  );
  return { items: rows.slice(0, limit), next_cursor: rows.length > limit ? String(offset + limit) : '' };
});
