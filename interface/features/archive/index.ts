export { default as DocumentGroupsEditor } from './types/DocumentGroupsEditor.svelte';
export { default as StorageLocationsEditor } from './storages/StorageLocationsEditor.svelte';
export { default as ArchiveBookListPage } from './books/ArchiveBookListPage.svelte';
export { default as ArchiveBookDetailPage } from './books/ArchiveBookDetailPage.svelte';
export { default as ZapisniciManager } from './disposals/ZapisniciManager.svelte';
