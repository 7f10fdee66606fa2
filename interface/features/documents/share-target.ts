import { drivePermission } from '#contract/drive.ts';
import type { ShareableItem, ShareItemType } from '#core/share-modal.svelte.ts';
import type { DocumentPanel } from './panel.ts';

/** What a link would lead to from this panel; nothing where the document can't be shared outwards. */
export function shareTargetOf({
  item,
  type,
  canShare,
  isNewDocument
}: Pick<DocumentPanel, 'item' | 'type' | 'canShare' | 'isNewDocument'>):
  { item: ShareableItem; itemType: ShareItemType } | undefined {
  if (!canShare || isNewDocument || item.received_share_id || item.id === undefined) return undefined;
  const { name, mime_type } = item;
  if (type === 'sales_invoice' || type === 'purchase_invoice') return { item, itemType: 'invoice' };
  if (type !== 'drive' && type !== 'document') return undefined;
  if (typeof item.document_id === 'string')
    return { item: { id: item.document_id, name, mime_type }, itemType: 'document' };
  return Number(item.allow_mask) & drivePermission.share ? { item, itemType: 'node' } : undefined;
}
