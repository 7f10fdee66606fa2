import { Readable } from 'node:stream';
import { exportAuditLog, listAuditLog, type AuditEntry } from '#contract/audit.ts';
import { csvHead, csvLines, type CsvColumn } from '#domain/csv.ts';
import { languageOf, type Language } from '../account/mails.ts';
import type { Database } from '../core/database.ts';
import { FileAnswer, handle } from '../core/handle.ts';
import { actionOf, callsOf } from './actions.ts';
import { likeText, readPage, searchIn } from './pages.ts';

type Row = {
  id: string;
  at: string;
  user_id: string | null;
  username: string;
  action: string;
  path: string;
  details: string;
  ip: string | null;
  user_agent: string | null;
};

handle(listAuditLog, ({ db, company, query }) => {
  const { action, user_id: userId, search } = query;
  const conditions = [
    'company_id = :companyId',
    ...(userId ? ['user_id = :userId'] : []),
    ...(action ? ['action IN (SELECT value FROM json_each(:calls))'] : []),
    ...(search?.trim() ? [searchIn('path', 'details', 'username')] : [])
  ];
  const values = {
    companyId: company.id,
    ...(userId && { userId }),
    ...(action && { calls: JSON.stringify(callsOf(action)) }),
    ...(search?.trim() && { search: likeText(search) })
  };
  const page = readPage<Row>(db, { table: 'audit_log', conditions, values }, query);
  return { ...page, data: page.data.map(toEntry) };
});

/** The newest entries, for whoever only wants to know what has happened lately. */
export function lastEntries(db: Database, companyId: string, count: number) {
  const wanted = { table: 'audit_log', conditions: ['company_id = :companyId'], values: { companyId } };
  return readPage<Row>(db, wanted, { per_page: count }).data.map(toEntry);
}

const toEntry = ({ id, at, user_id, username, action, path, details, ip, user_agent }: Row): AuditEntry => ({
  id,
  at,
  user_id: user_id ?? '',
  username,
  action: actionOf(action),
  path,
  details: JSON.parse(details) as unknown,
  ip: ip ?? '',
  user_agent: user_agent ?? ''
});

const headings: Record<Language, string[]> = {
  sr: ['Vreme', 'Korisnik', 'Radnja', 'Adresa', 'Podaci', 'IP adresa', 'Pregledač'],
  en: ['Time', 'User', 'Action', 'Address', 'Data', 'IP address', 'Browser'],
  de: ['Zeit', 'Benutzer', 'Aktion', 'Adresse', 'Daten', 'IP-Adresse', 'Browser'],
  sl: ['Čas', 'Uporabnik', 'Dejanje', 'Naslov', 'Podatki', 'Naslov IP', 'Brskalnik']
};
const values: CsvColumn<Row>['value'][] = [
  ({ at }) => at,
  ({ username }) => username,
  ({ action }) => action,
  ({ path }) => path,
  ({ details }) => details,
  ({ ip }) => ip,
  ({ user_agent: browser }) => browser
];

handle(exportAuditLog, ({ db, company, user, now }) => {
  const labels = headings[languageOf(db, user.id)];
  const columns = values.map((value, place) => ({ label: labels[place]!, value }));
  const table = Readable.from(writeLog(db, company.id, columns));
  return new FileAnswer(`audit-logs-${now}.csv`, 'text/csv; charset=utf-8', table);
});

/** In pieces: after years the log is larger than what one answer should hold in memory. */
function* writeLog(db: Database, companyId: string, columns: CsvColumn<Row>[]) {
  yield csvHead(columns);
  let last = { at: '', id: '' };
  for (;;) {
    const rows = db.all<Row>(
      `SELECT log.*, coalesce(username, '') AS username
       FROM audit_log AS log LEFT JOIN users ON users.id = log.user_id
       WHERE company_id = :companyId AND (at, log.id) > (:at, :id) ORDER BY at, log.id LIMIT 1000`,
      { companyId, ...last }
    );
    if (rows.length === 0) return;
    yield csvLines(rows, columns);
    last = { at: rows.at(-1)!.at, id: rows.at(-1)!.id };
  }
}
