import { preferences } from './preferences.svelte.ts';

export type WorkspaceMode = 'business' | 'documents';

/** In documents mode the company works with its drive alone. */
export const workspaceModeStore = {
  get current(): WorkspaceMode {
    return preferences.current?.layout_mode ?? 'business';
  },
  save: (mode: WorkspaceMode) => preferences.change({ layout_mode: mode })
};
