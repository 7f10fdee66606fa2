import type { Component } from 'svelte';
import { askedFor, persistent } from '#core/persistent.ts';
import { loadPreviewDock } from '#features/documents/index.ts';

type Load = () => Promise<Component>;

/** What features show beside any company page, most of it when first needed. */
export const documentDock = askedFor(loadPreviewDock);
const guidance = persistent(async () => (await import('#features/guidance/index.ts')).Guidance);
/** Uploads begin in the drive and go on while the user works elsewhere. */
export const uploads = persistent(async () => (await import('#features/drive/index.ts')).DriveUploads);
/** Shows with a document who has pointed it out, and takes note that it was seen. */
export const openedPings = persistent(async () => (await import('#features/drive/index.ts')).OpenedPings);
/** Asks where files go that the operating system hands over. */
export const filesIntake = askedFor(
  async () => (await import('#features/drive/index.ts')).ContextFilesIntakeDialog
);
/** Tells of documents that other companies have sent. */
const announcement = persistent(
  async () => (await import('#features/drive/index.ts')).ReceivedSharesAnnouncement
);
export const loadCalendar = askedFor(() => import('#features/calendar/index.ts'));
export const calendar = async () => (await loadCalendar()).CalendarPanel;
/** Messages that are being written stay open while the user looks elsewhere. */
export const emailComposers = askedFor(
  async () => (await import('#features/email/composer/index.ts')).ComposerHost
);
export const loadNotes = askedFor(() => import('#features/notes/index.ts'));
export const notes = async () => (await loadNotes()).NotesPanel;

class Companions {
  mounted = $state.raw<Load[]>([]);

  /** What shows itself when it has something to say. It comes once the page that the user wants is drawn. */
  mountUnasked = () => [guidance, announcement].forEach((companion) => this.mount(companion));

  mount(companion: Load) {
    if (!this.mounted.includes(companion)) this.mounted = [...this.mounted, companion];
  }
}

export const companions = new Companions();
