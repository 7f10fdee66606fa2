/** Where something lies, in degrees. */
export type Spot = { lat: number; lng: number };
/** A place on the flat map, whose whole width is 1; the map repeats to the left and right. */
export type FlatSpot = { x: number; y: number };
export type Bounds = { south: number; north: number; west: number; east: number };
export type View = { center: FlatSpot; zoom: number };
export type Size = { width: number; height: number };

/** Of a map's pictures; the whole world is one of them at zoom 0. */
export const tileSize = 256;
export const scaleOf = (zoom: number) => tileSize * 2 ** zoom;

/** Web Mercator, as all makers of such pictures draw them. */
export function flatten({ lat, lng }: Spot): FlatSpot {
  const sine = Math.sin((lat * Math.PI) / 180);
  return { x: (lng + 180) / 360, y: 0.5 - Math.log((1 + sine) / (1 - sine)) / (4 * Math.PI) };
}

/**
 * The smallest range that holds all; `east` lies beyond 180 where that range crosses the date line, so that places on both
 * its sides stay neighbours.
 */
export function boundsOf(spots: Spot[]): Bounds {
  const turned = spots.map(({ lng }) => ((lng % 360) + 360) % 360).sort((a, b) => a - b);
  const first = turned[0]!;
  let [west, widest] = [first, first + 360 - turned.at(-1)!];
  let last = first;
  for (const lng of turned) {
    if (lng - last > widest) [west, widest] = [lng, lng - last];
    last = lng;
  }
  let east = west + 360 - widest;
  if ((west + east) / 2 > 180) [west, east] = [west - 360, east - 360];
  let south = Infinity;
  let north = -Infinity;
  for (const { lat } of spots) {
    south = Math.min(south, lat);
    north = Math.max(north, lat);
  }
  return { south, north, west, east };
}

/** The view that shows all of a range, with a margin in pixels. */
export function fit(
  { south, north, west, east }: Bounds,
  { width, height }: Size,
  { margin = 48, closest = 18 } = {}
): View {
  const [from, to] = [flatten({ lat: north, lng: west }), flatten({ lat: south, lng: east })];
  const room = { x: Math.max(1, width - 2 * margin), y: Math.max(1, height - 2 * margin) };
  const scale = Math.min(room.x / (to.x - from.x), room.y / (to.y - from.y)) / tileSize;
  return {
    center: { x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 },
    zoom: Math.max(0, Math.min(closest, Math.log2(scale)))
  };
}

/** Where it lies in the window, in pixels; of the many worlds side by side in the one next to the middle. */
export function toWindow({ x, y }: FlatSpot, { center, zoom }: View, { width, height }: Size) {
  const scale = scaleOf(zoom);
  const way = x - center.x;
  return {
    left: width / 2 + (way - Math.round(way)) * scale,
    top: height / 2 + (y - center.y) * scale
  };
}
