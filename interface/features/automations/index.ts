export { default as WorkflowsPanel } from './WorkflowsPanel.svelte';
export { default as DriveAutomations } from './DriveAutomations.svelte';
export { default as ContextPanelHost } from './context/ContextPanelHost.svelte';
export { default as FolderShareDrawer } from './context/FolderShareDrawer.svelte';
