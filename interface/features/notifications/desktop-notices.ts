import type { Notification as Entry } from '#contract/notifications.ts';
import { coreApi } from '#core/core-api.ts';
import { notificationHref } from './targets.ts';
import { wordsOf } from './words.ts';

const shownFor = 8000;
export const navigateEvent = 'velmora:navigate';

/** Tells of a notification outside the application. `onopen` runs when the user clicks it. */
export function showDesktopNotice(entry: Entry, onopen: (entry: Entry) => unknown) {
  if (!('Notification' in globalThis) || Notification.permission !== 'granted') return;
  if (entry.category === 'email' && localStorage.getItem('email_notifications') === 'false') return;

  const { title, subtitle, body } = wordsOf(entry);
  const target = notificationHref(entry, coreApi.getCompanyID());
  try {
    const notice = new Notification(title || 'Velmora', {
      body: [...new Set([subtitle, body])].filter(Boolean).join('\n'),
      icon: '/velmora.png',
      silent: entry.importance === 'low',
      // A newer notice of the same group takes the place of the older one.
      tag: `velmora-${entry.group_key}`
    });
    notice.onclick = () => {
      window.focus();
      notice.close();
      onopen(entry);
      if (target) window.dispatchEvent(new CustomEvent(navigateEvent, { detail: { target } }));
    };
    setTimeout(() => notice.close(), shownFor);
  } catch {
    // Some browsers allow notices and refuse to make one; the list has it anyway.
  }
}
