import { v7 as newId } from 'uuid';
import type { IssueProof } from '#contract/assurance-issues.ts';
import { actAs, userIdOf } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { emit } from '../core/events.ts';
import { Refusal } from '../core/refusal.ts';
import { writeLog } from '../drive/log.ts';
import { mimeTypeOf } from '../drive/mime-types.ts';
import { readRow, visitOf, whereIs, type NodeRow, type Visit } from '../drive/nodes.ts';
import { freeNameIn, insertNode, readName, refuseFull } from '../drive/tree.ts';
import { listWorkspaces } from '../drive/workspaces.ts';
import { membersOf } from '../notifications/receivers.ts';
import {
  fieldsOf,
  noteIssueEvent,
  recount,
  refreshPlace,
  requirementsFor,
  type IssueRow
} from './checking.ts';
import { noteLinkEvent, settleState } from './links.ts';
import { goesOn } from './scope.ts';
import type { PortfolioRow } from './store.ts';
import { refreshPlacesOf } from './watching.ts';

type ProofState = IssueProof['state'];
type File = { name: string; type: string; hash: string; size: number };

/**
 * The watched folder, while somebody answers for it, else one that the portfolio has made itself: whoever gives a proof
 * needn't have rights there.
 */
function folderOf(visit: Visit, portfolio: PortfolioRow): NodeRow {
  const { db } = visit;
  const { folder_id: watchedId, proof_folder_id: ownId, company_id: companyId } = portfolio;
  const isThere = (id: number | null): id is number => id !== null && whereIs(db, id)?.isTrashed === false;
  if (isThere(watchedId) && goesOn(db, portfolio)) return readRow(db, watchedId);
  if (isThere(ownId)) return readRow(db, ownId);
  const drive = listWorkspaces(db, companyId).find(({ is_system: isSystem }) => !isSystem);
  if (!drive) throw new Refusal(409, 'DRIVE_MISSING', 'The company has no drive');
  const name = freeNameIn(db, drive.root_id, readName(portfolio.name.replace(/[/\\]/g, ' ')));
  const id = insertNode(visit, { row: readRow(db, drive.root_id), companyId }, { name });
  db.update('portfolios', portfolio.id, { proof_folder_id: id });
  return readRow(db, id);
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
  const { company_id: companyId } = portfolio;
  // Whoever has asked for it may have left.
  const taker = [by.userId, membersOf(db, companyId, { mayDo: ['*'] })[0] ?? null]
    .map((userId) => actAs(db, { company_id: companyId, created_by: userId }, now))
    .find((one) => typeof one === 'object');
  if (!taker) throw new Refusal(409, 'NOBODY_THERE', 'The company has nobody who could take it');
  const visit = visitOf({ db, caller: taker.caller, now });
  const userId = userIdOf(taker.caller);
  refuseFull(db, portfolio.company_id, file.size);
  const folder = folderOf(visit, portfolio);
  const nodeId = insertNode(
    visit,
    { row: folder, companyId: portfolio.company_id },
    { name: freeNameIn(db, folder.id, readName(file.name)), mime_type: mimeTypeOf(file.name, file.type) },
    file
  );
  writeLog(visit, visit.viewer.rightsOn(nodeId)!, {
    action: 'uploaded',
    isFile: true,
    details: { size: file.size }
  });
  emit(db, 'drive.uploaded', {
    companyId: portfolio.company_id,
    nodeId,
    folderId: folder.id,
    userId: by.outsider ? undefined : userId,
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
      userId: by.outsider ? null : userId
    });
  }
  return nodeId;
}

const openIssueSql = `
  SELECT portfolio_issues.*, issue_proofs.state AS proof, issue_proofs.sender, issue_proofs.at AS proof_at FROM issue_proofs
  JOIN portfolio_issues ON portfolio_issues.id = issue_id
  WHERE issue_proofs.node_id = :nodeId AND portfolio_id = :portfolioId AND issue_proofs.state NOT IN ('accepted', 'rejected')`;

type ProvenIssue = IssueRow & { proof: ProofState; proof_at: string; sender: string };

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
    // Accepted, it tells of the other places, too, that it names.
    if (issue.sender && issue.proof === 'waiting') refreshPlacesOf(db, [nodeId]);
    // Where the proof doesn't end the issue by itself, a person decides; what was refused leaves it as it was before.
    db.run(
      `UPDATE portfolio_issues SET status = :status, version = version + 1
       WHERE id = :id AND closed_at IS NULL AND status <> :status`,
      { id: issue.id, status: isReviewed(db, issue) ? 'in_review' : 'open' }
    );
  }
}

/** A proof waits for somebody, or, of a task that a person has made, for his word that it is done. */
const isReviewed = (db: Database, { id, requirement }: IssueRow) =>
  db.one(
    `SELECT 1 FROM issue_proofs WHERE issue_id = :id AND state <> 'rejected' AND (:isOwn OR state <> 'accepted')`,
    { id, isOwn: requirement === '' }
  ) !== undefined;

type Found = {
  reading: string;
  category: string;
  link_id: string | null;
  state: string | null;
  confidence: number | null;
  speaks_of_others: number;
};

/** A contract names the flat, which is no other place than its lease. */
const flatOf = (db: Database, { entity_id: id }: IssueRow) =>
  db.one<{ id: string }>(
    "SELECT parent_id AS id FROM portfolio_entities WHERE id = :id AND entity_type = 'lease'",
    { id }
  )?.id ?? null;

const findPaper = (db: Database, issue: IssueRow, nodeId: number) =>
  db.one<Found>(
    `SELECT d.reading, d.category, l.id AS link_id, l.state, l.confidence,
       EXISTS (SELECT 1 FROM portfolio_links o WHERE o.portfolio_id = d.portfolio_id AND o.node_id = d.node_id
         AND o.entity_id <> :entityId AND o.entity_id IS NOT :flatId AND o.state <> 'rejected')
       OR EXISTS (SELECT 1 FROM portfolio_proposals p
         WHERE p.portfolio_id = d.portfolio_id AND p.node_id = d.node_id AND p.parent_id IS NOT :entityId
         AND p.state <> 'rejected') AS speaks_of_others
     FROM portfolio_documents d
     LEFT JOIN portfolio_links l ON l.portfolio_id = d.portfolio_id AND l.node_id = d.node_id AND l.entity_id = :entityId
     WHERE d.portfolio_id = :portfolioId AND d.node_id = :nodeId`,
    { portfolioId: issue.portfolio_id, nodeId, entityId: issue.entity_id, flatId: flatOf(db, issue) }
  );

/** It says nothing of the place that it was given for, but of another one. */
const isOfOthers = ({ confidence, speaks_of_others: speaksOfOthers }: Found) =>
  confidence === null && Boolean(speaksOfOthers);

function requirementOf(db: Database, { portfolio_id: id, requirement }: IssueRow) {
  const portfolio = db.one<PortfolioRow>('SELECT * FROM portfolios WHERE id = :id', { id })!;
  return requirementsFor(db, portfolio).get(requirement);
}

/** What whoever accepts an outsider's file should know before. */
export function doubtOf(db: Database, issue: IssueRow, nodeId: number, now: string): IssueProof['doubt'] {
  const paper = findPaper(db, issue, nodeId);
  if (!paper || paper.reading === 'waiting') return null;
  if (paper.reading !== 'read') return 'unreadable';
  if (isOfOthers(paper)) return 'other_place';
  const asked = requirementOf(db, issue);
  if (!asked) return null;
  if (asked.requirement_type === 'document' && !asked.types.includes(paper.category)) return 'other_type';
  if (!asked.field_key) return null;
  const { value } = db.one<{ value: string | null }>(
    `SELECT max(value ->> '$') AS value FROM portfolio_values
     WHERE portfolio_id = :portfolioId AND node_id = :nodeId AND field_key IN (SELECT value FROM json_each(:fields))`,
    { portfolioId: issue.portfolio_id, nodeId, fields: JSON.stringify(fieldsOf(asked)) }
  )!;
  const isOver = value !== null && Boolean(asked.deadline_obligation_type) && value < dayOf(now);
  return value === null || isOver ? 'expired' : null;
}

function judge(db: Database, issue: ProvenIssue, nodeId: number, now: string): ProofState {
  const paper = findPaper(db, issue, nodeId);
  if (!paper || paper.reading === 'waiting') return 'reading';
  if (paper.state === 'rejected') return 'rejected';
  if (issue.sender && paper.state === 'proposed') return 'waiting';
  if (paper.reading !== 'read') return 'unreadable';
  if (paper.state === 'proposed') {
    if (isOfOthers(paper)) return 'other_place';
    // A colleague has said where it belongs, and the paper says nothing else.
    db.run("UPDATE portfolio_links SET state = 'confirmed', version = version + 1 WHERE id = :id", {
      id: paper.link_id
    });
    settleState(db, issue.portfolio_id, nodeId);
  }
  const flatId = flatOf(db, issue);
  if (flatId && paper.category === 'lease') {
    // What it tells of the lease it doesn't tell of the flat, too.
    db.run(
      `UPDATE portfolio_links SET state = 'rejected', version = version + 1
       WHERE portfolio_id = :portfolioId AND node_id = :nodeId AND entity_id = :flatId AND state = 'proposed'`,
      { portfolioId: issue.portfolio_id, nodeId, flatId }
    );
    settleState(db, issue.portfolio_id, nodeId);
    refreshPlace(db, flatId, now);
  }
  if (issue.closed_at || !issue.requirement) return 'accepted';
  refreshPlace(db, issue.entity_id!, now);
  const left = db.one<Pick<IssueRow, 'closed_at' | 'issue_type' | 'node_id'>>(
    'SELECT closed_at, issue_type, node_id FROM portfolio_issues WHERE id = :id',
    { id: issue.id }
  )!;
  // It holds, though its own end comes near already.
  if (left.closed_at || (left.issue_type === 'expiring' && left.node_id === nodeId)) return 'accepted';
  const asked = requirementOf(db, issue)!;
  if (asked.requirement_type === 'document' && !asked.types.includes(paper.category)) return 'other_type';
  // It takes effect on a later day, and a gap remains until then.
  const isNext = db.one(
    "SELECT 1 FROM portfolio_renewals WHERE entity_id = :entityId AND node_id = :nodeId AND state = 'waiting'",
    { entityId: issue.entity_id, nodeId }
  );
  // What the paper doesn't tell, or not clearly, a person has entered meanwhile.
  const isDecided = db.one(
    `SELECT 1 FROM portfolio_fields WHERE entity_id = :entityId AND decided = 'verified' AND decided_at > :at
       AND field_key IN (SELECT value FROM json_each(:fields))`,
    { entityId: issue.entity_id, fields: JSON.stringify(fieldsOf(asked)), at: issue.proof_at }
  );
  return isNext || isDecided ? 'accepted' : 'expired';
}

/** After a decision about a value: it can be just what a proof of this place didn't tell. */
export function settleProofsOf(db: Database, entity: { id: string; portfolio_id: string }, now: string) {
  const proofs = db.all<{ node_id: number }>(
    `SELECT DISTINCT issue_proofs.node_id FROM issue_proofs JOIN portfolio_issues ON portfolio_issues.id = issue_id
     WHERE entity_id = :id AND state NOT IN ('accepted', 'rejected')`,
    { id: entity.id }
  );
  for (const { node_id: nodeId } of proofs) settleProofs(db, entity.portfolio_id, nodeId, now);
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
  // Other buildings that the file names say as well how far their documents are.
  const buildings = db.all<{ building_id: string }>(
    `SELECT DISTINCT building_id FROM portfolio_links JOIN portfolio_entities e ON e.id = entity_id
     WHERE portfolio_links.portfolio_id = :portfolioId AND node_id = :nodeId`,
    { portfolioId: portfolio.id, nodeId }
  );
  for (const { building_id: id } of buildings) recount(db, id);
}

export function noteProof(
  db: Database,
  issue: IssueRow,
  now: string,
  by: { userId?: string; sender?: string; nodeId: number }
) {
  const { name } = readRow(db, by.nodeId);
  noteIssueEvent(db, issue.id, {
    at: now,
    action: by.sender ? 'evidence_received' : 'evidence_added',
    userId: by.userId,
    comment: by.sender ? `${by.sender}: ${name}` : name,
    nodeId: by.nodeId
  });
}
