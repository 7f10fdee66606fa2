/** How the zoom follows the room. Any other word fits the width, too. */
export type PdfFitMode = 'width' | 'page' | 'auto' | 'manual';
export type Size = { width: number; height: number };

const largestFit = 2.5;

/** The zoom at which the pages fill the room; nothing where there is none, or the user has set it himself. */
export function fitZoom(mode: PdfFitMode, room: Size, pages: readonly Size[], rotation = 0) {
  const [width, height] = [room.width - 1, room.height - 1];
  if (mode === 'manual' || pages.length === 0 || width <= 0 || height <= 0) return;
  const isTurned = rotation % 180 !== 0;
  const widest = largest(pages, isTurned ? 'height' : 'width');
  const tallest = largest(pages, isTurned ? 'width' : 'height');
  const widthFit = width / widest;
  const pageFit = Math.min(widthFit, height / tallest);
  // Small pages grow beyond their height, as long as they don't leave the width.
  const autoFit = Math.min(widthFit, Math.max(pageFit, Math.min(1.25, pageFit * 1.35)));
  return Math.min(largestFit, mode === 'auto' ? autoFit : mode === 'page' ? pageFit : widthFit);
}

const largest = (pages: readonly Size[], side: keyof Size) =>
  pages.reduce((most, page) => Math.max(most, page[side]), 0);
