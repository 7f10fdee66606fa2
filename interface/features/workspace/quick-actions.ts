import type { IconName } from '#components/icons.ts';
import { addDocumentModalStore } from '#core/add-document-modals.ts';
import type { MessageKey } from '#core/language.svelte.ts';
import { calendarPanel, companions, notesPanel } from './companions.svelte.ts';

type QuickAction = { icon: IconName; labelKey: MessageKey; run: () => Promise<void> };

/** What the quick actions that the service offers do in the page; one that is missing here is not shown. */
export const quickActions: Partial<Record<string, QuickAction>> = {
  archive: {
    icon: 'lucide:archive',
    labelKey: 'creation.archiveDocument',
    run: async () => addDocumentModalStore.openArchiveModal()
  },
  calendar: {
    icon: 'lucide:calendar-days',
    labelKey: 'calendar.title',
    run: async () => {
      companions.mount(calendarPanel);
      (await import('#features/calendar/index.ts')).calendarPanel.isOpen = true;
    }
  },
  notes: {
    icon: 'lucide:sticky-note',
    labelKey: 'notes.title',
    run: async () => {
      companions.mount(notesPanel);
      (await import('#features/notes/index.ts')).notesPanel.isOpen = true;
    }
  }
};
