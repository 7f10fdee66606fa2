export { EmailRules } from './email-rules.svelte.ts';
export { actionIcons, conditionText, detailOf } from './words.ts';
