import { v7 as newId } from 'uuid';
import type { SecurityAction } from '#contract/audit.ts';
import { foldText } from '#domain/search-text.ts';
import { folded } from '../core/conditions.ts';
import { defineStep, defineTables } from '../core/database.ts';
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

defineStep(
  '2027-01-17 account: security events are searched in plain letters',
  `ALTER TABLE security_events ADD COLUMN search_text TEXT NOT NULL DEFAULT '';
   UPDATE security_events SET search_text = ${folded("subject || ' ' || details || ' ' || ip")};`
);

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
  const said = JSON.stringify(details);
  for (const { id } of companies) {
    db.insert('security_events', {
      id: newId(),
      at: now,
      company_id: id,
      user_id: userId,
      action,
      subject,
      details: said,
      search_text: foldText(`${subject} ${said} ${device.ip}`),
      ip: device.ip,
      user_agent: device.userAgent
    });
  }
}
