import { getDespatchAdvice } from '#contract/despatch-advices.ts';
import { Action } from '#core/action.svelte.ts';
import { apiClient } from '#core/http.ts';
import { advicePanelType, documentPanels } from '#features/documents/index.ts';
import type { PreviewReference } from '../list/Reference.svelte';
import { openLinkedInvoice } from './store.svelte.ts';

const open = new Action({
  label: 'preview.openInvoice',
  icon: 'lucide:file-text',
  run: (id: string) => openLinkedInvoice(id)
});

const openAdvice = new Action({
  label: 'preview.openDespatch',
  icon: 'lucide:truck',
  run: async (adviceId: string) => {
    const { data: advice } = await apiClient.call(getDespatchAdvice, { params: { adviceId } });
    if (advice) documentPanels.open(advice, advicePanelType(advice), {});
  }
});

/** Follows a relation to another document, an invoice if nothing else is said; a failure is told to the user. */
export const openReference: PreviewReference = ({ id, doc_kind: kind = 'invoice' }) =>
  kind === 'invoice' ? open.start(id) : openAdvice.start(id);
