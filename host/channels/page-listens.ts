import type { HeldEventName } from '#contract/bridge.ts';
import { sendWaitingLinks } from '../deep-links.ts';
import { isFromMainWindow, noteListening } from '../main-window.ts';
import { dispatchPendingFiles } from '../opened-files.ts';
import { serveNotice } from '../serve.ts';

const heldEvents: readonly unknown[] = [
  'viewer-open-file',
  'context-menu-files',
  'deep-link'
] satisfies HeldEventName[];

export const pageListens = serveNotice('page-listens', isFromMainWindow, async ({ event, listening }) => {
  if (!heldEvents.includes(event)) return;
  noteListening(event as HeldEventName, listening === true);
  sendWaitingLinks();
  await dispatchPendingFiles();
});
