import { goto } from '$app/navigation';
import type { BadgeColor } from '#components/ColorBadge.svelte';
import { fileIcon } from '#components/file-look.ts';
import type { IconName } from '#components/icons.ts';
import { headParts } from '#components/page/head-parts.svelte.ts';
import type { AiSearchHit, DriveSearchHit } from '#contract/drive-search.ts';
import { getDriveNode } from '#contract/drive.ts';
import { regionPath } from '#core/addresses.ts';
import { documentTypeTone } from '#core/document-tone.ts';
import { reportFailure } from '#core/failures.ts';
import { formatDate } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { driveStore } from '../store/store.svelte.ts';
import { driveFailures } from '../store/failures.ts';

/** An answer to a question knows more about its document. */
export type SearchHit = DriveSearchHit & Partial<AiSearchHit>;

// Only folders have no type.
export const hitIcon = ({ name, mime_type: type }: Pick<SearchHit, 'name' | 'mime_type'>): IconName =>
  type ? fileIcon(name) : 'lucide:folder';

const colors = {
  info: 'blue',
  accent: 'indigo',
  warning: 'yellow',
  success: 'green',
  danger: 'red',
  muted: 'dark'
} satisfies Record<ReturnType<typeof documentTypeTone>, BadgeColor>;
export const kindColor = (kind: string) => colors[documentTypeTone(kind)];

/** What stands in small below a hit: where it lies, and what sets it apart from others like it. */
export function hitDetails(hit: SearchHit) {
  const others = (hit.parties ?? []).filter((party) => party !== hit.vendor && party !== hit.buyer);
  const named = (label: string, value?: string) => (value ? `${label}: ${value}` : '');
  return [
    hit.folder_names.join(' › '),
    hit.page ? `${translate('preview.page')} ${hit.page}` : '',
    hit.invoice_number && `#${hit.invoice_number}`,
    named(translate('aiSearch.field.dueDate'), formatDate(hit.due_date)),
    named(translate('aiSearch.field.vendor'), hit.vendor),
    named(translate('aiSearch.field.buyer'), hit.buyer),
    named(translate('aiSearch.field.parties'), others.join(', '))
  ].filter(Boolean);
}

/** A file opens beside the page where the user is; a folder is shown in the drive. */
export async function openHit({ id, mime_type, workspace_id }: SearchHit) {
  headParts.closeSearch();
  if (!mime_type) {
    const query = new URLSearchParams({ driveWs: workspace_id, driveOpen: id });
    await goto(regionPath(`/company/drive?${query}`));
    return;
  }
  try {
    const { node } = await apiClient.call(getDriveNode, { params: { nodeId: id } });
    driveStore.openFile(node);
  } catch (error) {
    reportFailure(error, driveFailures);
  }
}
