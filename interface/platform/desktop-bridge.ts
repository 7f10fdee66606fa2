import type { VelmoraBridge } from '#contract/bridge.ts';

declare global {
  var velmora: VelmoraBridge | undefined;
}

// Another script may define a global of this name; only the host's object has both parts.
const hasBridge = Boolean(globalThis.velmora?.window && globalThis.velmora.platform);

/** The host's bridge, or nothing in a browser and outside a page. */
export const desktopBridge = hasBridge ? globalThis.velmora : undefined;

/** The desktop's second windows get no bridge, but they share storage and session with the main one. */
const isSecondWindow = Boolean(
  (globalThis as { __VELMORA_CONFIG__?: { isDesktop?: boolean } }).__VELMORA_CONFIG__?.isDesktop
);

export const runtime = hasBridge || isSecondWindow ? 'electron' : 'web';
