import type { Component } from 'svelte';

type Load = () => Promise<Component>;

/** A connection that fails for a moment must not cost the user these until he loads the page anew. */
const persistent =
  (load: Load): Load =>
  async () => {
    for (;;) {
      try {
        return await load();
      } catch {
        await new Promise((resolve) => setTimeout(resolve, 3000));
      }
    }
  };

/** What features show beside any company page. Each is loaded after the page, the last two when first opened. */
const documentDock = persistent(async () => (await import('#features/documents/index.ts')).PreviewDock);
const guidance = persistent(async () => (await import('#features/guidance/index.ts')).Guidance);
export const calendarPanel = persistent(
  async () => (await import('#features/calendar/index.ts')).CalendarPanel
);
export const notesPanel = persistent(async () => (await import('#features/notes/index.ts')).NotesPanel);

class Companions {
  mounted = $state.raw<Load[]>([documentDock, guidance]);

  mount(companion: Load) {
    if (!this.mounted.includes(companion)) this.mounted = [...this.mounted, companion];
  }
}

export const companions = new Companions();
