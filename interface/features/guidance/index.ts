export { default as Guidance } from './Guidance.svelte';
export { default as HelpMenu } from './menu/HelpMenu.svelte';
export { default as ContextualHelpHeader } from './menu/ContextualHelpHeader.svelte';
