import type { DeliveryDocType } from '#contract/accountant-delivery.ts';
import { documentPanels } from '#features/documents/index.ts';

type Delivered = { name: string; doc_type: DeliveryDocType; doc_id: string };

/** Beside the list, so that one can be looked through after the other. */
export function openDelivered({ name, doc_type: type, doc_id: id }: Delivered) {
  if (type === 'drive_file') documentPanels.open({ id, node_id: id, name }, 'drive');
  else if (type === 'fiscal_receipt') documentPanels.open({ id, name, kind: 'fiscal-receipt' }, type);
  else documentPanels.open({ id }, type);
}
