export { default as FirstStepsPage } from './FirstStepsPage.svelte';
