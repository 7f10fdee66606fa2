/*
 * Lists the documents that wait for a person to confirm them, suggests their types, and archives
 * them once they are confirmed. When a file has been read, its name and text go through
 * suggestType, and the outcome is kept as at most one row per document in archive_suggestions. The
 * list joins that row with what was read and shows it as one of three kinds of proposal.
 * Confirming a document removes its suggestion. Both confirming and asking for a new suggestion
 * first make sure that the document is still waiting.
 */
import {
  listReviewDocuments,
  mostReviewed,
  reviewDocuments,
  suggestReviewType,
  type ArchiveReviewItem
} from '#contract/archive-review.ts';
import { userIdOf } from '../../core/access.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { during, emit } from '../../core/events.ts';
import { handle } from '../../core/handle.ts';
import { Refusal } from '../../core/refusal.ts';
import { findDocument, moveToYear, retentionOf } from '../documents.ts';
import { namesOf } from '../library/tables.ts';
import './tables.ts';
import { suggestType } from '../suggestions.ts';

/**
 * Null in the joined columns is ordinary: a document may have no file, no text yet, no date read
 * in it or no suggestion, and it is listed all the same.
 */
type Row = Pick<ArchiveReviewItem, 'id' | 'name' | 'original_name' | 'date'> & {
  mime_type: string | null;
  read_date: string | null;
  text_status: string | null;
  type_id: string | null;
  type_name: string | null;
  group_id: string | null;
  group_name: string | null;
  is_sure: number | null;
  confidence: number | null;
};

/**
 * It ends in an open WHERE, so that a caller can append another condition or an ORDER BY. Each use
 * has to bind companyId, which keeps the documents of other companies out.
 */
const waitingSql = `
  SELECT documents.id, documents.name, original_name, documents.date, nodes.mime_type,
    doc_date AS read_date, texts.status AS text_status, types.id AS type_id, types.name AS type_name,
    group_id, document_groups.name AS group_name, is_sure, confidence
  FROM archive_documents documents LEFT JOIN drive_nodes nodes ON nodes.id = documents.node_id
  LEFT JOIN drive_texts texts ON texts.node_id = documents.node_id
  LEFT JOIN drive_facts facts ON facts.node_id = documents.node_id
  LEFT JOIN archive_suggestions suggestions ON suggestions.document_id = documents.id
  LEFT JOIN document_subgroups types ON types.id = suggestions.type_id
  LEFT JOIN document_groups ON document_groups.id = group_id
  WHERE documents.company_id = :companyId AND documents.status = 'review'`;

/** Below it a person looks at the document first. */
const hardlyADoubt = 90;

function show(row: Row, today: string): ArchiveReviewItem {
  const confidence = row.confidence ?? 0;
  // Without a type there is no kind. A type that is not sure is 'suggested' however high its
  // confidence, and a sure one is divided at 90: 90 makes it 'classified', 89 only 'matched'.
  const kind = !row.type_id
    ? undefined
    : !row.is_sure
      ? 'suggested'
      : confidence >= hardlyADoubt
        ? 'classified'
        : 'matched';
  const [group, type] = [row.group_name ?? '', row.type_name ?? ''];
  // Days are compared as text below, which puts YYYY-MM-DD in the right order. If today is
  // 2026-03-01, a read 2026-02-03 is shown, while a read 2027-01-01 gives way to the document's
  // own date.
  const readDate = row.read_date ?? '';
  // At most one of the three sets of group and type names is filled, the one that belongs to the
  // kind. The type_id and the confidence are given whatever the kind is.
  return {
    id: row.id,
    name: row.name,
    original_name: row.original_name,
    mime_type: row.mime_type ?? '',
    // What is read may be nonsense, such as a day to come.
    date: readDate > '1990' && readDate <= today ? readDate : row.date,
    is_reading: row.text_status === 'processing',
    state: kind === 'classified' ? 'ai_classified' : 'waiting',
    document_group_name: kind === 'classified' ? group : '',
    document_type_name: kind === 'classified' ? type : '',
    ai_matched_group_id: kind === 'matched' ? row.group_id : null,
    matched_group_name: kind === 'matched' ? group : '',
    matched_subgroup_name: kind === 'matched' ? type : '',
    ai_suggested_group: kind === 'suggested' ? group : '',
    ai_suggested_subgroup: kind === 'suggested' ? type : '',
    type_id: row.type_id,
    confidence
  };
}

handle(listReviewDocuments, ({ db, company, now }) => {
  // The total counts all waiting documents, although the rows below stop at mostReviewed, so it
  // can be larger than the number of items.
  const { total } = db.one<{ total: number }>(
    "SELECT COUNT(*) AS total FROM archive_documents WHERE company_id = :companyId AND status = 'review'",
    { companyId: company.id }
  )!;
  // A document without a suggestion sorts like one with confidence 0. The id settles ties, so that
  // equal confidences keep their order from one call to the next.
  const rows = db.all<Row>(`${waitingSql} ORDER BY coalesce(confidence, 0) DESC, documents.id LIMIT :most`, {
    companyId: company.id,
    most: mostReviewed
  });
  return { items: rows.map((row) => show(row, dayOf(now))), total };
});

handle(reviewDocuments, (call) => {
  const { db, company, body, caller, now } = call;
  for (const { id, type_id: typeId, name, date } of body.documents) {
    // This throws for a document that is no longer waiting and so ends the whole request, not just
    // the turn of this document.
    const { node_id: nodeId } = requireWaiting(db, company.id, id);
    // The retention is worked out from the type that the person confirmed, which may differ from
    // the suggested one.
    db.update('archive_documents', id, {
      type_id: typeId,
      ...namesOf(name.trim()),
      date,
      ...retentionOf(db, company.id, typeId),
      status: 'archived',
      reviewed_at: now,
      reviewed_by: userIdOf(caller)
    });
    db.run('DELETE FROM archive_suggestions WHERE document_id = :id', { id });
    // A document without a file has nothing to move. For the others the confirmed date decides on
    // the year, not the one shown before.
    if (nodeId !== null) moveToYear(call, nodeId, date);
    emit(db, 'document.archived', { documentId: id });
  }
});

handle(suggestReviewType, ({ db, company, params, now }) => {
  const { documentId: id } = params;
  const { name, node_id: nodeId } = requireWaiting(db, company.id, id);
  const read = db.one<{ text: string }>('SELECT text FROM drive_texts WHERE node_id = :nodeId', { nodeId });
  // The suggestion is made anew from the present name and whatever text is stored, and it replaces
  // the one kept before. The answer then reads it back, so it looks just like an item of the list.
  keepSuggestion(db, { id, company_id: company.id, name }, read?.text ?? '');
  return show(
    db.one<Row>(`${waitingSql} AND documents.id = :id`, { companyId: company.id, id })!,
    dayOf(now)
  );
});

/**
 * Two people may have the same document open. The first to confirm it sets the status to
 * 'archived', and the second gets this 409 before anything of the document is overwritten.
 */
function requireWaiting(db: Database, companyId: string, id: string) {
  const document = findDocument(db, companyId, id);
  if (document.status !== 'review') {
    throw new Refusal(409, 'ALREADY_REVIEWED', `Somebody has reviewed "${document.name}" meanwhile`);
  }
  return document;
}

type Waiting = { id: string; company_id: string; name: string };

// The words of a scan are there only now.
during('file.read', (db, { nodeId, text }) => {
  // A file that belongs to no document, or to one already archived, finds no row here and leaves
  // no suggestion behind.
  const document = db.one<Waiting>(
    "SELECT id, company_id, name FROM archive_documents WHERE node_id = :nodeId AND status = 'review'",
    { nodeId }
  );
  if (document) keepSuggestion(db, document, text);
});

function keepSuggestion(db: Database, { id, company_id: companyId, name }: Waiting, text: string) {
  const { sure, maybe, confidence } = suggestType(db, companyId, { name, text });
  // A sure type goes before a possible one, and is_sure keeps which of the two it was.
  const type = sure ?? maybe;
  // The old row goes even if no type is found this time, so no outdated suggestion stays. It also
  // has to go before the insert, because document_id is the primary key.
  db.run('DELETE FROM archive_suggestions WHERE document_id = :id', { id });
  if (!type) return;
  db.insert('archive_suggestions', {
    document_id: id,
    type_id: type.type_id,
    is_sure: Boolean(sure),
    confidence
  });
}
