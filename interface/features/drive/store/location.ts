import { regionPath } from '#core/addresses.ts';
import { evidenceKeys, readEvidenceTarget } from '#core/evidence-target.ts';
import type { DriveView } from './records.ts';

/** A place in the drive. The return point is where the user stood when he entered a mounted folder. */
export type DriveScope = {
  workspaceId: string | null;
  view: DriveView;
  nodeId: string | null;
  sharedRootId: string | null;
  sharedWorkspaceId: string | null;
  mountReturnWorkspaceId: string | null;
  mountReturnNodeId: string | null;
};
export type RememberedLocation = { workspaceId: string | null; nodeId: string | null };

/** A page that shows the drives, and how its address names a place in them. */
export type DriveAddresses = {
  path: string;
  keys: Record<keyof DriveScope, string>;
  /** What an address asks for once: it must not be opened again with the next folder. */
  requests: string[];
};

export const drivePage: DriveAddresses = {
  path: '/company/drive',
  keys: {
    workspaceId: 'driveWs',
    view: 'driveView',
    nodeId: 'driveNode',
    sharedRootId: 'driveSharedRoot',
    sharedWorkspaceId: 'driveSharedWs',
    mountReturnWorkspaceId: 'driveMountWs',
    mountReturnNodeId: 'driveMountNode'
  },
  requests: ['driveQ', 'driveOpen', 'drivePing', ...evidenceKeys]
};
const { keys } = drivePage;
const scopeKeys = Object.keys(keys) as (keyof DriveScope)[];

/** A page's address can only be read. */
type Address = { readonly href: string; readonly searchParams: Pick<URLSearchParams, 'get'> };

export function readDriveUrlScope({ searchParams }: Address, { keys } = drivePage): DriveScope {
  const given = (key: keyof DriveScope) => searchParams.get(keys[key])?.trim() || null;
  return {
    ...(Object.fromEntries(scopeKeys.map((key) => [key, given(key)])) as DriveScope),
    view: (given('view') ?? 'files') as DriveView
  };
}

/** An address that names no place leads to where the user was last. */
export function applyRememberedDriveLocation(scope: DriveScope, remembered: RememberedLocation): DriveScope {
  const isElsewhere = scope.view === 'shared' || scope.view === 'sharedByMe';
  if (isElsewhere || scope.workspaceId || !remembered.workspaceId) return scope;
  const folder = (scope.view ?? 'files') === 'files' ? remembered.nodeId : null;
  return {
    ...scope,
    workspaceId: String(remembered.workspaceId),
    nodeId: scope.nodeId ?? (folder ? String(folder) : null)
  };
}

export function writeDriveUrlScope(
  scope: Partial<DriveScope>,
  address: Pick<Address, 'href'>,
  { keys, requests } = drivePage
) {
  const written = new URL(address.href);
  for (const key of scopeKeys) {
    const value = key === 'view' && scope.view === 'files' ? '' : String(scope[key] ?? '');
    if (value) written.searchParams.set(keys[key], value);
    else written.searchParams.delete(keys[key]);
  }
  for (const key of requests) written.searchParams.delete(key);
  return written;
}

/** The address of a place, on the drive's own page if no other is meant. */
export function driveAddress(scope: Partial<DriveScope>, at = drivePage) {
  const { pathname, search } = writeDriveUrlScope(scope, new URL(regionPath(at.path), location.origin), at);
  return pathname + search;
}

/** A link that opens one file. */
export type DriveOpenRequest = {
  nodeId: string;
  workspaceId: string;
  /** Empty where the link doesn't say it. */
  parentNodeId: string;
  sharedRootId: string;
  shared: boolean;
  acknowledgePing: boolean;
  /** The place in the document for which it opens, and the version that has it. */
  evidenceTarget: ReturnType<typeof readEvidenceTarget>['evidenceTarget'];
  assuranceContentTarget: ReturnType<typeof readEvidenceTarget>['assuranceContentTarget'];
  /** Equal for links that ask for the same. */
  key: string;
};

export function parseDriveDeepLink(address: Address | null | undefined): DriveOpenRequest | null {
  if (!address) return null;
  const given = (name: string) => address.searchParams.get(name)?.trim() ?? '';
  const shared = given(keys.view) === 'shared';
  const nodeId = given('driveOpen');
  const workspaceId = given(shared ? keys.sharedWorkspaceId : keys.workspaceId);
  if (!nodeId || !workspaceId) return null;
  const parentNodeId = given(keys.nodeId);
  const acknowledgePing = given('drivePing') === '1';
  return {
    nodeId,
    workspaceId,
    parentNodeId,
    sharedRootId: given(keys.sharedRootId),
    shared,
    acknowledgePing,
    ...readEvidenceTarget(address.searchParams),
    key: [
      shared ? 'shared' : 'workspace',
      workspaceId,
      parentNodeId,
      nodeId,
      acknowledgePing ? 'ping' : 'open',
      ...evidenceKeys.map(given)
    ].join('|')
  };
}
