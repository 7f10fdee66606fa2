import { drivePermission } from '#contract/drive.ts';
import { actAs, holdsAny, userIdOf, type Caller, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { Refusal } from '../core/refusal.ts';
import { findTarget, visitOf } from '../drive/nodes.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import type { PortfolioRow } from './store.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** Nobody answers any more for what a portfolio looks through, so it leaves new files alone. */
    'portfolio.paused': { companyId: string; portfolioId: string; name: string };
  }
}

type Answering = { db: Database; caller: Caller; company: CompanyAccess; now: string };

const { read, write } = drivePermission;

/**
 * Whether somebody may answer for what a portfolio looks through. Its readers hear what lies there, and proofs are put there:
 * the whole company is for whoever may see all of it, and what another company shares is none of theirs.
 */
export function mayAnswerFor({ db, caller, company, now }: Answering, folderId: number | null) {
  if (!holdsAny(company.permissions, ['asset-assurance-manage'])) return false;
  if (folderId === null) return company.permissions.includes('*');
  const rights = visitOf({ db, caller, now }).viewer.rightsOn(folderId);
  return (
    rights?.workspace.company_id === company.id && (rights.childrenMask & (read | write)) === (read | write)
  );
}

/** Programs make no decisions of their own: what they change, the person before them answers for. */
const decidedBy = ({ caller }: Answering, before?: PortfolioRow) => ({
  created_by: userIdOf(caller) ?? before?.created_by ?? null,
  is_paused: 0
});

/** The folder that somebody chooses for a portfolio; none for all drives of the company. */
export function chooseFolder(call: Answering, id: string | null, before?: PortfolioRow) {
  if (id === null && !mayAnswerFor(call, null))
    throw new Refusal(403, 'FOLDER_REQUIRED', 'Only administrators let it look through the whole company', {
      details: { field: 'folder_id' }
    });
  const folder = id === null ? undefined : findTarget(visitOf(call), id);
  if (folder && !mayAnswerFor(call, folder.row.id))
    throw new Refusal(409, 'FOREIGN_FOLDER', 'Another company shares this folder', {
      details: { field: 'folder_id' }
    });
  return { folder_id: folder?.row.id ?? null, ...decidedBy(call, before) };
}

/** Whoever changes what is read of files decides about all that the portfolio looks through, and answers for it from now on. */
export function takeOver(call: Answering, portfolio: PortfolioRow) {
  if (!mayAnswerFor(call, portfolio.folder_id))
    throw new Refusal(403, 'SCOPE_FORBIDDEN', 'You may not see all that this portfolio looks through');
  return decidedBy(call, portfolio);
}

/**
 * Whether the portfolio goes on looking at files: asked at each run, with the rights that its maker has now. Without him it
 * pauses until somebody chooses anew where it looks. While its company is disabled it "rests".
 */
export function goesOn(db: Database, portfolio: PortfolioRow, now = new Date().toISOString()) {
  if (portfolio.is_paused) return false;
  const maker = actAs(db, portfolio, now);
  if (maker === 'rests') return maker;
  if (maker && mayAnswerFor({ db, ...maker, now }, portfolio.folder_id)) return true;
  db.transaction(() => pause(db, portfolio));
  return false;
}

function pause(db: Database, { id, company_id: companyId, name }: PortfolioRow) {
  if (!db.run('UPDATE portfolios SET is_paused = 1 WHERE id = :id AND is_paused = 0', { id })) return;
  // What was read before holds; what comes back to it reads everything anew.
  db.run(
    `UPDATE portfolio_documents SET reading = iif(content > 0 AND health_error = '', 'read', 'untracked')
     WHERE portfolio_id = :id AND reading = 'waiting' AND node_id NOT IN (SELECT node_id FROM issue_proofs)`,
    { id }
  );
  emit(db, 'portfolio.paused', { companyId, portfolioId: id, name });
}

notifyOn('portfolio.paused', {
  type: 'portfolio_documents_paused',
  title: 'notifications.events.portfolioPaused',
  company: ({ companyId }) => companyId,
  receivers: ({ companyId }, db) => membersOf(db, companyId, { mayDo: ['asset-assurance-manage'] }),
  groupKey: ({ portfolioId }) => `portfolio_paused:${portfolioId}`,
  content: ({ portfolioId, name }) => ({
    subtitle: name,
    data: { path: `/company/asset-assurance/portfolios/${portfolioId}` }
  })
});
