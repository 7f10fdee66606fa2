export type Rect = { left: number; top: number; width: number; height: number };

/** Tiles of one size, such as all folders or all files. */
export type TileSize = { leastWidth: number; height: number };
type Section = TileSize & { count: number; hasTitle?: boolean };

/** A row of tiles. `first` is the place of its first tile among all. */
export type TileRow = { number: number; first: number; count: number; columns: number } & Rect;

/** Between tiles, and larger between their sections. */
export const tileGap = 8;
const sectionGap = 16;
const titleHeight = 28;

/**
 * Where each tile of a grid lies. A grid draws only what is seen, so whoever looks for a tile (an arrow key, a
 * selection drawn with the pointer) reckons with places instead of elements.
 */
export class TileLayout {
  readonly rows: TileRow[] = [];
  /** Where the title of each section stands that has one. */
  readonly titles: { section: number; top: number }[] = [];
  readonly height: number;
  #rects?: Rect[];

  constructor(sections: Section[], width: number) {
    let top = 0;
    let first = 0;
    for (const [section, { count, leastWidth, height, hasTitle }] of sections.entries()) {
      if (count === 0) continue;
      if (first > 0) top += sectionGap - tileGap;
      if (hasTitle) {
        this.titles.push({ section, top });
        top += titleHeight;
      }
      const columns = Math.max(1, Math.floor((width + tileGap) / (leastWidth + tileGap)));
      const end = first + count;
      for (; first < end; first += columns) {
        this.rows.push({
          number: this.rows.length,
          first,
          count: Math.min(columns, end - first),
          columns,
          left: 0,
          top,
          width,
          height
        });
        top += height + tileGap;
      }
      first = end;
    }
    this.height = Math.max(0, top - tileGap);
  }

  /** One for each tile, in their order. */
  get rects() {
    return (this.#rects ??= this.rows.flatMap(({ count, columns, top, width, height }) => {
      const step = (width + tileGap) / columns;
      return Array.from({ length: count }, (_, column) => ({
        left: column * step,
        top,
        width: step - tileGap,
        height
      }));
    }));
  }

  rowsBetween(top: number, bottom: number) {
    const from = this.rows.findIndex((row) => row.top + row.height > top);
    if (from < 0) return [];
    const to = this.rows.findIndex((row, index) => index >= from && row.top >= bottom);
    return this.rows.slice(from, to < 0 ? undefined : to);
  }

  rowOf(place: number) {
    return this.rows.findLast(({ first }) => first <= place);
  }

  /** The places of the tiles that a rectangle touches. */
  placesWithin(area: Rect) {
    return this.rects.flatMap((rect, place) => (meet(rect, area) ? [place] : []));
  }
}

const meet = (a: Rect, b: Rect) =>
  a.left < b.left + b.width &&
  b.left < a.left + a.width &&
  a.top < b.top + b.height &&
  b.top < a.top + a.height;

/** The nearest card above (-1) or below (1). Of two that are equally near, the one that lies less to the side. */
export function findSpatialNeighbour(cards: Rect[], index: number, direction: -1 | 1) {
  const current = cards[index];
  if (!current) return undefined;
  const from = centreOf(current);
  let best: { place: number; cost: number } | undefined;
  for (const [place, card] of cards.entries()) {
    const centre = centreOf(card);
    const primary = (centre.y - from.y) * direction;
    if (place === index || primary <= 2) continue;
    const cost = primary * 4 + Math.abs(centre.x - from.x);
    if (!best || cost < best.cost) best = { place, cost };
  }
  return best?.place;
}

const centreOf = ({ left, top, width, height }: Rect) => ({ x: left + width / 2, y: top + height / 2 });

/** Where an arrow key, Home or End leads from a tile; the ends hold. */
export function nextPlace(cards: Rect[], place: number, key: string) {
  const last = cards.length - 1;
  const targets: Record<string, () => number> = {
    Home: () => 0,
    End: () => last,
    ArrowLeft: () => place - 1,
    ArrowRight: () => place + 1,
    ArrowUp: () => findSpatialNeighbour(cards, place, -1) ?? place - 1,
    ArrowDown: () => findSpatialNeighbour(cards, place, 1) ?? place + 1
  };
  const target = targets[key]?.();
  return target === undefined ? undefined : Math.min(Math.max(target, 0), last);
}
