import { v7 as newId } from 'uuid';
import { seenFiles } from '../archive/documents.ts';
import { inNameOf, userIdOf, type Caller } from '../core/access.ts';
import { collect } from '../core/counting.ts';
import type { Database } from '../core/database.ts';
import './tables.ts';
import { visitOf } from '../drive/nodes.ts';

type Call = { db: Database; caller: Caller; now: string };
export type SupportGrant = {
  grant_id: string;
  portfolio_id: string;
  content_access: number;
  export_access: number;
  created_by: string | null;
};

/** Support staff who were let into a portfolio, while that lasts. Nothing for the company's own people. */
export function supportOf({ db, caller, now }: Call, companyId: string): SupportGrant[] | undefined {
  if (caller.kind !== 'person' || caller.user.type !== 'admin') return;
  const values = { userId: caller.user.id, companyId, now };
  if (
    db.one('SELECT 1 FROM members WHERE user_id = :userId AND company_id = :companyId', {
      userId: caller.user.id,
      companyId
    })
  )
    return;
  return db.all<SupportGrant>(
    `SELECT grant_id, portfolio_id, content_access, export_access, created_by FROM support_grants g
     JOIN portfolio_grants ON grant_id = g.id
     WHERE user_id = :userId AND g.company_id = :companyId AND revoked_at IS NULL AND ends_at > :now`,
    values
  );
}

export function mayOpen(call: Call & { company: { id: string } }, portfolioId: string) {
  const grants = supportOf(call, call.company.id);
  return !grants || grants.some((grant) => grant.portfolio_id === portfolioId);
}

/** Whether the caller may work in a portfolio. That support staff do so stands on record, once an hour. */
export function enterPortfolio(call: Call & { company: { id: string } }, portfolioId: string) {
  const grants = supportOf(call, call.company.id);
  if (!grants) return true;
  const grant = grants.find((one) => one.portfolio_id === portfolioId);
  const userId = userIdOf(call.caller);
  if (grant && userId)
    noteSupport(call.db, `${grant.grant_id} ${call.now.slice(0, 13)}`, { userId, at: call.now });
  return grant !== undefined;
}

const noteSupport = collect<{ userId: string; at: string }>({
  merge: (first) => first,
  write: (db, key, { userId, at }) => {
    const [grantId = ''] = key.split(' ');
    const isNoted = db.one(
      "SELECT 1 FROM portfolio_grant_events WHERE grant_id = :grantId AND action = 'opened' AND substr(at, 1, 13) = :hour",
      { grantId, hour: at.slice(0, 13) }
    );
    if (!isNoted)
      db.insert('portfolio_grant_events', {
        id: newId(),
        grant_id: grantId,
        at,
        action: 'opened',
        user_id: userId
      });
  }
});

/** Who looks at a portfolio's files: support staff see no more than whoever has let them in, and only with the contents. */
export function visitIn(call: Call, { id, company_id: companyId }: { id: string; company_id: string }) {
  const grant = supportOf(call, companyId)?.find((one) => one.portfolio_id === id && one.content_access);
  const giver = grant?.created_by ? inNameOf(call.db, grant.created_by) : undefined;
  return visitOf(giver ? { ...call, caller: giver } : call);
}

/** Those of the files that the caller may see in this portfolio. */
export const seenIn = (
  call: Call,
  portfolio: { id: string; company_id: string },
  nodeIds: (number | null)[]
) => seenFiles(call.db, visitIn(call, portfolio).viewer, nodeIds);
