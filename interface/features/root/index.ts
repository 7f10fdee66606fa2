export { default as RootLayout } from './RootLayout.svelte';
export { default as ErrorPage } from './ErrorPage.svelte';
