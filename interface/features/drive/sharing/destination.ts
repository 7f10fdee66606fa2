import { getDriveNode, type DriveNode } from '#contract/drive.ts';
import { apiClient } from '#core/http.ts';

/** A folder of any of the user's companies. */
export type Destination = { company_id: string; workspace_id: string; parent_node_id: string };

type Folder = Pick<DriveNode, 'id' | 'name'> & { parent_id: string | null };
type Ancestry = {
  targetResponse: Folder | undefined;
  rootNodeId: string;
  loadFolder: (id: string) => Promise<Folder | undefined>;
  maxDepth?: number;
};

/** The way from below the drive's root folder down to a folder. */
export async function resolveDestinationAncestry({
  targetResponse,
  rootNodeId,
  loadFolder,
  maxDepth = 100
}: Ancestry) {
  if (!targetResponse || targetResponse.id === rootNodeId) return [];
  const path = [{ id: targetResponse.id, name: targetResponse.name }];
  const seen = new Set([targetResponse.id]);
  let next = targetResponse.parent_id;
  while (next && next !== rootNodeId) {
    if (path.length >= maxDepth) throw new Error('destination folder ancestry is too deep');
    if (seen.has(next)) throw new Error('destination folder ancestry contains a cycle');
    seen.add(next);
    const folder = await loadFolder(next);
    if (folder?.id !== next) throw new Error('destination folder ancestry could not be verified');
    path.unshift({ id: folder.id, name: folder.name });
    next = folder.parent_id;
  }
  return path;
}

export const loadFolder = async (nodeId: string, signal?: AbortSignal) =>
  apiClient.call(getDriveNode, { params: { nodeId }, signal });
