export { default as NotesBoardPage } from './NotesBoardPage.svelte';
export { default as NotesPanel } from './NotesPanel.svelte';
export { notesPanel } from './panel.svelte.ts';
