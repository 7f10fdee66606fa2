import type { Atom } from './paragraph-atoms.ts';
import type { Versions } from './versions.ts';

/** An edited piece of a paragraph. */
export type Piece = {
  /** What the editor wrote there. */
  edited: [from: number, to: number];
  /** Which atoms of the original the user has deleted with it, and at which one new text comes in. */
  gone: number[];
  at: number;
};
/** A text that two versions have in common. */
export type Rest = { at: number; otherAt: number; length: number };
type IsSame = (one: Atom, other: Atom) => boolean;

/** So much has to stay the same between two edits for them to be two; single letters are alike by chance. */
const shortestRest = 8;
/** So much is compared letter by letter at once; more would take seconds. */
const mostCompared = 2000;

const isSameText: IsSame = (one, other) => one.key === other.key;

/** What the user has left as it was when the document opened. */
export const findKept = (opened: Atom[], edited: Atom[]) =>
  findRests(opened, edited, isSameText, shortestRest);

export function findPieces({ original, opened, edited }: Versions<Atom[]>, places: Places, kept: Rest[]) {
  const isCut = (at: number, editedAt: number) =>
    !(
      isWholeAt(original, placeOf(original, places, at)) &&
      isWholeAt(opened, at) &&
      isWholeAt(edited, editedAt)
    );
  const pieces: Piece[] = [];
  let [from, editedFrom] = [0, 0];
  const end: Rest = { at: opened.length, otherAt: edited.length, length: 0 };
  for (const rest of [...kept, end]) {
    let { at, otherAt, length } = rest;
    for (; length > 0 && isCut(at, otherAt); length--) [at, otherAt] = [at + 1, otherAt + 1];
    while (length > 0 && isCut(at + length, otherAt + length)) length--;
    if (length === 0 && rest !== end) continue;
    if (at > from || otherAt > editedFrom) {
      pieces.push({
        edited: [editedFrom, otherAt],
        gone: places.slice(from, at).filter((place) => place !== undefined),
        at: placeOf(original, places, from)
      });
    }
    [from, editedFrom] = [at + length, otherAt + length];
  }
  return pieces;
}

/** Where the original has what the editor shows; what it doesn't show stands nowhere here. */
export type Places = (number | undefined)[];

export function findPlaces(original: Atom[], opened: Atom[], isSameObject: IsSame): Places {
  const isTwin: IsSame = (one, other) =>
    one.value === other.value &&
    one.isDeleted === other.isDeleted &&
    (one.value !== 'object' || isSameObject(one, other));
  const [texts, breaks] = [false, true].map((isBreak) =>
    [original, opened].map((atoms) =>
      atoms.flatMap(({ value }, at) => ((value === 'br page') === isBreak ? at : []))
    )
  ) as [[number[], number[]], [number[], number[]]];
  const find = (isSame: IsSame) => {
    const places = Array<number | undefined>(opened.length).fill(undefined);
    const [own, shown] = texts;
    const rests = findRests(
      own.map((at) => original[at]!),
      shown.map((at) => opened[at]!),
      isSame,
      1
    );
    for (const { at, otherAt, length } of rests) {
      for (let next = 0; next < length; next++) places[shown[otherAt + next]!] = own[at + next];
    }
    // A page break within text is shown behind all of it.
    for (const [at, place] of breaks[1].entries()) places[place] = breaks[0].at(at - breaks[1].length);
    return places;
  };
  // The editor shows some fields without their value, and others, such as those in links, as text.
  const places = find((one, other) => one.isInField === other.isInField && isTwin(one, other));
  return places.includes(undefined) ? find(isTwin) : places;
}

/** Page breaks before all text are shown as a format of the paragraph. */
export function shownFrom(original: Atom[], places: Places) {
  const start = original.findIndex(({ value }, at) => value !== 'br page' || places.includes(at));
  return start < 0 ? original.length : start;
}

/** Where the original goes on behind the first atoms that the editor shows, and can be parted. */
export function placeOf(original: Atom[], places: Places, count: number) {
  const last = places.slice(0, count).findLast((one) => one !== undefined);
  let place = last === undefined ? shownFrom(original, places) : last + 1;
  const next = places.slice(count).find((one) => one !== undefined) ?? original.length;
  while (place < next && !isWholeAt(original, place)) place++;
  return place;
}

/** What two versions have in common: how they begin and end, and between that the longest texts. */
function findRests(one: Atom[], other: Atom[], isSame: IsSame, shortest: number): Rest[] {
  const most = Math.min(one.length, other.length);
  let start = 0;
  while (start < most && isSame(one[start]!, other[start]!)) start++;
  let end = 0;
  while (end < most - start && isSame(one.at(-1 - end)!, other.at(-1 - end)!)) end++;
  const between = (from: Rest, to: Rest): Rest[] => {
    const [at, otherAt] = [from.at + from.length, from.otherAt + from.length];
    const [piece, otherPiece] = [one.slice(at, to.at), other.slice(otherAt, to.otherAt)].map((atoms) =>
      atoms.slice(0, mostCompared)
    ) as [Atom[], Atom[]];
    const found = longestRest(piece, otherPiece, isSame);
    if (found.length < shortest) return [];
    const rest = { ...found, at: at + found.at, otherAt: otherAt + found.otherAt };
    return [...between(from, rest), rest, ...between(rest, to)];
  };
  const first = { at: 0, otherAt: 0, length: start };
  const last = { at: one.length - end, otherAt: other.length - end, length: end };
  return [first, ...between(first, last), last];
}

function longestRest(one: Atom[], other: Atom[], isSame: IsSame): Rest {
  const longest = { at: 0, otherAt: 0, length: 0 };
  let lengths = new Uint32Array(other.length + 1);
  for (const [at, atom] of one.entries()) {
    const next = new Uint32Array(other.length + 1);
    for (let place = 0; place < other.length; place++) {
      if (!isSame(atom, other[place]!)) continue;
      const length = lengths[place]! + 1;
      next[place + 1] = length;
      if (length > longest.length)
        Object.assign(longest, { at: at + 1 - length, otherAt: place + 1 - length, length });
    }
    lengths = next;
  }
  return longest;
}

/** Pieces of one field or content control stay together. */
export const isWholeAt = (atoms: Atom[], at: number) =>
  !(at > 0 && at < atoms.length && atoms[at - 1]!.group > 0 && atoms[at - 1]!.group === atoms[at]!.group);
