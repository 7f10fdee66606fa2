import type { Notification } from '#contract/notifications.ts';
import { appendEvidenceTarget } from '#core/evidence-target.ts';

type DriveTarget = {
  workspaceId?: string | null;
  /** The folder in which the document lies. */
  parentNodeId?: string | null;
  documentId?: string | null;
  accessScope?: string | null;
  sharedRootId?: string | null;
  /** The place in the document that tells a value: it opens there, in the version that was read. */
  evidence?: Parameters<typeof appendEvidenceTarget>[1];
};

/** The address of a place in the drive, without its region. The drive reads it back from these keys. */
export function buildDriveDeepLink(target: DriveTarget) {
  const workspaceId = trimmed(target.workspaceId);
  const sharedRootId = trimmed(target.sharedRootId);
  const isShared = trimmed(target.accessScope).toLowerCase() === 'shared';
  if (!workspaceId || (isShared && !sharedRootId)) return null;
  return driveAddress(
    {
      ...(isShared
        ? { driveView: 'shared', driveSharedWs: workspaceId, driveSharedRoot: sharedRootId }
        : { driveWs: workspaceId }),
      driveNode: trimmed(target.parentNodeId),
      driveOpen: trimmed(target.documentId)
    },
    target.evidence
  );
}

/** Where the document of a ping opens. Below a shared folder a ping doesn't know the way to it. */
export function buildPingDeepLink(notification: Notification) {
  const { node_id, workspace_id, access_scope, shared_root_id } = notification;
  if (!node_id || !workspace_id) return null;
  if (access_scope === 'workspace') return driveAddress({ driveWs: workspace_id, driveOpen: node_id });
  return access_scope === 'shared' && shared_root_id === node_id
    ? driveAddress({ driveView: 'shared', driveSharedWs: workspace_id, driveOpen: node_id })
    : null;
}

type DriveScope = {
  view?: string | null;
  workspaceId?: string | null;
  nodeId?: string | null;
  sharedRootId?: string | null;
  sharedWorkspaceId?: string | null;
};

/** Whether the drive already shows the folder to which a link leads. */
export function isDriveLocationShown(scope: DriveScope | null | undefined, target: DriveTarget) {
  if (!scope || !trimmed(target.workspaceId)) return false;
  const isSameFolder = trimmed(scope.nodeId) === trimmed(target.parentNodeId);
  if (trimmed(target.accessScope).toLowerCase() === 'shared') {
    const root = trimmed(scope.sharedRootId);
    return scope.view === 'shared' && isSameFolder && (!root || root === trimmed(target.sharedRootId));
  }
  return scope.view === 'files' && isSameFolder && trimmed(scope.workspaceId) === trimmed(target.workspaceId);
}

function driveAddress(keys: Record<string, string>, evidence?: DriveTarget['evidence']) {
  const query = new URLSearchParams(Object.entries(keys).filter(([, value]) => value));
  appendEvidenceTarget(query, evidence);
  return `/company/drive?${query}`;
}

const trimmed = (value: string | null | undefined) => String(value ?? '').trim();
