import { listFolderActivity, seeFolderActivity } from '#contract/drive-access.ts';
import { apiClient } from '#core/http.ts';

/** What others have changed in folders that companies share, and the user hasn't seen. */
class FolderActivityStore {
  newIds = $state.raw<ReadonlySet<string>>(new Set());

  async load(signal?: AbortSignal) {
    const { new_node_ids } = await apiClient.call(listFolderActivity, {
      query: { limit: 1 },
      signal,
      skipErrorReportPrompt: true
    });
    if (!signal?.aborted) this.newIds = new Set(new_node_ids);
  }

  async markNodeSeen(nodeId: string) {
    if (!this.newIds.has(nodeId)) return;
    this.newIds = new Set([...this.newIds].filter((id) => id !== nodeId));
    await apiClient.call(seeFolderActivity, { body: { node_id: nodeId }, skipErrorReportPrompt: true });
  }
}

export const folderActivityStore = new FolderActivityStore();
