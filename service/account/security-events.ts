import { v7 as newId } from 'uuid';
import type { SecurityAction } from '#contract/audit.ts';
import { defineTables } from '../core/database.ts';
import type { CallContext } from '../core/handle.ts';

defineTables('security-events', [
  `CREATE TABLE security_events (
     id TEXT PRIMARY KEY, at TEXT NOT NULL,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     user_id TEXT NOT NULL, action TEXT NOT NULL, subject TEXT NOT NULL, details TEXT NOT NULL,
     ip TEXT NOT NULL, user_agent TEXT NOT NULL
   );
   CREATE INDEX security_events_by_company ON security_events (company_id, at);`
]);

type About = {
  /** The account: who acted, or whose door somebody stood at. */
  userId: string;
  /** Without it the event concerns all companies where the account works. */
  companyId?: string;
  subject?: string;
  details?: Record<string, unknown>;
};

/** Keeps what a company's administrators want to see when they ask who came in, and who let him. */
export function keepSecurityEvent(
  { db, now, device }: Pick<CallContext, 'db' | 'now' | 'device'>,
  action: SecurityAction,
  { userId, companyId, subject = '', details = {} }: About
) {
  const companies = companyId
    ? [{ id: companyId }]
    : db.all<{ id: string }>('SELECT company_id AS id FROM members WHERE user_id = :userId', { userId });
  for (const { id } of companies) {
    db.insert('security_events', {
      id: newId(),
      at: now,
      company_id: id,
      user_id: userId,
      action,
      subject,
      details: JSON.stringify(details),
      ip: device.ip,
      user_agent: device.userAgent
    });
  }
}
