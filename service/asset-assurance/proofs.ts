import { v7 as newId } from 'uuid';
import type { IssueProof } from '#contract/assurance-issues.ts';
import { inNameOf } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { Refusal } from '../core/refusal.ts';
import { writeLog } from '../drive/log.ts';
import { mimeTypeOf } from '../drive/mime-types.ts';
import { readRow, visitOf, type NodeRow, type Visit } from '../drive/nodes.ts';
import { findPlace } from '../drive/rights.ts';
import { findNamesake, freeNameIn, insertNode, readName, refuseFull } from '../drive/tree.ts';
import { listWorkspaces } from '../drive/workspaces.ts';
import { membersOf } from '../notifications/receivers.ts';
import { noteIssueEvent, refreshPlace, type IssueRow } from './checking.ts';
import { noteLinkEvent, settleState } from './links.ts';
import type { PortfolioRow } from './store.ts';

type ProofState = IssueProof['state'];
type File = { name: string; type: string; hash: string; size: number };

/** The watched folder, else one named after the portfolio: whoever gives a proof needn't have rights there. */
function folderOf(visit: Visit, portfolio: PortfolioRow): NodeRow {
  const { db } = visit;
  const watched = portfolio.folder_id === null ? undefined : findPlace(db, portfolio.folder_id);
  if (watched && !watched.isTrashed) return readRow(db, portfolio.folder_id!);
  const drive = listWorkspaces(db, portfolio.company_id).find(({ is_system: isSystem }) => !isSystem);
  if (!drive) throw new Refusal(409, 'DRIVE_MISSING', 'The company has no drive');
  const name = readName(portfolio.name.replace(/[/\\]/g, ' '));
  const known = findNamesake(db, drive.root_id, name);
  if (known && !known.is_file) return known;
  const root = { row: readRow(db, drive.root_id), companyId: portfolio.company_id };
  return readRow(db, insertNode(visit, root, { name: freeNameIn(db, drive.root_id, name) }));
}

type Proof = { portfolio: PortfolioRow; issue: IssueRow; file: File; now: string };

/**
 * Files what somebody gives for an issue, and links it with the issue's place. What becomes of the issue shows once the
 * file is read; an outsider's waits for a person. `userId` is whoever gives it, or has asked for it.
 */
export function fileProof(
  db: Database,
  { portfolio, issue, file, now }: Proof,
  by: { userId: string | null; outsider?: string }
) {
  const maker = by.userId ?? membersOf(db, portfolio.company_id, { mayDo: ['*'] })[0];
  const caller = maker && inNameOf(db, maker);
  if (!caller) throw new Refusal(409, 'NOBODY_THERE', 'The company has nobody who could take it');
  const visit = visitOf({ db, caller, now });
  refuseFull(db, portfolio.company_id, file.size);
  const folder = folderOf(visit, portfolio);
  const nodeId = insertNode(
    visit,
    { row: folder, companyId: portfolio.company_id },
    { name: freeNameIn(db, folder.id, readName(file.name)), mime_type: mimeTypeOf(file.name, file.type) },
    file
  );
  writeLog(visit, findPlace(db, nodeId)!, { action: 'uploaded', isFile: true, details: { size: file.size } });
  emit(db, 'drive.uploaded', {
    companyId: portfolio.company_id,
    nodeId,
    folderId: folder.id,
    userId: by.outsider ? undefined : maker,
    isNew: true
  });
  db.insert('issue_proofs', {
    issue_id: issue.id,
    node_id: nodeId,
    at: now,
    sender: by.outsider ?? '',
    state: 'reading'
  });
  if (issue.entity_id) {
    db.insert('portfolio_links', {
      id: newId(),
      company_id: portfolio.company_id,
      portfolio_id: portfolio.id,
      node_id: nodeId,
      entity_id: issue.entity_id,
      state: 'proposed',
      is_given: true
    });
    noteLinkEvent(db, portfolio, nodeId, {
      at: now,
      entityId: issue.entity_id,
      action: 'proposed',
      userId: by.outsider ? null : maker
    });
  }
  return nodeId;
}

const openIssueSql = `
  SELECT portfolio_issues.*, issue_proofs.state AS proof, issue_proofs.sender FROM issue_proofs
  JOIN portfolio_issues ON portfolio_issues.id = issue_id
  WHERE issue_proofs.node_id = :nodeId AND portfolio_id = :portfolioId AND issue_proofs.state NOT IN ('accepted', 'rejected')`;

type ProvenIssue = IssueRow & { proof: ProofState; sender: string };

/** Once a file is read, or somebody has decided about it: whether it is what was asked for. */
export function settleProofs(db: Database, portfolioId: string, nodeId: number, now: string) {
  for (const issue of db.all<ProvenIssue>(openIssueSql, { nodeId, portfolioId })) {
    const state = judge(db, issue, nodeId, now);
    if (state === issue.proof) continue;
    db.run('UPDATE issue_proofs SET state = :state WHERE issue_id = :id AND node_id = :nodeId', {
      id: issue.id,
      nodeId,
      state
    });
    // Where the proof doesn't end the issue by itself, a person decides; what was refused leaves it as it was before.
    db.run(
      `UPDATE portfolio_issues SET status = :status, version = version + 1
       WHERE id = :id AND closed_at IS NULL AND status <> :status`,
      { id: issue.id, status: hasProof(db, issue.id) ? 'in_review' : 'open' }
    );
  }
}

const hasProof = (db: Database, issueId: string) =>
  db.one("SELECT 1 FROM issue_proofs WHERE issue_id = :issueId AND state <> 'rejected'", { issueId }) !==
  undefined;

type Found = {
  reading: string;
  category: string;
  link_id: string | null;
  state: string | null;
  confidence: number | null;
  speaks_of_others: number;
};

function judge(db: Database, issue: ProvenIssue, nodeId: number, now: string): ProofState {
  const paper = db.one<Found>(
    `SELECT d.reading, d.category, l.id AS link_id, l.state, l.confidence,
       EXISTS (SELECT 1 FROM portfolio_links o WHERE o.portfolio_id = d.portfolio_id AND o.node_id = d.node_id
         AND o.entity_id <> :entityId AND o.state <> 'rejected') OR EXISTS (SELECT 1 FROM portfolio_proposals p
         WHERE p.portfolio_id = d.portfolio_id AND p.node_id = d.node_id AND p.parent_id IS NOT :entityId
         AND p.state <> 'rejected') AS speaks_of_others
     FROM portfolio_documents d
     LEFT JOIN portfolio_links l ON l.portfolio_id = d.portfolio_id AND l.node_id = d.node_id AND l.entity_id = :entityId
     WHERE d.portfolio_id = :portfolioId AND d.node_id = :nodeId`,
    { portfolioId: issue.portfolio_id, nodeId, entityId: issue.entity_id }
  );
  if (!paper || paper.reading === 'waiting') return 'reading';
  if (paper.state === 'rejected') return 'rejected';
  if (issue.sender && paper.state === 'proposed') return 'waiting';
  if (paper.reading !== 'read') return 'unreadable';
  if (paper.state === 'proposed') {
    if (paper.confidence === null && paper.speaks_of_others) return 'other_place';
    // A colleague has said where it belongs, and the paper says nothing else.
    db.run("UPDATE portfolio_links SET state = 'confirmed', version = version + 1 WHERE id = :id", {
      id: paper.link_id
    });
    settleState(db, issue.portfolio_id, nodeId);
  }
  if (issue.closed_at || !issue.requirement) return 'accepted';
  refreshPlace(db, issue.entity_id!, now);
  const { closed_at: closedAt } = db.one<{ closed_at: string | null }>(
    'SELECT closed_at FROM portfolio_issues WHERE id = :id',
    { id: issue.id }
  )!;
  if (closedAt) return 'accepted';
  const [type, category] = issue.requirement.split(':');
  return type === 'document' && paper.category !== category ? 'other_type' : 'expired';
}

/** Whoever has decided about a file's link has decided about it as a proof. */
export function settleLink(
  db: Database,
  portfolio: PortfolioRow,
  nodeId: number,
  entityId: string,
  now: string,
  userId?: string
) {
  settleState(db, portfolio.id, nodeId);
  refreshPlace(db, entityId, now, undefined, userId);
  settleProofs(db, portfolio.id, nodeId, now);
}

export function noteProof(
  db: Database,
  issue: IssueRow,
  now: string,
  by: { userId?: string; sender?: string; name: string }
) {
  noteIssueEvent(db, issue.id, {
    at: now,
    action: by.sender ? 'evidence_received' : 'evidence_added',
    userId: by.userId,
    comment: by.sender ? `${by.sender}: ${by.name}` : by.name
  });
}
