/*
 * Picks the label and icon of the preview's first tab by the kind of content.
 */
import type { IconName } from '#components/icons.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import type { PreviewKind } from './policy.ts';

/**
 * Partial, so a kind without an entry still compiles and gets the general document label and icon
 * below.
 */
const tabs: Partial<Record<PreviewKind, [PlainMessageKey, IconName]>> = {
  pdf: ['preview.document', 'mdi:file-pdf-box'],
  word: ['preview.wordDocument', 'mdi:file-word-outline'],
  excel: ['preview.spreadsheet', 'mdi:file-excel-outline'],
  presentation: ['preview.presentation', 'mdi:file-powerpoint-outline'],
  text: ['preview.textFile', 'mdi:file-document-outline'],
  image: ['preview.document', 'mdi:image-outline'],
  fiscal: ['preview.fiscalReceipt', 'mdi:receipt']
};

/** The first tab says what it holds. */
export function documentTabOf(kind: PreviewKind | undefined) {
  const [label, icon] = (kind && tabs[kind]) ?? (['preview.document', 'mdi:file-outline'] as const);
  // The table holds message keys, and the text is looked up at each call, not once when the module
  // loads.
  return { label: translate(label), icon };
}
