export { default as NotificationsBell } from './NotificationsBell.svelte';
/** What the bell opens; it loads with the first press otherwise. */
export const loadBellPanel = () => import('./BellPanel.svelte');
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
