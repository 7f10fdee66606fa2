import type { Component } from 'svelte';

type Load = () => Promise<Component>;

/** What features show beside any company page. Each is loaded after the page, the last two when first opened. */
const documentDock: Load = () =>
  import('#features/documents/index.ts').then((feature) => feature.PreviewDock);
const guidance: Load = () => import('#features/guidance/index.ts').then((feature) => feature.Guidance);
export const calendarPanel: Load = () =>
  import('#features/calendar/index.ts').then((feature) => feature.CalendarPanel);
export const notesPanel: Load = () =>
  import('#features/notes/index.ts').then((feature) => feature.NotesPanel);

class Companions {
  mounted = $state.raw<Load[]>([documentDock, guidance]);

  mount(companion: Load) {
    if (!this.mounted.includes(companion)) this.mounted = [...this.mounted, companion];
  }
}

export const companions = new Companions();
