import { v7 as newId } from 'uuid';
import type { Database } from './database.ts';

export type AuditEntry = {
  companyId: string | null;
  userId: string | null;
  sessionId: string | null;
  /** Method and address pattern, "PUT /drive/nodes/:nodeId/rename". */
  action: string;
  path: string;
  details: unknown;
  ip: string | null;
  userAgent: string | null;
};

const secretNames =
  /passw|secret|token|credential|authorization|cookie|api_?key|private_?key|recovery|^code$|^otp$|challenge/i;

export function writeAudit(db: Database, entry: AuditEntry, at: string) {
  db.insert('audit_log', {
    id: newId(),
    at,
    company_id: entry.companyId,
    user_id: entry.userId,
    session_id: entry.sessionId,
    action: entry.action,
    path: entry.path,
    details: JSON.stringify(withoutSecrets(entry.details) ?? null),
    ip: entry.ip,
    user_agent: entry.userAgent
  });
}

/** A copy for the log: secrets fall out by their names, and long texts are cut. */
export function withoutSecrets(value: unknown): unknown {
  if (typeof value === 'string') return value.length > 500 ? `${value.slice(0, 500)}…` : value;
  if (Array.isArray(value)) return value.map(withoutSecrets);
  if (!value || typeof value !== 'object') return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([name]) => !secretNames.test(name))
      .map(([name, inner]) => [name, withoutSecrets(inner)])
  );
}

/** The address for the log, with the names of secret parts in place of their values. */
export function loggedPath(
  pattern: string,
  params: Record<string, string>,
  secretParams: readonly string[] = []
) {
  return pattern.replace(/:([A-Za-z]+)/g, (whole, name: string) =>
    secretParams.includes(name) || secretNames.test(name) ? whole : encodeURIComponent(params[name] ?? '')
  );
}
