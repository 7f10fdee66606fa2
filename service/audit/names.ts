import type { Endpoint } from '#contract/endpoint.ts';
import { mayChooseRecipients } from '../automations/workflows.ts';
import { isTold, userIdOf, type Caller, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { registered } from '../core/handle.ts';
import { knownSql } from '../drive/known.ts';
import { visitOf } from '../drive/nodes.ts';

export type Reader = { db: Database; caller: Caller; company: CompanyAccess; now: string };

/**
 * An entry keeps what its records were called and what was sent, also of what others have for themselves. Whoever reads
 * the log sees of each change who made it and when, but names only where he could see them himself.
 */
export function namesFor(reader: Reader) {
  const { caller, company } = reader;
  const files = knownSql(visitOf(reader), company.id, 'log.node_ids');
  const closed = registered
    .map(({ endpoint }) => endpoint)
    .filter((endpoint) => endpoint.method !== 'GET' && !isOpen(reader, endpoint))
    .map(({ method, path }) => `${method} ${path}`);
  return {
    sql: `(log.user_id = :readerId OR log.action NOT IN (SELECT value FROM json_each(:closed))) AND ${files.sql}`,
    values: { ...files.values, readerId: userIdOf(caller) ?? '', closed: JSON.stringify(closed) }
  };
}

/** Whether he sees such records of his colleagues, too. */
function isOpen(reader: Reader, { access, path }: Endpoint) {
  if (access.kind !== 'company') return true;
  const { company } = reader;
  const { anyOf, family, membersOnly } = access;
  if (company.families && !(family && isTold(company, `${family}:read`))) return false;
  if (membersOnly && company.type === 'accountant_client') return false;
  if (company.permissions.includes('*')) return true;
  if (/^\/share\/(contacts|groups)\b/.test(path)) return mayChooseRecipients(reader);
  // What a company says of itself all its members see, whoever may change it. A mailbox is open to its owner alone.
  return (
    anyOf.length === 0 ||
    family === 'settings' ||
    anyOf.some((key) => key !== 'email-access' && company.permissions.includes(key))
  );
}
