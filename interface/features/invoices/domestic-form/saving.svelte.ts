export * from '../saving.svelte.ts';
