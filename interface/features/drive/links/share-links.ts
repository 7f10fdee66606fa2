import { createShareLink as createLink } from '#contract/share.ts';
import { copyText } from '#core/copy-text.ts';
import { apiClient } from '#core/http.ts';
import type { ShareableItem, ShareItemType } from '#core/share-modal.svelte.ts';

type Body = NonNullable<Parameters<typeof apiClient.call<typeof createLink>>[1]>['body'];
type ShareLinkOptions = {
  /** In days. */
  expiresIn?: unknown;
  /** False leaves the clipboard alone. */
  copy?: boolean;
  throwOnCopyError?: boolean;
  /** What else holds for the link, from its first moment on. */
  conditions?: Partial<Body>;
};

const usualDays = 7;
const idFields = { node: 'node_id', document: 'document_id', invoice: 'invoice_id' } as const;

/** Makes a link, and puts its address into the clipboard. The link is there even where copying fails. */
export async function createShareLink(
  item: ShareableItem | null | undefined,
  itemType: ShareItemType = 'node',
  { expiresIn, copy = true, throwOnCopyError = true, conditions = {} }: ShareLinkOptions = {}
) {
  const id = String(item?.id ?? '').trim();
  if (!id) throw new Error('A shareable item is required');
  if (itemType === 'node' && item?.isDir) throw new Error('Folder sharing is not available yet');
  const days = Number(expiresIn);
  const link = await apiClient.call(createLink, {
    body: {
      allow_download: true,
      watermark: false,
      expires_in: Number.isFinite(days) && days > 0 ? days : usualDays,
      [idFields[itemType]]: id,
      ...conditions
    }
  });
  let copyError: unknown = null;
  if (copy && link.url) {
    try {
      await copyText(link.url);
    } catch (error) {
      if (throwOnCopyError) throw error;
      copyError = error;
    }
  }
  return { ...link, copied: Boolean(copy && link.url && !copyError), copyError };
}
