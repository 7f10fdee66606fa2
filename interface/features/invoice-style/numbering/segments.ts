import type { NumberingSegment, NumberingTag } from '#domain/numbering.ts';

export const numberingTags = ['prefix', 'number', 'year', 'month'] as const satisfies NumberingTag[];

/** A part of the pattern on the screen; the key stays with it wherever it is dragged. */
export type KeyedSegment = { key: number; segment: NumberingSegment };

export const isTag = (segment: NumberingSegment): segment is { id: NumberingTag } => 'id' in segment;

/** Puts a part before the one that stands at `to` now; the length of the list means its end. */
export function moveSegment<Each>(segments: readonly Each[], from: number, to: number): Each[] {
  const rest = segments.filter((_, index) => index !== from);
  const place = to > from ? to - 1 : to;
  return [...rest.slice(0, place), segments[from]!, ...rest.slice(place)];
}
