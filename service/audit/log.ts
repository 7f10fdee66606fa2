import { Readable } from 'node:stream';
import { setImmediate as othersFirst } from 'node:timers/promises';
import { exportAuditLog, listAuditLog, type AuditEntry } from '#contract/audit.ts';
import type { Language } from '#contract/shapes.ts';
import { readDeed } from '#domain/audit-deed.ts';
import { foldText } from '#domain/search-text.ts';
import { csvHead, csvLines, type CsvColumn } from '#domain/csv.ts';
import auditLogs from '../../interface/messages/auditLogs.json' with { type: 'json' };
import logActions from '../../interface/messages/logActions.json' with { type: 'json' };
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { localTimeOf } from '../core/days.ts';
import { FileAnswer, handle } from '../core/handle.ts';
import { languageOf } from '../core/language.ts';
import { actionOf, callsOf } from './actions.ts';
import { namesFor, type Reader } from './names.ts';
import { actorSql, readPage, searchSql } from './pages.ts';

type Row = {
  id: string;
  at: string;
  user_id: string | null;
  username: string;
  action: string;
  path: string;
  subject: string;
  details: string;
  ip: string | null;
  user_agent: string | null;
};

handle(listAuditLog, (call) => {
  const { db, company, query } = call;
  const { action, user_id: userId } = query;
  const search = foldText(query.search ?? '');
  const names = namesFor(call);
  const wanted = new Conditions({ companyId: company.id, ...(search && { ...names.values, search }) })
    .add('company_id = :companyId')
    .add('user_id = ?', userId)
    .add('action IN (SELECT value FROM json_each(?))', action && JSON.stringify(callsOf(action)))
    .add(`(instr(lower(path), :search) > 0 OR ${searchSql('audit_log', names.sql)})`, search !== '');
  const page = readPage<Row>(db, 'audit_log', wanted, query);
  return { ...page, data: withNames(db, page.data, names).map(toEntry) };
});

/** The newest entries, for whoever only wants to know what has happened lately. */
export function lastEntries(reader: Reader, count: number) {
  const { db, company } = reader;
  const wanted = new Conditions().add('company_id = ?', company.id);
  const { data } = readPage<Row>(db, 'audit_log', wanted, { per_page: count });
  return withNames(db, data, namesFor(reader)).map(toEntry);
}

/** The rows as their reader may see them. */
function withNames(db: Database, rows: Row[], { sql, values }: ReturnType<typeof namesFor>) {
  const ids = JSON.stringify(rows.map(({ id }) => id));
  const told = db.all<{ id: string }>(
    `SELECT id FROM audit_log AS log WHERE id IN (SELECT value FROM json_each(:ids)) AND ${sql}`,
    { ...values, ids }
  );
  const isTold = new Set(told.map(({ id }) => id));
  return rows.map((row) => (isTold.has(row.id) ? row : { ...row, subject: '', details: 'null' }));
}

const toEntry = (row: Row): AuditEntry => ({
  id: row.id,
  at: row.at,
  user_id: row.user_id ?? '',
  username: row.username,
  action: actionOf(row.action),
  path: row.path,
  subject: row.subject,
  details: JSON.parse(row.details) as unknown,
  ip: row.ip ?? '',
  user_agent: row.user_agent ?? ''
});

/** The list as a table, in the words that it has on the screen. */
function columnsIn(language: Language): CsvColumn<Row>[] {
  const { subjects } = auditLogs;
  return [
    { label: auditLogs.time[language], value: ({ at }) => localTimeOf(at) },
    { label: auditLogs.user[language], value: (row) => row.username || auditLogs.machine[language] },
    { label: auditLogs.action[language], value: ({ action }) => logActions[actionOf(action)][language] },
    {
      label: auditLogs.subject[language],
      value: (row) => {
        const { kind, name } = readDeed(toEntry(row));
        return [kind ? subjects[kind][language] : row.path, name].filter(Boolean).join(': ');
      }
    },
    { label: auditLogs.ip[language], value: ({ ip }) => ip },
    { label: auditLogs.browser[language], value: ({ user_agent: browser }) => browser }
  ];
}

handle(exportAuditLog, (call) => {
  const { db, user, now } = call;
  const language = languageOf(db, user.id);
  const table = Readable.from(writeLog(call, columnsIn(language), language));
  return new FileAnswer(`audit-logs-${now}.csv`, 'text/csv; charset=utf-8', table);
});

/** In pieces: after years the log is larger than what one answer should hold in memory. */
async function* writeLog(reader: Reader, columns: CsvColumn<Row>[], language: Language) {
  const { db, company } = reader;
  const names = namesFor(reader);
  yield csvHead(columns, language);
  let last = { at: '', id: '' };
  for (;;) {
    const rows = db.all<Row>(
      `SELECT log.*, ${actorSql} AS username FROM audit_log AS log
       WHERE company_id = :companyId AND (at, id) > (:at, :id) ORDER BY at, id LIMIT 200`,
      { companyId: company.id, ...last }
    );
    if (rows.length === 0) return;
    yield csvLines(withNames(db, rows, names), columns, language);
    await othersFirst();
    last = { at: rows.at(-1)!.at, id: rows.at(-1)!.id };
  }
}
