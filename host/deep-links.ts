import { isListening, sendHeldToPage } from './main-window.ts';

const waiting: string[] = [];

/** Passes a "velmora:" link to the page, or keeps it until the page listens. */
export function openDeepLink(text: string): void {
  const link = normalizeDeepLink(text);
  if (!link) {
    console.warn('[deep-link] refused: not a link of this application');
    return;
  }
  waiting.push(link);
  sendWaitingLinks();
}

export function sendWaitingLinks(): void {
  if (!isListening('deep-link')) return;
  for (const link of waiting.splice(0)) sendHeldToPage('deep-link', { link });
}

export function normalizeDeepLink(text: unknown): string | null {
  if (typeof text !== 'string' || text.length > 2048) return null;
  const link = URL.parse(text);
  if (!link || link.protocol !== 'velmora:' || link.username || link.password || !link.hostname) return null;
  if (link.hostname.toLowerCase() !== 's') return link.href;

  const shareId = decode(link.pathname.replace(/^\/+/, ''));
  return shareId && /^[\w-]{16,128}$/.test(shareId) ? `velmora://s/${encodeURIComponent(shareId)}` : null;
}

function decode(text: string) {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}
