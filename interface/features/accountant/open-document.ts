import type { DeliveryDocType } from '#contract/accountant-delivery.ts';
import { getDriveNode } from '#contract/drive.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope } from '#core/request-scope.ts';
import { documentPanels, type DocumentPanelOptions } from '#features/documents/index.ts';

type Delivered = { name: string; doc_type: DeliveryDocType; doc_id: string };

/** A file that comes late must not lie over what the user has opened since. */
const opening = createRequestScope();

/** Beside the list, so that one can be looked through after the other. */
export function openDelivered({ name, doc_type: type, doc_id: id }: Delivered) {
  opening.invalidate();
  if (type === 'drive_file') return openFile(id);
  if (type === 'fiscal_receipt') documentPanels.open({ id, name, kind: 'fiscal-receipt' }, type);
  else documentPanels.open({ id }, type);
}

export async function openFile(nodeId: string, options?: DocumentPanelOptions) {
  const { signal } = opening.begin();
  try {
    const { node } = await apiClient.call(getDriveNode, { params: { nodeId }, signal });
    documentPanels.open({ ...node, workspace: undefined }, 'drive', options);
  } catch (error) {
    reportFailedDeed('errors.loadingDocuments', error);
  }
}
