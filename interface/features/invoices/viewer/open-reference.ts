import { Action } from '#core/action.svelte.ts';
import { openLinkedInvoice } from './store.svelte.ts';

const open = new Action({
  label: 'preview.openInvoice',
  icon: 'lucide:file-text',
  run: (id: string) => openLinkedInvoice(id)
});

/** Follows a relation to another invoice; a failure is told to the user. */
export const openReference = ({ id }: { id: string }) => open.start(id);
