import { parseDate } from '@internationalized/date';
import { v7 as newId } from 'uuid';
import {
  listDeadlines,
  reminderDays,
  setDeadlineReminders,
  setDeadlineState,
  type DeadlineState,
  type DocumentDeadline
} from '#contract/deadlines.ts';
import { isTold, type CompanyAccess, type User } from '../../core/access.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { during, emit } from '../../core/events.ts';
import { handle } from '../../core/handle.ts';
import { defineJob, type Period } from '../../core/jobs.ts';
import { mergeList } from '../../core/merge-list.ts';
import { onceForEach } from '../../core/pieces.ts';
import { notFound } from '../../core/refusal.ts';
import { visitOf } from '../../drive/nodes.ts';
import { Viewer } from '../../drive/rights.ts';
import { companyOfId } from '../../drive/workspaces.ts';
import { notifyOn } from '../../notifications/notify.ts';
import { membersOf } from '../../notifications/receivers.ts';
import { seenFiles, seesFile } from '../documents.ts';
import './tables.ts';

declare module '../../core/events.ts' {
  interface EventMap {
    /** The date of an open deadline is so many days away. */
    'deadline.near': { companyId: string; deadlineId: string; days: number };
  }
}

type Row = Pick<DocumentDeadline, 'id' | 'kind' | 'title' | 'date' | 'state' | 'registry_year'> & {
  company_id: string;
  entry_id: string | null;
  /** The file in which it was read. */
  own_node_id: number | null;
  node_id: number | null;
  node_name: string | null;
  document_id: string | null;
  registry_number: number | null;
  reminders: string;
};

const deadlinesSql = `
  SELECT deadlines.id, deadlines.company_id, kind, deadlines.date, state, reminders, deadlines.entry_id,
    coalesce(entries.sadrzaj, '') AS title, entries.year AS registry_year, entries.redni_broj AS registry_number,
    deadlines.node_id AS own_node_id, nodes.id AS node_id, nodes.name AS node_name,
    nodes.document_id
  FROM document_deadlines deadlines LEFT JOIN registry_entries entries ON entries.id = deadlines.entry_id
  LEFT JOIN archive_documents documents ON documents.id = entries.document_id
  LEFT JOIN drive_nodes nodes ON nodes.id = coalesce(deadlines.node_id, drive_node_id, documents.node_id)`;

const show = (row: Row, seesFile: boolean): DocumentDeadline => ({
  id: row.id,
  kind: row.kind,
  title: row.title,
  date: row.date,
  state: row.state,
  node_id: seesFile && row.node_id ? String(row.node_id) : null,
  ...(seesFile && row.node_name !== null && { node_name: row.node_name }),
  document_id: seesFile ? row.document_id : null,
  registry_year: row.registry_year,
  registry_number: row.registry_number ? `${row.registry_number}/${row.registry_year}` : '',
  reminders: JSON.parse(row.reminders) as DocumentDeadline['reminders']
});

/** Who was given the archive alone doesn't learn what else lies in the drives. */
const isMeant = (company: CompanyAccess, row: Row) =>
  row.document_id !== null || isTold(company, 'drive:read');

const perPart = 50;
/** An index has them so. */
const inOrder = `deadlines.state <> 'open', iif(deadlines.state = 'open', deadlines.date, ''), deadlines.date DESC, deadlines.id`;

handle(listDeadlines, (call) => {
  const { db, company, query } = call;
  const { viewer } = visitOf(call);
  const deadlines: DocumentDeadline[] = [];
  let start = Number(query.from ?? 0);
  // What the caller may not see leaves gaps, which the next rows fill: ever more of them, for who sees hardly any.
  for (let most = perPart; ; most *= 4) {
    const rows = db.all<Row>(
      `${deadlinesSql} WHERE deadlines.rowid IN (
         SELECT rowid FROM document_deadlines deadlines
         WHERE company_id = :companyId ${query.state ? 'AND state = :state' : ''}
         ORDER BY ${inOrder} LIMIT :most OFFSET :start
       ) ORDER BY ${inOrder}`,
      { companyId: company.id, most, start, ...(query.state && { state: query.state }) }
    );
    const seen = seenFiles(
      db,
      viewer,
      rows.map((row) => row.node_id)
    );
    for (const row of rows) {
      start += 1;
      const sees = seen.has(row.node_id) && isMeant(company, row);
      if (row.own_node_id === null || sees) deadlines.push(show(row, sees));
      if (deadlines.length === perPart) return { deadlines, next: String(start) };
    }
    if (rows.length < most) return { deadlines, next: null };
  }
});

/** Open ones until that day, as far as the caller sees them. */
export function countDueDeadlines(call: Parameters<typeof visitOf>[0], companyId: string, until: string) {
  const due = call.db.all<{ node_id: number | null }>(
    `SELECT node_id FROM document_deadlines
     WHERE company_id = :companyId AND state = 'open' AND date <= :until`,
    { companyId, until }
  );
  const ids = due.map(({ node_id: nodeId }) => nodeId);
  const seen = seenFiles(call.db, visitOf(call).viewer, ids);
  return ids.filter((nodeId) => nodeId === null || seen.has(nodeId)).length;
}

handle(setDeadlineState, (call) => {
  const { db, body, now } = call;
  const row = findDeadline(call);
  db.update('document_deadlines', row.id, { state: body.state });
  if (row.entry_id && body.state !== 'dismissed') {
    const resolved = body.state === 'completed' ? dayOf(now) : '';
    db.run(
      `UPDATE registry_entries SET datum_razresenja = :resolved, version = version + 1
       WHERE id = :id AND (datum_razresenja = '') = (:resolved <> '')`,
      { id: row.entry_id, resolved }
    );
  }
  return showAgain(call);
});

handle(setDeadlineReminders, (call) => {
  const row = findDeadline(call);
  const stored = JSON.parse(row.reminders) as DocumentDeadline['reminders'];
  const wanted = mergeList(stored, call.body.reminders, call.body.known);
  const reminders = reminderDays.filter((days) => wanted.includes(days));
  call.db.update('document_deadlines', row.id, { reminders: JSON.stringify(reminders) });
  return showAgain(call);
});

type Asking = Parameters<typeof visitOf>[0] & { company: CompanyAccess; params: { deadlineId: string } };

function findDeadline(call: Asking) {
  const row = call.db.one<Row>(
    `${deadlinesSql} WHERE deadlines.id = :id AND deadlines.company_id = :companyId`,
    {
      id: call.params.deadlineId,
      companyId: call.company.id
    }
  );
  if (!row || (row.own_node_id !== null && !seesFileOf(call, row))) throw notFound('This deadline');
  return row;
}

const seesFileOf = (call: Asking, row: Row) =>
  seesFile(visitOf(call).viewer, row.node_id) && isMeant(call.company, row);

function showAgain(call: Asking) {
  const row = findDeadline(call);
  return show(row, seesFileOf(call, row));
}

// ---- Where deadlines come from

type Entry = { id: string; company_id: string; rok_izvrsenja: string; datum_razresenja: string };

during('registry.entry-saved', (db, { entryId }) => {
  const entry = db.one<Entry>(
    'SELECT id, company_id, rok_izvrsenja, datum_razresenja FROM registry_entries WHERE id = :entryId',
    { entryId }
  )!;
  const { rok_izvrsenja: date, datum_razresenja: resolved } = entry;
  const known = db.one<{ id: string; date: string; state: DeadlineState }>(
    'SELECT id, date, state FROM document_deadlines WHERE entry_id = :entryId',
    { entryId }
  );
  if (!date) {
    db.run('DELETE FROM document_deadlines WHERE entry_id = :entryId', { entryId });
  } else if (known) {
    const isDismissed = known.state === 'dismissed' && known.date === date;
    db.update('document_deadlines', known.id, {
      date,
      state: resolved ? 'completed' : isDismissed ? 'dismissed' : 'open'
    });
  } else if (!resolved) {
    db.insert('document_deadlines', {
      id: newId(),
      company_id: entry.company_id,
      kind: 'registry',
      date,
      entry_id: entryId
    });
  }
});

during('file.read', (db, { nodeId }) => {
  const facts = db.one<{ payment: string; expiry: string }>(
    `SELECT due_date AS payment, json_extract(more, '$.end_date') AS expiry FROM drive_facts WHERE node_id = :nodeId`,
    { nodeId }
  );
  for (const kind of ['payment', 'expiry'] as const) followFile(db, nodeId, kind, facts?.[kind] ?? '');
});

/** A new version of a file may say another date, or none. What a person has settled stays so. */
function followFile(db: Database, nodeId: number, kind: 'payment' | 'expiry', date: string) {
  const file = { nodeId, kind };
  db.run(
    `DELETE FROM document_deadlines WHERE node_id = :nodeId AND kind = :kind AND state = 'open' AND date <> :date`,
    { ...file, date }
  );
  const companyId = companyOfId(db, nodeId);
  if (date < dayOf(new Date().toISOString()) || !companyId) return;
  // The same file often lies in the archive and in a folder.
  const isKnown = db.one(
    `SELECT 1 FROM document_deadlines WHERE node_id = :nodeId AND kind = :kind
     UNION ALL
     SELECT 1 FROM document_deadlines JOIN drive_nodes nodes ON nodes.id = node_id
     WHERE company_id = :companyId AND date = :date AND kind = :kind
       AND name = (SELECT name FROM drive_nodes WHERE id = :nodeId)`,
    { ...file, companyId, date }
  );
  if (isKnown) return;
  db.insert('document_deadlines', { id: newId(), company_id: companyId, kind, date, node_id: nodeId });
}

// ---- Reminders

const later = (day: string, days: number) => parseDate(day).add({ days }).toString();

/** Which deadlines have come near since the last time; what passed while nobody looked stays unsaid. */
function listNear(db: Database, { since, until }: Period) {
  const [from, today] = [dayOf(since), dayOf(until)];
  const near = new Map<string, { id: string; companyId: string; days: number }>();
  for (const days of reminderDays) {
    const found = db.all<{ id: string; company_id: string; date: string }>(
      `SELECT id, company_id, date FROM document_deadlines
       WHERE state = 'open' AND date > :from AND date <= :to AND date >= :today
         AND :days IN (SELECT value FROM json_each(reminders))`,
      { from: later(from, days), to: later(today, days), today, days }
    );
    for (const { id, company_id: companyId, date } of found)
      near.set(id, { id, companyId, days: parseDate(date).compare(parseDate(today)) });
  }
  return [...near.values()];
}

defineJob<Period>(
  'DEADLINE_REMINDERS',
  (job, period) => {
    const { db } = job.service;
    return onceForEach(job, period, listNear(db, period), ({ id: deadlineId, ...near }) =>
      emit(db, 'deadline.near', { deadlineId, ...near })
    );
  },
  { clock: '0 8 * * *', atOnce: 1, canStop: false, title: 'notifications.jobs.deadlineReminders' }
);

const findRow = (db: Database, id: string) =>
  db.one<Row>(`${deadlinesSql} WHERE deadlines.id = :id`, { id })!;

/** A file's name is only for those who may see the file. */
function mayHear(db: Database, userId: string, nodeId: number) {
  const user = db.one<User>(
    'SELECT id, username, email, first_name, last_name, type FROM users WHERE id = :userId',
    { userId }
  )!;
  const viewer = new Viewer(db, { kind: 'person', user, sessionId: '' }, new Date().toISOString());
  return seesFile(viewer, nodeId);
}

notifyOn('deadline.near', {
  type: 'deadline_near',
  category: 'deadlines',
  title: 'features.deadlines.notice',
  company: ({ companyId }) => companyId,
  receivers: ({ companyId, deadlineId }, db) => {
    const { own_node_id: nodeId } = findRow(db, deadlineId);
    const people = membersOf(db, companyId, { mayDo: ['archive-document'] });
    return nodeId === null ? people : people.filter((userId) => mayHear(db, userId, nodeId));
  },
  groupKey: ({ deadlineId }) => `deadline:${deadlineId}`,
  content: ({ deadlineId, days }, db) => {
    const { title, own_node_id: ownFile, node_name: file } = findRow(db, deadlineId);
    return {
      subtitle: title || (ownFile === null ? '' : (file ?? '')),
      values: { days },
      data: { path: '/company/deadlines' }
    };
  }
});
