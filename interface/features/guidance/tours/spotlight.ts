import { findTarget, isElementVisible } from './elements.ts';

/** In pixels of the window, `r` is the corners' radius. */
export type SpotlightRect = { x: number; y: number; w: number; h: number; r: number };

const margin = 6;

/** Where the light falls; nowhere while the page doesn't show the element. */
function spotlightOn(target: string | undefined): SpotlightRect | undefined {
  const element = target && findTarget(document, target);
  if (!element || !isElementVisible(element)) return;
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x: x - margin, y: y - margin, w: width + 2 * margin, h: height + 2 * margin, r: 10 };
}

/**
 * Calls back whenever the light has to move. Pages load, fold and scroll under a step,
 * and looking at each drawn frame misses none of it.
 */
export function followSpotlight(
  target: string | undefined,
  onmove: (rect: SpotlightRect | undefined) => void
) {
  let last: string | undefined;
  let frame = 0;
  const look = () => {
    const rect = spotlightOn(target);
    const place = JSON.stringify(rect ?? null);
    if (place !== last) onmove(rect);
    last = place;
    frame = requestAnimationFrame(look);
  };
  look();
  return () => cancelAnimationFrame(frame);
}
