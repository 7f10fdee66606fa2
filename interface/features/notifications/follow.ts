import { goto } from '$app/navigation';
import { drawn } from '#core/drawn.ts';
import { navigateEvent } from './desktop-notices.ts';
import { notificationStore } from './store.svelte.ts';

let followers = 0;

/** For `onMount`: keeps the notifications up to date for as long as any component shows them. */
export function followNotifications() {
  followers += 1;
  if (followers === 1) {
    void drawn().then(() => {
      if (followers > 0) notificationStore.startNotificationPolling();
    });
    window.addEventListener(navigateEvent, openTarget);
  }
  return () => {
    followers -= 1;
    if (followers > 0) return;
    notificationStore.stopNotificationPolling();
    window.removeEventListener(navigateEvent, openTarget);
  };
}

const openTarget = (event: Event) => void goto((event as CustomEvent<{ target: string }>).detail.target);
