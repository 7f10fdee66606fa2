import type { Point, Property } from './placing.ts';
import { scaleOf, type FlatSpot } from './projection.ts';

export type Cluster<P extends Property = Property> = { id: string; flat: FlatSpot; points: Point<P>[] };

/** In pixels: markers that are nearer would cover each other. */
const reach = 44;

/**
 * Gathers points that lie close together at a zoom. Each looks only into the squares around it, so ten thousand are no more
 * work for each than ten.
 */
export function gather<P extends Property>(points: readonly Point<P>[], zoom: number): Cluster<P>[] {
  const side = reach / scaleOf(zoom);
  const squares = new Map<number, Cluster<P>[]>();
  const clusters: Cluster<P>[] = [];
  for (const point of points) {
    const [column, row] = [Math.floor(point.flat.x / side), Math.floor(point.flat.y / side)];
    const near = findNear(point.flat, column, row);
    if (near) near.points.push(point);
    else {
      const cluster = { id: point.property.id, flat: point.flat, points: [point] };
      clusters.push(cluster);
      const square = squareOf(column, row);
      squares.set(square, [...(squares.get(square) ?? []), cluster]);
    }
  }
  // A marker stands in the middle of what it stands for.
  for (const cluster of clusters) cluster.flat = middleOf(cluster.points);
  return clusters;

  function findNear({ x, y }: FlatSpot, column: number, row: number) {
    for (let left = column - 1; left <= column + 1; left += 1)
      for (let top = row - 1; top <= row + 1; top += 1) {
        const near = squares
          .get(squareOf(left, top))
          ?.find(({ flat }) => Math.hypot(flat.x - x, flat.y - y) < side);
        if (near) return near;
      }
  }
}

/** A text for each of the squares around each point would cost more than all else. */
const squareOf = (column: number, row: number) => column * 2 ** 24 + row;

const middleOf = (points: { flat: FlatSpot }[]): FlatSpot => ({
  x: points.reduce((sum, { flat }) => sum + flat.x, 0) / points.length,
  y: points.reduce((sum, { flat }) => sum + flat.y, 0) / points.length
});

/** The first whole zoom at which they are no longer one marker; beyond the closest one they never part. */
export function zoomThatParts(points: Point[], closest: number) {
  for (let zoom = 0; zoom <= closest; zoom += 1) if (gather(points, zoom).length > 1) return zoom;
  return closest;
}
