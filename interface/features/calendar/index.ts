export { default as CalendarPage } from './CalendarPage.svelte';
export { default as CalendarPanel } from './CalendarPanel.svelte';
export { calendarPanel } from './panel.svelte.ts';
