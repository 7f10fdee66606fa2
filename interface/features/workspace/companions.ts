import type { Component } from 'svelte';

/**
 * What features show on every company page, such as a side panel or a prompt.
 * Each is loaded once the company is open, so that the first page doesn't wait for it.
 */
export const companions: (() => Promise<Component>)[] = [
  () => import('#features/documents/index.ts').then((feature) => feature.PreviewDock),
  () => import('#features/calendar/index.ts').then((feature) => feature.CalendarPanel),
  () => import('#features/notes/index.ts').then((feature) => feature.NotesPanel)
];
