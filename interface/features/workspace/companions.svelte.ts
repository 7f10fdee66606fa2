import type { Component } from 'svelte';
import { persistent } from '#core/persistent.ts';
import { loadPreviewDock } from '#features/documents/index.ts';

type Load = () => Promise<Component>;

/** What features show beside any company page. Guidance is loaded after the page, the others when first needed. */
export const documentDock = persistent(loadPreviewDock);
const guidance = persistent(async () => (await import('#features/guidance/index.ts')).Guidance);
/** Uploads begin in the drive and go on while the user works elsewhere. */
export const driveUploads = persistent(async () => (await import('#features/drive/index.ts')).DriveUploads);
/** Asks where files go that the operating system hands over. */
export const filesIntake = persistent(
  async () => (await import('#features/drive/index.ts')).ContextFilesIntakeDialog
);
/** Tells of documents that other companies have sent. */
const announcement = persistent(
  async () => (await import('#features/drive/index.ts')).ReceivedSharesAnnouncement
);
export const calendarPanel = persistent(
  async () => (await import('#features/calendar/index.ts')).CalendarPanel
);
export const notesPanel = persistent(async () => (await import('#features/notes/index.ts')).NotesPanel);

class Companions {
  mounted = $state.raw<Load[]>([guidance, announcement]);

  mount(companion: Load) {
    if (!this.mounted.includes(companion)) this.mounted = [...this.mounted, companion];
  }
}

export const companions = new Companions();
