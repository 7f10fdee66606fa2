import { goto } from '$app/navigation';
import { platformProvider } from '#platform/provider.ts';

export const sharePath = (shareId: string) => `/s/${encodeURIComponent(shareId)}`;
export const appLink = (shareId: string) => `velmora://s/${encodeURIComponent(shareId)}`;

/** A share link that somebody opens with the desktop application leads to its page here, signed in or not. */
export function followShareLinks() {
  return platformProvider.handedOver.onDeepLink(({ link }) => {
    const shareId = /^velmora:\/\/s\/([\w-]{16,128})$/.exec(link)?.[1];
    if (shareId) void goto(sharePath(shareId));
  });
}
