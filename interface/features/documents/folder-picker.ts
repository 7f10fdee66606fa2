import type { Component } from 'svelte';

type FolderPicker = Component<
  { workspaceId: string; rootNodeId: string; workspaceName?: string; selectedId?: string },
  object,
  'selectedId'
>;

/** The drive builds on the documents, so the shell lends them its folders: `loadFolderPicker` says how. */
export const drive: { loadFolderPicker?: () => Promise<FolderPicker> } = {};
