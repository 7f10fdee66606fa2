import type { IconName } from '#components/icons.ts';
import { addDocumentModalStore } from '#core/add-document-modals.ts';
import { regionPath } from '#core/addresses.ts';
import { translate, translateAny } from '#core/language.svelte.ts';
import { newInvoicePath } from './new-documents.ts';

type Deed = {
  icon: IconName;
  /** Names its texts; else its id does. */
  key?: string;
  /** The page that it opens, without its region. */
  href?: () => string;
  /** Or what it does here. */
  run?: () => void;
};

/** What the quick actions that the service offers do in the page; one that is missing here is not shown. */
const deeds: Partial<Record<string, Deed>> = {
  invoice: { key: 'newInvoice', icon: 'lucide:file-plus', href: newInvoicePath },
  partner: { key: 'partners', icon: 'lucide:users', href: () => '/company/partners' },
  archive: { icon: 'lucide:archive', run: addDocumentModalStore.openArchiveModal },
  calendar: { icon: 'lucide:calendar-days', href: () => '/company/calendar' },
  notes: { icon: 'lucide:sticky-note', href: () => '/company/notes' },
  sync: { icon: 'lucide:refresh-cw' }
};

type Offered = { id: string; disabled_reason?: string | null };
export type QuickAction = ReturnType<typeof quickActions>[number];

/** What the service offers, as entries of a list in their usual order. */
export const quickActions = (offered: readonly Offered[]) =>
  Object.entries(deeds).flatMap(([id, deed]) => {
    const action = offered.find((one) => one.id === id);
    if (!action || !deed) return [];
    const texts = `dashboard.controlCenter.quickActions.${deed.key ?? id}`;
    return {
      id,
      label: translateAny(`${texts}.label`),
      icon: deed.icon,
      href: deed.href && regionPath(deed.href()),
      onselect: deed.run,
      disabled: Boolean(action.disabled_reason),
      hint: action.disabled_reason
        ? translate('dashboard.controlCenter.quickActions.sync.disabledReason')
        : translateAny(`${texts}.description`)
    };
  });
