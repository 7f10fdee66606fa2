export { default as PublicEvidenceUploadPage } from './PublicEvidenceUploadPage.svelte';
