import type { Component } from 'svelte';

type FolderPicker = Component<
  { workspaceId: string; rootNodeId: string; workspaceName?: string; selectedId?: string },
  object,
  'selectedId'
>;

type SaveReceived = Component<{ receivedId: string; onclose: () => void }>;

/** The drive builds on the documents, so the shell lends them what they need of it. */
export const drive: {
  loadFolderPicker?: () => Promise<FolderPicker>;
  /** Puts what another company has sent into a folder. */
  loadSaveReceived?: () => Promise<SaveReceived>;
} = {};
