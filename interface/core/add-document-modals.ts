import { writable } from 'svelte/store';
import { coreApi } from './core-api.ts';

export const mayArchive = () => coreApi.hasPermission('archive-document');

type Modals = {
  /** The wizard that archives a document. */
  archiveModal: boolean;
  /** The upload of fiscal receipts. */
  fiscalModal: boolean;
  syncModal: boolean;
  biznisoftModal: boolean;
  /** The file with which the archive wizard starts. */
  preloadedFile: File | null;
};

const closed: Modals = {
  archiveModal: false,
  fiscalModal: false,
  syncModal: false,
  biznisoftModal: false,
  preloadedFile: null
};

const { subscribe, set, update } = writable(closed);
type Modal = Exclude<keyof Modals, 'preloadedFile'>;
const open = (modal: Modal) => () => set({ ...closed, [modal]: true });
const close = (modal: Modal) => () =>
  update((modals) => ({ ...modals, [modal]: false, preloadedFile: null }));

/** Which of the dialogs is open by which documents are added. Opening one closes the others. */
export const addDocumentModalStore = {
  subscribe,
  openArchiveModal: open('archiveModal'),
  openArchiveWithFile: (file: File) => set({ ...closed, archiveModal: true, preloadedFile: file }),
  closeArchiveModal: close('archiveModal'),
  openFiscalModal: open('fiscalModal'),
  closeFiscalModal: close('fiscalModal'),
  openSyncModal: open('syncModal'),
  closeSyncModal: close('syncModal'),
  openBiznisoftModal: open('biznisoftModal'),
  closeBiznisoftModal: close('biznisoftModal'),
  clearPreloadedFile: () => update((modals) => ({ ...modals, preloadedFile: null })),
  reset: () => set(closed)
};
