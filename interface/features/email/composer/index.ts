export { default as ComposerHost } from './ComposerHost.svelte';
