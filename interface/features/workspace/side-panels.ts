import { calendar, companions, loadCalendar, loadNotes, notes } from './companions.svelte.ts';

/** Opens the panels that lie beside any page of the company. */
export const sidePanels: Partial<Record<string, () => Promise<void>>> = {
  calendar: async () => {
    companions.mount(calendar);
    (await loadCalendar()).calendarPanel.isOpen = true;
  },
  notes: async () => {
    companions.mount(notes);
    (await loadNotes()).notesPanel.isOpen = true;
  }
};
