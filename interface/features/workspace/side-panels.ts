import { calendarPanel, companions, notesPanel } from './companions.svelte.ts';

/** Opens the panels that lie beside any page of the company. */
export const sidePanels: Partial<Record<string, () => Promise<void>>> = {
  calendar: async () => {
    companions.mount(calendarPanel);
    (await import('#features/calendar/index.ts')).calendarPanel.isOpen = true;
  },
  notes: async () => {
    companions.mount(notesPanel);
    (await import('#features/notes/index.ts')).notesPanel.isOpen = true;
  }
};
