import {
  getUserReport,
  listUserReports,
  reportsPerPage,
  settleReport,
  type ReportView,
  type UserReport,
  type UserReportRow
} from '#contract/admin-reports.ts';
import { sendErrorReport } from '#contract/user.ts';
import { personSql } from '../../core/access.ts';
import { hideSecrets } from '../../core/audit.ts';
import { Conditions } from '../../core/conditions.ts';
import { defineStep, type Database } from '../../core/database.ts';
import { handle, serviceBase } from '../../core/handle.ts';
import { notFound } from '../../core/refusal.ts';

defineStep(
  '2027-01-01 reports: operators resolve what people have reported',
  `ALTER TABLE error_reports ADD COLUMN resolved_at TEXT;
   ALTER TABLE error_reports ADD COLUMN resolver_id TEXT;
   CREATE INDEX error_reports_sent ON error_reports (at) WHERE description IS NOT NULL;
   CREATE INDEX error_reports_alike ON error_reports (fingerprint);`
);

handle(sendErrorReport, ({ db, body }) => {
  const description = hideSecrets(body.description);
  if (db.update('error_reports', body.report_id, { description }) === 0) throw notFound('This report');
});

/** The service keeps a report of each failure; the others nobody has sent. */
const isSent = 'r.description IS NOT NULL';
const isOpen = `${isSent} AND r.resolved_at IS NULL`;
const tests: Record<ReportView, string> = {
  open: isOpen,
  resolved: `${isSent} AND r.resolved_at IS NOT NULL`,
  all: isSent
};
const joined = `error_reports r LEFT JOIN users u ON u.id = r.user_id LEFT JOIN companies c ON c.id = r.company_id`;
const columns = `r.id, r.at, r.description, r.method, r.path, r.resolved_at, coalesce(c.name, '') AS company_name,
  ${personSql('u')} AS user_name`;

const count = (db: Database, from: string, values = {}) =>
  db.one<{ count: number }>(`SELECT count(*) AS count FROM ${from}`, values)!.count;

handle(listUserReports, ({ db, query: { view, search, page = 1 } }) => {
  const wanted = new Conditions()
    .add(tests[view])
    .addText(search, [
      ...['r.description', 'r.path', 'r.request_id', 'c.name', 'u.username', 'u.email'],
      "u.first_name || ' ' || u.last_name"
    ]);
  const from = `${joined} WHERE ${wanted.sql}`;
  return {
    items: db
      .all<UserReportRow>(
        `SELECT ${columns} FROM ${from} ORDER BY r.at DESC, r.id LIMIT :limit OFFSET :skipped`,
        { ...wanted.values, limit: reportsPerPage, skipped: (page - 1) * reportsPerPage }
      )
      .map(show),
    total: count(db, from, wanted.values),
    open_count: count(db, `error_reports r WHERE ${isOpen}`)
  };
});

const show = <Row extends UserReportRow>(row: Row) => ({
  ...row,
  path: row.path.startsWith(serviceBase) ? row.path.slice(serviceBase.length) : row.path
});

function findReport(db: Database, id: string): UserReport {
  type Row = Omit<UserReport, 'failure_count' | 'resolver_name'> & {
    fingerprint: string;
    resolver_name: string;
  };
  const row = db.one<Row>(
    `SELECT ${columns}, u.id AS user_id, c.id AS company_id, r.request_id, r.stack, r.fingerprint,
       ${personSql('resolvers')} AS resolver_name
     FROM ${joined} LEFT JOIN users resolvers ON resolvers.id = r.resolver_id WHERE ${isSent} AND r.id = :id`,
    { id }
  );
  if (!row) throw notFound('This report');
  const { fingerprint, resolver_name: resolver, ...report } = row;
  return {
    ...show(report),
    failure_count: count(db, 'error_reports WHERE fingerprint = :fingerprint', { fingerprint }),
    ...(resolver && { resolver_name: resolver })
  };
}

handle(getUserReport, ({ db, params }) => findReport(db, params.reportId));

handle(settleReport, ({ db, user, params, body, now }) => {
  const report = findReport(db, params.reportId);
  if (body.is_resolved === (report.resolved_at !== null)) return report;
  db.update('error_reports', report.id, {
    resolved_at: body.is_resolved ? now : null,
    resolver_id: body.is_resolved ? user.id : null
  });
  return findReport(db, report.id);
});
