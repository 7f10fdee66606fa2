export { composerStore } from '#core/composers.svelte.ts';
export { default as ComposerHost } from './ComposerHost.svelte';
