import { drivePermission } from '#contract/drive.ts';
import {
  askDrive,
  getNodeInsights,
  searchDrive,
  type DocumentInsights,
  type DocumentKind,
  type DriveSearchHit
} from '#contract/drive-search.ts';
import type { Answer } from '#contract/endpoint.ts';
import { nameSortKey } from '#domain/drive-names.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { findNode, visitOf, wayTo, workspaceReference, type Visit } from './nodes.ts';
import { readQuestion, type Condition } from './question.ts';
import type { TextStatus } from './reading.ts';
import { wordsOf } from './vocabulary.ts';
import { matchOf, stemsOf } from './words.ts';
import { companyNumberOf, findWorkspace, idsBeside, listWorkspaces } from './workspaces.ts';

const { read } = drivePermission;

/** Where a caller may look in one company's drives: whole drives, folders with all inside them, single nodes. */
type Places = { anyId: number; drives: number[]; folders: number[]; nodes: number[]; isShared: boolean };

function placesOf({ db, viewer }: Visit, companyId: string): Places[] {
  const workspaces = listWorkspaces(db, companyId);
  const own: Places = { anyId: workspaces[0]?.id ?? 0, drives: [], folders: [], nodes: [], isShared: false };
  const isOpen = new Set<number>();
  for (const workspace of workspaces) {
    const root = viewer.rightsOn(workspace.root_id)!;
    if (!(root.childrenMask & read)) continue;
    own.drives.push(workspace.id);
    isOpen.add(workspace.id);
  }
  for (const [id, grant] of viewer.isAdministrator(companyId) ? [] : viewer.grantsIn(companyId)) {
    const rights = viewer.rightsOn(id);
    if (!rights || rights.isTrashed || !(rights.mask & read) || isOpen.has(rights.workspace.id)) continue;
    own.nodes.push(id);
    if (grant.inside & read) own.folders.push(id);
  }
  // Such a folder is found once, in its place among the own ones.
  const shared = [...viewer.sharedRoots()]
    .filter(([id, root]) => root.companyId === companyId && viewer.rightsOn(id)?.mask)
    .map(([id]) => id);
  // Each company has words of its own, which are looked for once, however many folders it shares.
  const others = [...Map.groupBy(shared, companyNumberOf).values()].map((folders): Places => ({
    anyId: folders[0]!,
    drives: [],
    folders,
    nodes: [],
    isShared: true
  }));
  return [own, ...others].filter(({ anyId }) => anyId > 0);
}

type Hit = {
  id: number;
  name: string;
  parent_id: number;
  workspace_id: number;
  mime_type: string;
  modified_at: string;
  weight: number;
  total: number;
  text: string;
  doc_type: DocumentKind | null;
  number: string | null;
  amount: number | null;
  currency: string | null;
  due_date: string | null;
  vendor: string | null;
  buyer: string | null;
  more: string | null;
};

const allowedSql = `
  (n.workspace_id IN (SELECT value FROM json_each(:drives)) AND n.parent_id NOT IN gone
    OR n.parent_id IN open OR n.id IN (SELECT value FROM json_each(:nodes)))`;

const down = (name: string, start: string) =>
  `${name} (id) AS (${start} UNION ALL SELECT n.id FROM ${name} JOIN drive_nodes n ON n.parent_id = ${name}.id AND n.is_file = 0)`;

const placesSql = `
  WITH RECURSIVE
    ${down(
      'gone',
      `SELECT trash_id FROM drive_workspaces WHERE id IN (SELECT value FROM json_each(:drives))
       UNION ALL SELECT purge_id FROM drive_workspaces WHERE id IN (SELECT value FROM json_each(:drives))`
    )},
    ${down('open', 'SELECT value FROM json_each(:folders)')}`;

const factsSql = `doc_type, number, amount, currency, due_date, vendor, buyer, more`;

/** First what is called so, then what has most of the words in its name, then the newest. */
function findByWords(db: Database, places: Places, words: string[], limit: number, within?: number[]) {
  const stems = words.map((word) => nameSortKey(stemsOf(word)[0]));
  const merits = [
    "(substr(n.sort_name, 1, length(:whole) + 1) IN (:whole, :whole || '.'))",
    ...stems.map((_, place) => `(instr(n.sort_name, :stem${place}) > 0)`)
  ];
  return db.all<Hit>(
    `${placesSql}, ${down('inside', 'SELECT value FROM json_each(:within)')}, hits AS MATERIALIZED (
       SELECT n.id, ${merits.join(' + ')} AS weight
       FROM drive_index CROSS JOIN drive_nodes n ON n.id = drive_index.rowid
       WHERE drive_index MATCH :match AND ${allowedSql}
         AND (:within IS NULL OR n.parent_id IN inside OR n.id IN (SELECT value FROM json_each(:within))))
     SELECT (SELECT count(*) FROM hits) AS total, weight, n.id, n.name, n.parent_id, n.workspace_id, n.mime_type,
       n.modified_at, coalesce(texts.text, '') AS text, ${factsSql}
     FROM (SELECT * FROM hits ORDER BY weight DESC, id DESC LIMIT :limit) JOIN drive_nodes n USING (id)
     LEFT JOIN drive_texts texts ON texts.node_id = n.id LEFT JOIN drive_facts facts ON facts.node_id = n.id`,
    {
      ...valuesOf(places),
      match: matchOf(places.anyId, words),
      within: within && JSON.stringify(within),
      whole: nameSortKey(words.join(' ')),
      limit,
      ...Object.fromEntries(stems.map((stem, place) => [`stem${place}`, stem]))
    }
  );
}

const valuesOf = ({ drives, folders, nodes }: Places) => ({
  drives: JSON.stringify(drives),
  folders: JSON.stringify(folders),
  nodes: JSON.stringify(nodes)
});

/** From the text as it was written, with its page; the index keeps only plain letters. */
function findPassage(text: string, stems: string[]) {
  const words = [...text.slice(0, 400_000).matchAll(/[\p{L}\p{N}]+/gu)];
  const word = words.find((candidate) =>
    wordsOf(candidate[0]).some((plain) => stems.some((stem) => plain.startsWith(stem)))
  );
  if (!word) return { page: null, snippet: [] };
  const end = word.index + word[0].length;
  const part = (from: number, to: number, is_match: boolean) => ({
    text: text.slice(from, to).replace(/\s+/g, ' '),
    is_match
  });
  return {
    page: text.includes('\f') ? text.slice(0, word.index).split('\f').length : null,
    snippet: [
      part(Math.max(0, word.index - 60), word.index, false),
      part(word.index, end, true),
      part(end, end + 90, false)
    ].filter(({ text: passage }) => passage)
  };
}

function toHit(visit: Visit, hit: Hit, isShared: boolean, words: string[]): DriveSearchHit {
  return {
    id: String(hit.id),
    name: hit.name,
    parent_id: hit.parent_id ? String(hit.parent_id) : null,
    workspace_id: String(hit.workspace_id),
    workspace: workspaceReference(findWorkspace(visit.db, hit.workspace_id)!),
    folder_names: wayTo(visit, visit.viewer.rightsOn(hit.id)!)
      .slice(0, -1)
      .map(({ name }) => name),
    mime_type: hit.mime_type,
    access_scope: isShared ? 'shared' : 'workspace',
    doc_type: hit.doc_type,
    amount: hit.amount,
    currency: hit.currency ?? '',
    invoice_number: hit.number ?? '',
    ...findPassage(hit.text, words.flatMap(stemsOf))
  };
}

const best = <Found extends { hit: Hit }>(found: Found[], limit: number) =>
  found
    .toSorted(
      (one, other) =>
        other.hit.weight - one.hit.weight || (one.hit.modified_at < other.hit.modified_at ? 1 : -1)
    )
    .slice(0, limit);

handle(searchDrive, (call) => findFiles(visitOf(call), call.company.id, call.query.q, call.query.limit ?? 6));

/** By words in their names and texts; everywhere, or only in some folders. */
export function findFiles(visit: Visit, companyId: string, text: string, limit: number, within?: number[]) {
  const { db } = visit;
  const words = wordsOf(text).slice(0, 8);
  const found = words.length
    ? placesOf(visit, companyId).map((places) => ({
        places,
        hits: findByWords(db, places, words, limit, within)
      }))
    : [];
  return {
    results: best(
      found.flatMap(({ places, hits }) => hits.map((hit) => ({ hit, isShared: places.isShared }))),
      limit
    ).map(({ hit, isShared }) => toHit(visit, hit, isShared, words)),
    total: found.reduce((sum, { hits }) => sum + (hits[0]?.total ?? 0), 0),
    mode: isTextRead(db, found[0]?.places.anyId) ? ('content' as const) : ('names' as const)
  };
}

/** Whether any text of the company is in the index; without files there is nothing to wait for. */
function isTextRead(db: Database, anyId: number | undefined) {
  if (!anyId) return true;
  const within = 'SELECT 1 FROM drive_texts WHERE node_id BETWEEN :first AND :last';
  const range = idsBeside(anyId);
  return Boolean(
    db.one(`${within} AND status <> 'processing' LIMIT 1`, range) ?? !db.one(`${within} LIMIT 1`, range)
  );
}

// ---- Questions

const columns: Record<string, string> = {
  doc_type: 'doc_type',
  doc_date: 'doc_date',
  due_date: 'due_date',
  end_date: "(more ->> 'end_date')",
  amount: 'amount',
  currency: 'currency'
};
const orders: Record<string, string> = {
  '-doc_date': 'doc_date DESC',
  doc_date: 'doc_date',
  '-amount': 'amount DESC',
  amount: 'amount',
  due_date: 'due_date'
};

function findByFacts(db: Database, places: Places, conditions: Condition[], words: string[], sort: string) {
  const tests = conditions.map(({ field, op }, place) => {
    const column = columns[field]!;
    if (op === 'in') return `${column} IN (SELECT value FROM json_each(:value${place}))`;
    return `${column} ${op} :value${place} AND ${column} <> ''`;
  });
  const match = words.length
    ? 'n.id IN (SELECT rowid FROM drive_index WHERE drive_index MATCH :match)'
    : 'true';
  return db.all<Hit>(
    `${placesSql}
     SELECT count(*) OVER () AS total, 0 AS weight, n.id, n.name, n.parent_id, n.workspace_id, n.mime_type, n.modified_at,
       coalesce(texts.text, '') AS text, ${factsSql}
     FROM drive_facts facts JOIN drive_nodes n ON n.id = facts.node_id LEFT JOIN drive_texts texts ON texts.node_id = n.id
     WHERE facts.node_id BETWEEN :first AND :last AND ${[match, ...tests].join(' AND ')} AND ${allowedSql}
     ORDER BY ${orders[sort] ?? 'doc_date DESC'}, n.id DESC LIMIT 25`,
    {
      ...valuesOf(places),
      ...idsBeside(places.anyId),
      ...(words.length && { match: matchOf(places.anyId, words) }),
      ...Object.fromEntries(
        conditions.map(({ value }, place) => [
          `value${place}`,
          Array.isArray(value) ? JSON.stringify(value) : value
        ])
      )
    }
  );
}

handle(askDrive, (call) => answerQuestion(visitOf(call), call.company.id, call.body.query));

/** What a company's files say to a question asked in plain words. */
export function answerQuestion(visit: Visit, companyId: string, query: string): Answer<typeof askDrive> {
  const { db } = visit;
  const question = readQuestion(query, visit.now);
  const typed = foldText(query).split(/\s+/).filter(Boolean);
  const places = placesOf(visit, companyId);
  const ask = (conditions: Condition[], words: string[]) =>
    places.flatMap((place) => {
      const hits = conditions.length
        ? findByFacts(db, place, conditions, words, question.sort)
        : findByWords(db, place, words, 25);
      return hits.map((hit) => ({ hit, isShared: place.isShared }));
    });
  let { conditions, words } = question;
  const loosened = question.isAboutPayment ? ['payment'] : [];
  let found = conditions.length || words.length ? ask(conditions, words) : [];
  // The kind of the document, the first condition, counts more than the words that it may hold, and these more than a
  // date or an amount. What alone is left is never dropped: else everything would be found.
  while (found.length === 0 && conditions.length > 0) {
    const { field } = conditions.at(-1)!;
    const dropsWords = words.length > 0 && conditions[0]!.field === 'doc_type';
    const others = conditions.filter((condition) => condition.field !== field);
    if (!dropsWords && others.length + words.length === 0) break;
    loosened.push(dropsWords ? 'words' : field);
    if (dropsWords) words = [];
    else conditions = others;
    found = ask(conditions, words);
  }
  const totals = new Map(found.map(({ hit }) => [companyNumberOf(hit.id), hit.total]));
  return {
    results: found.slice(0, 25).map(({ hit, isShared }) => {
      const { parties = [] } = JSON.parse(hit.more ?? '{}') as { parties?: string[] };
      return {
        ...toHit(visit, hit, isShared, words),
        due_date: hit.due_date ?? '',
        vendor: hit.vendor ?? '',
        buyer: hit.buyer ?? '',
        parties,
        // A contract that is called so was found by the word, too.
        is_semantic: words.length === 0 && !typed.some((word) => foldText(hit.name).includes(word))
      };
    }),
    total: [...totals.values()].reduce((sum, total) => sum + total, 0),
    parsed: { filter: question.filter, sort: question.sort, words: question.words.join(' ') },
    loosened: [...new Set(loosened)]
  };
}

handle(getNodeInsights, (call) => {
  const { row } = findNode(visitOf(call), call.params.nodeId);
  if (!row.is_file) throw notFound('This document');
  return readInsights(call.db, row.id);
});

export function readInsights(db: Database, nodeId: number): DocumentInsights {
  const text = db.one<{ status: TextStatus }>('SELECT status FROM drive_texts WHERE node_id = :nodeId', {
    nodeId
  });
  const facts = db.one<{ facts: string; more: string }>(
    `SELECT more, json_object('doc_type', doc_type, 'invoice_number', number, 'amount', amount, 'currency', currency,
       'doc_date', doc_date, 'due_date', due_date, 'vendor', vendor, 'buyer', buyer) AS facts
     FROM drive_facts WHERE node_id = :nodeId`,
    { nodeId }
  );
  return {
    status: text?.status ?? 'unsupported',
    extracted: JSON.parse(facts?.facts ?? '{}') as Record<string, unknown>,
    extracted_data: JSON.parse(facts?.more ?? '{}') as Record<string, unknown>
  };
}
