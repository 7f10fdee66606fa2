import { listDriveChildren, listDriveRoot, type DriveNode } from '#contract/drive.ts';
import { apiClient } from '#core/http.ts';

/** The folders inside a folder, or at the top of a drive. A rail and a picker show no files. */
export function loadFolders(
  workspaceId: string,
  folder: Pick<DriveNode, 'id'> | undefined,
  rootId: string,
  signal: AbortSignal
) {
  const options = { query: { folders_only: true }, signal, timeout: 20_000 };
  return !folder || folder.id === rootId
    ? apiClient.call(listDriveRoot, { params: { workspaceId }, ...options })
    : apiClient.call(listDriveChildren, { params: { nodeId: folder.id }, ...options });
}
