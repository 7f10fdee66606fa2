import { Readable } from 'node:stream';
import { exportAuditLog, listAuditLog, type AuditEntry } from '#contract/audit.ts';
import type { Language } from '#contract/shapes.ts';
import { readDeed } from '#domain/audit-deed.ts';
import { csvHead, csvLines, type CsvColumn } from '#domain/csv.ts';
import auditLogs from '../../interface/messages/auditLogs.json' with { type: 'json' };
import logActions from '../../interface/messages/logActions.json' with { type: 'json' };
import { personSql } from '../core/access.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { localTimeOf } from '../core/days.ts';
import { FileAnswer, handle } from '../core/handle.ts';
import { languageOf } from '../core/language.ts';
import { actionOf, callsOf } from './actions.ts';
import { readPage } from './pages.ts';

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

handle(listAuditLog, ({ db, company, query }) => {
  const { action, user_id: userId, search } = query;
  const wanted = new Conditions()
    .add('company_id = ?', company.id)
    .add('user_id = ?', userId)
    .add('action IN (SELECT value FROM json_each(?))', action && JSON.stringify(callsOf(action)))
    .addText(search, ['path', 'subject', 'details', personSql()]);
  const page = readPage<Row>(db, 'audit_log', wanted, query);
  return { ...page, data: page.data.map(toEntry) };
});

/** The newest entries, for whoever only wants to know what has happened lately. */
export function lastEntries(db: Database, companyId: string, count: number) {
  const wanted = new Conditions().add('company_id = ?', companyId);
  return readPage<Row>(db, 'audit_log', wanted, { per_page: count }).data.map(toEntry);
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

handle(exportAuditLog, ({ db, company, user, now }) => {
  const language = languageOf(db, user.id);
  const table = Readable.from(writeLog(db, company.id, columnsIn(language), language));
  return new FileAnswer(`audit-logs-${now}.csv`, 'text/csv; charset=utf-8', table);
});

/** In pieces: after years the log is larger than what one answer should hold in memory. */
function* writeLog(db: Database, companyId: string, columns: CsvColumn<Row>[], language: Language) {
  yield csvHead(columns, language);
  let last = { at: '', id: '' };
  for (;;) {
    const rows = db.all<Row>(
      `SELECT log.*, ${personSql()} AS username
       FROM audit_log AS log LEFT JOIN users ON users.id = log.user_id
       WHERE company_id = :companyId AND (at, log.id) > (:at, :id) ORDER BY at, log.id LIMIT 1000`,
      { companyId, ...last }
    );
    if (rows.length === 0) return;
    yield csvLines(rows, columns, language);
    last = { at: rows.at(-1)!.at, id: rows.at(-1)!.id };
  }
}
