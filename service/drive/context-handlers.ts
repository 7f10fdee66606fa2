import { listNodeTimeline, listRelatedNodes } from '#contract/drive-search.ts';
import type { FolderActivityRecord } from '#contract/drive-access.ts';
import { personSql } from '../core/access.ts';
import { handle } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { activityActions } from './log.ts';
import { findNode, showNodes, visitOf, type Visit } from './nodes.ts';
import { idsBeside } from './workspaces.ts';

handle(listNodeTimeline, (call) => {
  const { row } = findNode(visitOf(call), call.params.nodeId);
  const entries = call.db.all<{
    id: number;
    at: string;
    action: FolderActivityRecord['action'];
    name: string;
    actor: string;
  }>(
    `SELECT drive_log.id, at, action, name, ${personSql()} AS actor
     FROM drive_log LEFT JOIN users ON users.id = drive_log.user_id
     WHERE node_id = :nodeId AND outcome = 'success' AND action IN (SELECT value FROM json_each(:actions))
     ORDER BY drive_log.id DESC LIMIT 50`,
    { nodeId: row.id, actions: JSON.stringify(activityActions) }
  );
  return {
    timeline: entries.map(({ id, at, action, name, actor }) => ({
      id: String(id),
      action,
      node_name: name,
      actor_name: actor,
      created_at: at
    }))
  };
});

handle(listRelatedNodes, (call) => {
  const visit = visitOf(call);
  const { row } = findNode(visit, call.params.nodeId);
  if (!row.is_file) throw notFound('This document');
  return { relationships: findRelated(visit, row.id) };
});

/** Papers of one business carry the same number; those of the same two parties may belong together. */
export function findRelated(visit: Visit, nodeId: number) {
  const found = visit.db.all<{ id: number; confidence: number }>(
    `SELECT other.node_id AS id, CASE
       WHEN own.number <> '' AND other.number = own.number THEN iif(other.vendor = own.vendor, 0.95, 0.75)
       ELSE 0.4 END AS confidence
     FROM drive_facts own JOIN drive_facts other ON other.node_id BETWEEN :first AND :last AND other.node_id <> own.node_id
       AND (own.number <> '' AND other.number = own.number
         OR own.vendor <> '' AND own.buyer <> '' AND other.vendor = own.vendor AND other.buyer = own.buyer)
     WHERE own.node_id = :nodeId ORDER BY confidence DESC, other.node_id DESC LIMIT 20`,
    { nodeId, ...idsBeside(nodeId) }
  );
  const confidences = new Map(found.map(({ id, confidence }) => [String(id), confidence]));
  const nodes = showNodes(
    visit,
    found.map(({ id }) => id),
    ({ isTrashed }) => !isTrashed
  );
  return nodes.slice(0, 5).map((node) => ({ node, ai_confidence: confidences.get(node.id)! }));
}
