export type Size = { width: number; height: number };
export type Point = { x: number; y: number };
/** In points from the top-left corner of the page as it is shown. */
export type Box = Point & Size;
export type Corner = 'nw' | 'ne' | 'sw' | 'se';

/** Smaller ones can't be read; a click or a slip of the pointer makes one of the usual size. */
export const smallest: Size = { width: 60, height: 24 };
const usual: Size = { width: 170, height: 56 };

const within = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));

/** Keeps its size where the page has room for it. */
export function keepOnPage(box: Box, page: Size): Box {
  const width = Math.min(box.width, page.width);
  const height = Math.min(box.height, page.height);
  return {
    x: within(box.x, 0, page.width - width),
    y: within(box.y, 0, page.height - height),
    width,
    height
  };
}

const between = (one: Point, other: Point): Box => ({
  x: Math.min(one.x, other.x),
  y: Math.min(one.y, other.y),
  width: Math.abs(one.x - other.x),
  height: Math.abs(one.y - other.y)
});

const onPage = ({ x, y }: Point, page: Size) => ({
  x: within(x, 0, page.width),
  y: within(y, 0, page.height)
});

export function drawBox(start: Point, end: Point, page: Size): Box {
  const drawn = between(onPage(start, page), onPage(end, page));
  const isLargeEnough = drawn.width >= smallest.width && drawn.height >= smallest.height;
  return isLargeEnough ? drawn : keepOnPage({ ...usual, x: drawn.x, y: drawn.y }, page);
}

/** The opposite corner stays. `ratio` keeps the proportions, for Shift. */
export function resizeBox(box: Box, corner: Corner, pointer: Point, page: Size, ratio?: number): Box {
  const isLeft = corner.endsWith('w');
  const isTop = corner.startsWith('n');
  const anchor = { x: box.x + (isLeft ? box.width : 0), y: box.y + (isTop ? box.height : 0) };
  const { x, y } = onPage(pointer, page);
  let width = Math.max(smallest.width, isLeft ? anchor.x - x : x - anchor.x);
  let height = Math.max(smallest.height, isTop ? anchor.y - y : y - anchor.y);
  if (ratio) {
    if (Math.abs(height - width / ratio) <= Math.abs(width - height * ratio)) height = width / ratio;
    else width = height * ratio;
  }
  return keepOnPage(
    { x: isLeft ? anchor.x - width : anchor.x, y: isTop ? anchor.y - height : anchor.y, width, height },
    page
  );
}
