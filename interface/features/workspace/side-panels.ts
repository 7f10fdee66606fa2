import { calendar, companions, notes } from './companions.svelte.ts';

/** Opens the panels that lie beside any page of the company. */
export const sidePanels: Partial<Record<string, () => Promise<void>>> = {
  calendar: async () => {
    companions.mount(calendar);
    (await import('#features/calendar/index.ts')).calendarPanel.isOpen = true;
  },
  notes: async () => {
    companions.mount(notes);
    (await import('#features/notes/index.ts')).notesPanel.isOpen = true;
  }
};
