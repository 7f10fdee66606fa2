export { default as NotificationsBell } from './NotificationsBell.svelte';
export { default as BellPanel } from './BellPanel.svelte';
export { default as NotificationsPage } from './NotificationsPage.svelte';
export { notificationStore } from './store.svelte.ts';
export { isAccountNotification, notificationTargetPath } from './targets.ts';
export { buildDriveDeepLink, buildPingDeepLink, isDriveLocationShown } from './drive-links.ts';
export {
  consumeDocumentPing,
  listDocumentPings,
  normalizeDocumentPing,
  pingFromNotification
} from './document-pings.ts';
export { shortCount, wordsOf } from './words.ts';
