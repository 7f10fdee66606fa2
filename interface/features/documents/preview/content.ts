/*
 * Fetches a document's bytes as a Blob from the first source that applies: a new file already in
 * hand, a content path, a received share, a drive node, and last the archive. The order matters,
 * since a record may carry several of these fields at once. `revision` reaches only the drive
 * request, and `download` only the one for a received share.
 */
import { getDocumentFile } from '#contract/archive.ts';
import { downloadDriveNode } from '#contract/drive-files.ts';
import { getReceivedContent } from '#contract/share-received.ts';
import { apiClient } from '#core/http.ts';
import type { DocumentPanel } from '../panel.ts';
import type { DocumentRecord } from '../record.ts';
import { isInternalActPreview } from './policy.ts';

/** The drive file that a record stands for; nothing for what lies elsewhere. */
export function nodeIdOf(record: DocumentRecord): string | undefined {
  if (record.received_share_id || record.preview_content_path) return;
  // The record's own id counts as a node only when `isDir` is exactly false. `{ id: 7, isDir:
  // false }` gives "7", but `{ id: 7 }` gives nothing, and `readContent` then asks the archive for
  // 7.
  const id = record.node_id ?? (record.isDir === false ? record.id : undefined);
  return id === undefined || id === null ? undefined : String(id as string | number);
}

type Source = Pick<DocumentPanel, 'item' | 'newDocumentFile'>;

/** The bytes of a document, wherever they lie. `download`: to be kept and not only to be shown. */
export async function readContent(
  { item, newDocumentFile }: Source,
  { signal, download, revision }: { signal?: AbortSignal; download?: boolean; revision?: string } = {}
): Promise<Blob> {
  if (newDocumentFile) return newDocumentFile;
  if (item.preview_content_path) {
    // The path comes from the record itself, so it has to pass this check before a request goes
    // out to it.
    if (!isInternalActPreview(item, 'pdf')) throw new Error('The address of this content is not one of ours');
    const path = String(item.preview_content_path).trim();
    return (await apiClient.get<Blob>(path, { responseType: 'blob', signal })).data;
  }
  if (item.received_share_id) {
    const params = { receivedId: String(item.received_share_id) };
    return apiClient.call(getReceivedContent, { params, query: download ? { download } : {}, signal });
  }
  const nodeId = nodeIdOf(item);
  if (nodeId) {
    const query = revision ? { expected_revision: revision } : {};
    return apiClient.call(downloadDriveNode, { params: { nodeId }, query, signal });
  }
  const documentId = item.document_id ?? item.id;
  if (documentId === undefined || documentId === null) {
    throw new Error('Document content identifier is unavailable');
  }
  return apiClient.call(getDocumentFile, { params: { documentId: String(documentId as string) }, signal });
}
