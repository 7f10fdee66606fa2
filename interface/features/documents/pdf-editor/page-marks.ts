import type { PageChange } from '#documents/pdf/change-pages.ts';

/** Tells pages apart while they change places, and their copies in earlier states of the file. */
export type PageMark = symbol;

export const newMarks = (count: number): PageMark[] => Array.from({ length: count }, () => Symbol('page'));

/** The marks after a change, by which the file has `count` pages. */
export function changeMarks(marks: PageMark[], change: PageChange, count: number): PageMark[] {
  const changed = [...marks];
  const place = change.page - 1;
  if (change.type === 'move') changed.splice(change.target - 1, 0, ...changed.splice(place, 1));
  else if (change.type === 'delete') changed.splice(place, 1);
  else changed.splice(place + 1, 0, ...newMarks(count - marks.length));
  return changed;
}
