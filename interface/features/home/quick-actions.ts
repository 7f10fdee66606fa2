import type { IconName } from '#components/icons.ts';
import type { ControlCenterData } from '#contract/home.ts';
import { newInvoicePath } from '#components/page/new-documents.ts';
import { addDocumentModalStore } from '#core/add-document-modals.ts';
import { translate, translateAny } from '#core/language.svelte.ts';

type QuickAction = ControlCenterData['quick_actions'][number];

type Definition = {
  /** Names the messages; else the action's id does. */
  key?: string;
  icon: IconName;
  /** The page that the action opens, without its region. */
  href?: () => string;
  /** Or what it does here. */
  run?: () => void;
};

const definitions: Partial<Record<string, Definition>> = {
  invoice: { key: 'newInvoice', icon: 'lucide:file-plus', href: newInvoicePath },
  partner: { key: 'partners', icon: 'lucide:users', href: () => '/company/partners' },
  archive: { icon: 'lucide:archive', run: addDocumentModalStore.openArchiveModal },
  calendar: { icon: 'lucide:calendar-days', href: () => '/company/calendar' },
  notes: { icon: 'lucide:sticky-note', href: () => '/company/notes' },
  sync: { icon: 'lucide:refresh-cw' }
};

/** A quick action of the service with its look and words; nothing for one that this page doesn't know. */
export function decorateQuickAction(action: QuickAction) {
  const definition = definitions[action.id];
  if (!definition) return undefined;
  const texts = `dashboard.controlCenter.quickActions.${definition.key ?? action.id}`;
  return {
    ...action,
    ...definition,
    labelText: translateAny(`${texts}.label`),
    descriptionText: translateAny(`${texts}.description`),
    disabledReasonText: action.disabled_reason
      ? translate('dashboard.controlCenter.quickActions.sync.disabledReason')
      : ''
  };
}
