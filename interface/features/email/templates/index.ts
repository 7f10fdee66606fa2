export { default as EmailTemplateEditor } from './EmailTemplateEditor.svelte';
export { default as EmailSignatureEditor } from './EmailSignatureEditor.svelte';
