import { v7 as newId } from 'uuid';
import { drivePermission } from '#contract/drive.ts';
import { seenFiles } from '../archive/documents.ts';
import { inNameOf, userIdOf, type Caller } from '../core/access.ts';
import { collect } from '../core/counting.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import './tables.ts';
import { visitOf } from '../drive/nodes.ts';
import type { Viewer } from '../drive/rights.ts';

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

/** Whether the caller may work in a portfolio. The first look of support staff stands on record. */
export function enterPortfolio(call: Call & { company: { id: string } }, portfolioId: string) {
  if (!supportOf(call, call.company.id)) return true;
  return noteSupport(call, { id: portfolioId, company_id: call.company.id }, 'opened');
}

/** Keeps what support staff do in a portfolio, and in which document or list. Answers whether they have access. */
export function noteSupport(
  call: Call,
  portfolio: { id: string; company_id: string },
  action: 'opened' | 'read' | 'exported',
  { name: subject = '', id: nodeId }: { name?: string; id?: number } = {}
) {
  const grant = supportOf(call, portfolio.company_id)?.find((one) => one.portfolio_id === portfolio.id);
  const userId = userIdOf(call.caller);
  if (!grant || !userId) return false;
  const deed = { grant_id: grant.grant_id, action, subject, node_id: nodeId };
  keepDeed(call.db, JSON.stringify(deed), { ...deed, user_id: userId, at: call.now });
  return true;
}

type Deed = {
  grant_id: string;
  action: string;
  subject: string;
  node_id: number | undefined;
  user_id: string;
  at: string;
};

const keepDeed = collect<Deed>({
  merge: (first) => first,
  write: (db, _key, deed) => {
    const isNoted =
      deed.action === 'opened' &&
      db.one("SELECT 1 FROM portfolio_grant_events WHERE grant_id = :grantId AND action = 'opened'", {
        grantId: deed.grant_id
      });
    if (!isNoted) db.insert('portfolio_grant_events', { id: newId(), ...deed });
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

const seesInside = (viewer: Viewer, folderId: number | null) =>
  folderId !== null && ((viewer.rightsOn(folderId)?.childrenMask ?? 0) & drivePermission.read) !== 0;

/** Whether somebody may see all that a portfolio looks through. */
export function seesAll(
  call: Call,
  portfolio: { id: string; company_id: string; folder_id: number | null }
): boolean {
  const { viewer } = visitIn(call, portfolio);
  return viewer.isAdministrator(portfolio.company_id) || seesInside(viewer, portfolio.folder_id);
}

/**
 * The same for what outlives its files, such as decisions. Those that lie nowhere any more are known to whoever may see the
 * folder in which the portfolio found them; it may look elsewhere by now.
 */
export function rememberedIn(
  call: Call,
  portfolio: { id: string; company_id: string },
  nodeIds: (number | null)[]
) {
  const { viewer } = visitIn(call, portfolio);
  if (viewer.isAdministrator(portfolio.company_id)) return new Set(nodeIds);
  const known = seenFiles(call.db, viewer, nodeIds);
  const others = call.db.all<{ node_id: number; found_in: number | null }>(
    `SELECT node_id, found_in FROM portfolio_documents
     WHERE portfolio_id = :id AND node_id IN (SELECT value FROM json_each(:others))`,
    { id: portfolio.id, others: JSON.stringify(nodeIds.filter((id) => !known.has(id))) }
  );
  for (const { node_id: id, found_in: folderId } of others) {
    const rights = viewer.rightsOn(id);
    if (rights ? rights.mask & drivePermission.read : seesInside(viewer, folderId)) known.add(id);
  }
  return known;
}

/** What a file says is for whoever may see it, until a person who does has confirmed it for the others. */
export const isValueTold = (
  { decided, node_id: nodeId }: { decided: string; node_id: number | null },
  seen: Set<number | null>
) => decided === 'verified' || nodeId === null || seen.has(nodeId);

/**
 * Narrows a list to files whose names hold the words. It looks through those alone that the caller may see: what it finds
 * would tell the names of the others.
 */
export function addNames(
  call: Call,
  portfolio: { id: string; company_id: string },
  wanted: Conditions,
  search: string | undefined
) {
  const words = new Conditions().addWords(search, 'instr(d.search_text, ?) > 0');
  if (Object.keys(words.values).length === 0) return;
  if (visitIn(call, portfolio).viewer.isAdministrator(portfolio.company_id)) {
    wanted.addWords(search, 'instr(d.search_text, ?) > 0');
    return;
  }
  const ids = call.db
    .all<{ node_id: number }>(
      `SELECT node_id FROM portfolio_documents d WHERE portfolio_id = :portfolioId AND ${words.sql}`,
      { ...words.values, portfolioId: portfolio.id }
    )
    .map(({ node_id: id }) => id);
  wanted.add(
    'd.node_id IN (SELECT value FROM json_each(?))',
    JSON.stringify([...seenIn(call, portfolio, ids)])
  );
}
