import { towns, type Town } from './placing.ts';
import { scaleOf, tileSize, toWindow, type Size, type View } from './projection.ts';

// ---- Pictures of a tile service

export type Tile = { key: string; address: string; left: number; top: number; side: number };
const finest = 19;

/** The pictures in sight, and those around them. `address` has the places {z}, {x} and {y}. */
export function tilesOf(view: View, size: Size, address: string): Tile[] {
  const z = Math.max(0, Math.min(finest, Math.round(view.zoom)));
  const count = 2 ** z;
  const side = scaleOf(view.zoom) / count;
  const corner = {
    x: view.center.x * count - size.width / 2 / side,
    y: view.center.y * count - size.height / 2 / side
  };
  const tiles: Tile[] = [];
  const [lastColumn, lastRow] = [corner.x + size.width / side, corner.y + size.height / side];
  for (let row = Math.floor(corner.y) - 1; row <= lastRow + 1; row += 1)
    for (let column = Math.floor(corner.x) - 1; column <= lastColumn + 1; column += 1) {
      if (row < 0 || row >= count) continue;
      const x = ((column % count) + count) % count;
      tiles.push({
        key: `${z}/${column}/${row}`,
        address: address.replace('{z}', String(z)).replace('{x}', String(x)).replace('{y}', String(row)),
        left: (column - corner.x) * side,
        top: (row - corner.y) * side,
        side
      });
    }
  return tiles;
}

// ---- Plain ground

export type Label = { town: Town; left: number; top: number; width: number; nameTop?: number };

/** From which zoom on towns of a size are drawn. */
const firstZoom = [0, 0, 7.5, 9.6];
/** How wide they are, roughly and in kilometres, and the least in pixels. */
const widths = [0, 7, 3, 1.2];
const leastWidths = [0, 14, 10, 7];
const equator = 40_075;
const letterWidths = [0, 9.4, 7.2, 6.4];
/** A name stands below its town, where a marker on the town leaves it free, else above. */
const nameWays = [20, -20];
const halfLine = 7;
const halfMarker = 12;
type Box = { left: number; right: number; top: number; bottom: number };

/** The towns in sight, larger ones first; one whose name would lie on another's, or on a marker, stays without. */
export function townsOf(view: View, size: Size, markers: { left: number; top: number }[]): Label[] {
  const taken: Box[] = markers.map(({ left, top }) => ({
    left: left - halfMarker,
    right: left + halfMarker,
    top: top - halfMarker,
    bottom: top + halfMarker
  }));
  const isFree = (box: Box) =>
    !taken.some(
      (other) =>
        box.left < other.right && box.right > other.left && box.top < other.bottom && box.bottom > other.top
    );
  const widthOf = ({ size: rank, lat }: Town) => {
    const kilometre = scaleOf(view.zoom) / (equator * Math.cos((lat * Math.PI) / 180));
    return Math.max(leastWidths[rank]!, widths[rank]! * kilometre);
  };
  const cities: { left: number; top: number; reach: number }[] = [];
  return [...towns.values()]
    .flat()
    .filter((town) => view.zoom >= firstZoom[town.size]!)
    .map((town) => ({ town, width: widthOf(town), ...toWindow(town.flat, view, size) }))
    .filter(
      ({ left, top }) =>
        left > -tileSize && left < size.width + tileSize && top > -tileSize && top < size.height + tileSize
    )
    .sort((one, other) => one.town.size - other.town.size)
    .filter(({ town, left, top, width }) => {
      // The quarters of a city are no towns.
      if (town.size === 3)
        return !cities.some((city) => Math.hypot(city.left - left, city.top - top) < city.reach);
      cities.push({ left, top, reach: width * 0.6 });
      return true;
    })
    .map((place) => {
      const half = (place.town.name.length * letterWidths[place.town.size]!) / 2;
      const boxes = nameWays.map((way) => ({
        left: place.left - half,
        right: place.left + half,
        top: place.top + way - halfLine,
        bottom: place.top + way + halfLine
      }));
      const box = boxes.find(isFree);
      if (box) taken.push(box);
      return { ...place, nameTop: box && box.top + halfLine };
    });
}
