import { v7 as newId } from 'uuid';
import { wholeYears, type RetentionType } from '#domain/retention.ts';
import { foldText } from '#domain/search-text.ts';
import {
  addDocumentComment,
  getLibraryDocument,
  libraryStatuses,
  listDocumentComments,
  listDocumentHistory,
  listDocumentRelations,
  listLibrary,
  tagDocuments,
  type documentDeeds,
  type DocumentComment,
  type DocumentRelation,
  type LibraryDocument
} from '#contract/archive-documents.ts';
import type { FamilyAccess } from '#contract/permissions.ts';
import { isTold, personSql, userIdOf } from '../../core/access.ts';
import { Conditions } from '../../core/conditions.ts';
import type { Database } from '../../core/database.ts';
import { dayLength } from '../../core/days.ts';
import { handle } from '../../core/handle.ts';
import { notFound } from '../../core/refusal.ts';
import { findRelated } from '../../drive/context-handlers.ts';
import { showNodes, visitOf } from '../../drive/nodes.ts';
import { idsBeside } from '../../drive/workspaces.ts';
import '../../fiscal-receipts/tables.ts';
import '../../invoices/tables.ts';
import { documentsSql, findDocument, show, type DocumentRow } from '../documents.ts';
import './tables.ts';

type Row = DocumentRow & {
  retention: RetentionType;
  rok_cuvanja_uslov: string | null;
  unit: string | null;
  location: string | null;
  is_fiscal: number;
};

/** Whether one of `documents` is the picture of a fiscal receipt. */
export const isFiscalSql = `
  EXISTS (SELECT 1 FROM drive_nodes nodes JOIN drive_versions ON drive_versions.node_id = nodes.id AND number = content
    JOIN fiscal_receipts receipts ON picture_hash = hash AND receipts.company_id = documents.company_id
    WHERE nodes.id = documents.node_id)`;

const rowsSql = `
  SELECT documents.*, rok_cuvanja_uslov, units.name AS unit, places.name AS location, ${isFiscalSql} AS is_fiscal
  FROM (
    -- Without the plus all of the company's documents are read.
    ${documentsSql} WHERE +archive_documents.company_id = :companyId
      AND archive_documents.id IN (SELECT value FROM json_each(:ids))
  ) documents
  LEFT JOIN document_subgroups types ON types.id = type_id
  LEFT JOIN storage_units units ON units.id = storage_id
  LEFT JOIN storage_locations places ON places.id = location_id`;

/** The documents of a company in the order of their ids; those that are gone are left out. */
export function showDocuments(db: Database, companyId: string, ids: string[]): LibraryDocument[] {
  const at = { companyId, ids: JSON.stringify(ids) };
  const rows = new Map(db.all<Row>(rowsSql, at).map((row) => [row.id, row]));
  const tags = Map.groupBy(
    db.all<{ document_id: string; tag: string }>(
      `SELECT document_id, tag FROM archive_tags
       WHERE +company_id = :companyId AND document_id IN (SELECT value FROM json_each(:ids)) ORDER BY rowid`,
      at
    ),
    ({ document_id: id }) => id
  );
  return ids.flatMap((id) => {
    const row = rows.get(id);
    return row ? [toRecord(row, tags.get(id)?.map(({ tag }) => tag) ?? [])] : [];
  });
}

const toRecord = (row: Row, tags: string[]): LibraryDocument => ({
  ...show(row),
  file_type: /\.([^.]+)$/.exec(row.original_name)?.[1]?.toLowerCase() ?? '',
  has_file: row.node_id !== null,
  is_fiscal: Boolean(row.is_fiscal),
  needs_review: row.status === 'review',
  save_duration: wholeYears(row.duration),
  rok_cuvanja_tip: row.retention,
  rok_cuvanja_uslov: row.rok_cuvanja_uslov ?? '',
  create_date: `${row.date.slice(0, 4)}-12-31`,
  place: [row.location, row.unit].filter(Boolean).join(', '),
  tags
});

type Status = (typeof libraryStatuses)[number];
const expiringSql = 'valid_until > :expired AND valid_until <= :soon';
/** As the page tells them, from the first that holds. */
const statuses: Record<Status, string> = {
  needs_review: "status = 'review'",
  no_file: "status <> 'review' AND node_id IS NULL",
  expiring: `status <> 'review' AND node_id IS NOT NULL AND ${expiringSql}`,
  archived: `status <> 'review' AND node_id IS NOT NULL AND NOT (${expiringSql})`
};
const soonDays = 30;
const termsOfStatus = (now: string) => {
  const after = (days: number) =>
    new Date(Date.parse(now) + days * dayLength).toISOString().slice(0, 19).replace('T', ' ');
  return { expired: after(-1), soon: after(soonDays) };
};

/** What an index has in order. */
const orders = { name: 'search_name', date: 'date', retention: 'keep_until', created: 'created_at' };
/** What thousands of documents have in common: only these few are put in order, by their names. */
const groupings = {
  type: { key: 'type_id', name: '(SELECT name FROM document_subgroups types WHERE types.id = key)' },
  place: {
    key: 'storage_id',
    name: `(SELECT places.name || units.name FROM storage_units units
      JOIN storage_locations places ON places.id = location_id WHERE units.id = key)`
  }
};
type Group = { condition: string; key?: string | null; count: number };

handle(listLibrary, ({ db, company, query, now }) => {
  const { page = 1, per_page: perPage = 25, sort = 'created', direction = 'desc', status } = query;
  const tagged = 'SELECT document_id FROM archive_tags WHERE company_id = :companyId';
  const { sql: where, values } = new Conditions({ companyId: company.id })
    .add('company_id = :companyId')
    .addWords(query.search, `(instr(search_name, ?) > 0 OR id IN (${tagged} AND instr(search_tag, ?) > 0))`)
    .add('type_id = ?', query.type_id)
    .add(`id IN (${tagged} AND search_tag = ?)`, foldText(readTag(query.tag ?? '')))
    .add(status ? statuses[status] : '', status);
  const terms = termsOfStatus(now);
  const ask = <Found>(sql: string, more: Record<string, string | number | null> = {}) =>
    db.all<Found>(sql, { ...values, ...(sql.includes(':soon') && terms), ...more });
  function groupsOf(column: keyof typeof groupings | 'status'): Group[] {
    if (column === 'status') {
      const counts = libraryStatuses.map((name) => `COUNT(*) FILTER (WHERE ${statuses[name]}) AS ${name}`);
      const [found] = ask<Record<Status, number>>(
        `SELECT ${counts.join(', ')} FROM archive_documents WHERE ${where}`
      );
      const groups = libraryStatuses.map((name) => ({ condition: statuses[name], count: found![name] }));
      return direction === 'asc' ? groups : groups.reverse();
    }
    const { key, name } = groupings[column];
    return ask<{ key: string | null; count: number }>(
      `SELECT key, count FROM (
         SELECT ${key} AS key, COUNT(*) AS count FROM archive_documents WHERE ${where} GROUP BY 1
       ) ORDER BY ${name} ${direction}, key`
    ).map((group) => ({ ...group, condition: `${key} IS :key` }));
  }
  const isPlain = sort in orders;
  const groups = isPlain
    ? ask<Group>(`SELECT '1' AS condition, COUNT(*) AS count FROM archive_documents WHERE ${where}`)
    : groupsOf(sort as keyof typeof groupings | 'status');
  const order = isPlain
    ? `${orders[sort as keyof typeof orders]} ${direction}, id ${direction}`
    : 'created_at DESC, id DESC';

  // Only those that are shown are read whole.
  const ids: string[] = [];
  let start = (page - 1) * perPage;
  for (const { condition, count: size, ...key } of groups) {
    if (ids.length < perPage && start < size) {
      const found = ask<{ id: string }>(
        `SELECT id FROM archive_documents WHERE ${where} AND ${condition} ORDER BY ${order} LIMIT :most OFFSET :start`,
        { ...key, most: perPage - ids.length, start }
      );
      ids.push(...found.map(({ id }) => id));
    }
    start = Math.max(0, start - size);
  }
  const total = groups.reduce((sum, { count: size }) => sum + size, 0);
  return { items: showDocuments(db, company.id, ids), total };
});

handle(getLibraryDocument, ({ db, company, params }) => {
  const [document] = showDocuments(db, company.id, [params.documentId]);
  if (!document) throw notFound('This document');
  return document;
});

handle(tagDocuments, ({ db, company, body, caller, now }) => {
  const ids = [...new Set(body.ids)];
  const known = db.one<{ count: number }>(
    `SELECT COUNT(*) AS count FROM archive_documents
     WHERE +company_id = :companyId AND id IN (SELECT value FROM json_each(:ids))`,
    { companyId: company.id, ids: JSON.stringify(ids) }
  )!;
  if (known.count < ids.length) throw notFound('One of these documents');
  const log = (documentId: string, action: 'tagged' | 'untagged', tag: string) =>
    db.insert('archive_tag_log', {
      id: newId(),
      document_id: documentId,
      at: now,
      user_id: userIdOf(caller),
      action,
      tag
    });
  for (const id of ids) {
    for (const tag of (body.remove ?? []).map(readTag)) {
      const isGone = db.run('DELETE FROM archive_tags WHERE document_id = :id AND search_tag = :tag', {
        id,
        tag: foldText(tag)
      });
      if (isGone) log(id, 'untagged', tag);
    }
    for (const tag of (body.add ?? []).map(readTag))
      if (addTag(db, company.id, id, tag)) log(id, 'tagged', tag);
  }
});

const readTag = (text: string) => text.replace(/^[\s#]+/, '').trim();

/** Answers whether the document didn't have it before. */
export const addTag = (db: Database, companyId: string, documentId: string, tag: string) =>
  db.run(
    `INSERT OR IGNORE INTO archive_tags (document_id, company_id, tag, search_tag)
     VALUES (:documentId, :companyId, :tag, :searchTag)`,
    { documentId, companyId, tag, searchTag: foldText(tag) }
  ) > 0;

handle(listDocumentHistory, ({ db, company, params }) => {
  const { id } = findDocument(db, company.id, params.documentId);
  return db.all<{
    id: string;
    action: (typeof documentDeeds)[number];
    detail: string;
    actor_name: string;
    created_at: string;
  }>(
    `SELECT events.id, action, detail, ${personSql()} AS actor_name, events.created_at FROM (
       SELECT id || '-archived' AS id, 'archived' AS action, '' AS detail, created_by AS user_id, created_at
       FROM archive_documents WHERE id = :id
       UNION ALL
       SELECT id || '-reviewed', 'reviewed', '', reviewed_by, reviewed_at
       FROM archive_documents WHERE id = :id AND reviewed_at IS NOT NULL
       UNION ALL
       SELECT documents.id || '-' || number, 'changed', '', versions.created_by, versions.created_at
       FROM archive_documents documents JOIN drive_versions versions ON versions.node_id = documents.node_id
       WHERE documents.id = :id AND number > 1
       UNION ALL
       SELECT id, action, tag, user_id, at FROM archive_tag_log WHERE document_id = :id
     ) events LEFT JOIN users ON users.id = user_id
     ORDER BY events.created_at DESC, events.id DESC LIMIT 200`,
    { id }
  );
});

handle(listDocumentRelations, (call) => {
  const { db, company, params } = call;
  const document = findDocument(db, company.id, params.documentId);
  const entries = db.all<{ id: string; book_id: string; number: number; content: string; year: number }>(
    `SELECT entries.id, book_id, redni_broj AS number, sadrzaj AS content, year
     FROM archive_documents documents JOIN archive_entries entries ON entries.id = entry_id
     JOIN archive_books books ON books.id = book_id WHERE documents.id = :id`,
    { id: document.id }
  );
  const inBooks = entries.map(({ id, book_id, number, content, year }): DocumentRelation => ({
    id,
    kind: 'book_entry',
    label: `Arhivska knjiga ${year}, ${number}. ${content}`,
    is_copy: false,
    book_id
  }));
  if (document.node_id === null) return inBooks;
  const related = relationsOfFile(call, document.node_id, company.id);
  return [...inBooks, ...related.filter(({ kind }) => isTold(company, toldWith[kind]))];
});

const toldWith: Record<DocumentRelation['kind'], FamilyAccess> = {
  document: 'archive:read',
  book_entry: 'archive:read',
  drive_file: 'drive:read',
  invoice: 'invoices:read',
  fiscal_receipt: 'invoices:read'
};

function relationsOfFile(
  call: Parameters<typeof visitOf>[0],
  nodeId: number,
  companyId: string
): DocumentRelation[] {
  const { db } = call;
  const visit = visitOf(call);
  const copies = db.all<{ id: number }>(
    `SELECT others.id FROM drive_nodes own
     JOIN drive_versions content ON content.node_id = own.id AND content.number = own.content
     JOIN drive_versions same ON same.hash = content.hash AND same.node_id BETWEEN :first AND :last
     JOIN drive_nodes others ON others.id = same.node_id AND others.content = same.number
     WHERE own.id = :nodeId AND others.id <> own.id AND own.size > 0 LIMIT 20`,
    { nodeId, ...idsBeside(nodeId) }
  );
  const copyIds = new Set(copies.map(({ id }) => String(id)));
  const files = [
    ...showNodes(
      visit,
      copies.map(({ id }) => id),
      ({ isTrashed }) => !isTrashed
    ),
    ...findRelated(visit, nodeId)
      .map(({ node }) => node)
      .filter(({ id }) => !copyIds.has(id))
  ];
  const archived = showDocuments(
    db,
    companyId,
    files.flatMap(({ document_id: id }) => id ?? [])
  );
  const related = files.map(({ id, name, document_id: documentId }): DocumentRelation => {
    const document = archived.find((known) => known.id === documentId);
    const is_copy = copyIds.has(id);
    return document
      ? { id: document.id, kind: 'document', label: document.name, date: document.date, is_copy }
      : { id, kind: 'drive_file', label: name, is_copy };
  });
  const invoices = db.all<{ id: string; label: string; date: string; direction: 'sales' | 'purchase' }>(
    `SELECT id, invoice_number || ', ' || client_firm_name AS label, invoice_date AS date, sales_type AS direction
     FROM drive_facts facts JOIN invoices ON company_id = :companyId AND invoice_number = facts.number
     WHERE node_id = :nodeId AND facts.number <> '' ORDER BY invoice_date DESC LIMIT 10`,
    { nodeId, companyId }
  );
  const receipts = db.all<{ id: string; label: string }>(
    `SELECT receipts.id, coalesce(nullif(vendor_name, ''), pfr_number) AS label
     FROM drive_nodes nodes JOIN drive_versions versions ON node_id = nodes.id AND number = content
     JOIN fiscal_receipts receipts ON picture_hash = hash AND company_id = :companyId WHERE nodes.id = :nodeId`,
    { nodeId, companyId }
  );
  return [
    ...related,
    ...invoices.map((invoice) => ({ ...invoice, kind: 'invoice' as const, is_copy: false })),
    ...receipts.map((receipt) => ({ ...receipt, kind: 'fiscal_receipt' as const, is_copy: true }))
  ];
}

const commentsSql = `SELECT archive_comments.id, text, ${personSql()} AS author_name, archive_comments.created_at
  FROM archive_comments LEFT JOIN users ON users.id = user_id`;

handle(listDocumentComments, ({ db, company, params }) => {
  const { id } = findDocument(db, company.id, params.documentId);
  return db.all<DocumentComment>(
    `${commentsSql} WHERE document_id = :id ORDER BY archive_comments.created_at`,
    {
      id
    }
  );
});

handle(addDocumentComment, ({ db, company, params, body, caller, now }) => {
  const { id: documentId } = findDocument(db, company.id, params.documentId);
  const id = newId();
  db.insert('archive_comments', {
    id,
    document_id: documentId,
    user_id: userIdOf(caller),
    text: body.text.trim(),
    created_at: now
  });
  return db.one<DocumentComment>(`${commentsSql} WHERE archive_comments.id = :id`, { id })!;
});
