import type { Atom } from './paragraph-atoms.ts';

type Range = [from: number, to: number];
/** An edited piece of a paragraph: where it stands in the original, in what the editor showed, and in what it wrote. */
export type Piece = { own: Range; shown: Range; edited: Range };

/** So much has to stay the same between two edits for them to be two; single letters are alike by chance. */
const shortestRest = 8;
/** Comparing longer pieces letter by letter would take seconds. */
const mostComparisons = 20_000_000;

export function findPieces(own: Atom[], shown: Atom[], edited: Atom[]): Piece[] {
  const start = commonStart(own, shown, edited);
  const end = commonEnd(own, shown, edited, start);
  return part([own, shown, edited], {
    own: [start.own, end.own],
    shown: [start.shared, shown.length - end.shared],
    edited: [start.shared, edited.length - end.shared]
  });
}

export const isTwin = (one: Atom, other: Atom) =>
  one.value === other.value && one.isDeleted === other.isDeleted;

/** Parts a piece around the longest text that is the same in both versions. */
function part(versions: [own: Atom[], shown: Atom[], edited: Atom[]], piece: Piece): Piece[] {
  const [own, shown, edited] = versions;
  let { at, editedAt, length } = longestRest(shown.slice(...piece.shown), edited.slice(...piece.edited));
  if (length < shortestRest) return [piece];
  at += piece.shown[0];
  editedAt += piece.edited[0];

  const places: number[] = [];
  for (let place = piece.own[0], next = piece.shown[0]; next < at + length; next++) {
    const found = findNext(own, place, shown[next]!, 1);
    if (found === undefined || found >= piece.own[1]) return [piece];
    places[next] = found;
    place = found + 1;
  }
  while (length > 0 && (cuts(own, places[at]!) || cuts(shown, at) || cuts(edited, editedAt))) {
    at++;
    editedAt++;
    length--;
  }
  const isCutAt = (rest: number) =>
    cuts(own, places[at + rest - 1]! + 1) || cuts(shown, at + rest) || cuts(edited, editedAt + rest);
  while (length > 0 && isCutAt(length)) length--;
  if (length < shortestRest) return [piece];

  const before: Piece = {
    own: [piece.own[0], places[at]!],
    shown: [piece.shown[0], at],
    edited: [piece.edited[0], editedAt]
  };
  const behind: Piece = {
    own: [places[at + length - 1]! + 1, piece.own[1]],
    shown: [at + length, piece.shown[1]],
    edited: [editedAt + length, piece.edited[1]]
  };
  return [...part(versions, before), ...part(versions, behind)];
}

function longestRest(shown: Atom[], edited: Atom[]) {
  const longest = { at: 0, editedAt: 0, length: 0 };
  if (shown.length * edited.length > mostComparisons) return longest;
  let lengths = new Uint32Array(edited.length + 1);
  for (const [at, { key }] of shown.entries()) {
    const next = new Uint32Array(edited.length + 1);
    for (let place = 0; place < edited.length; place++) {
      if (edited[place]!.key !== key) continue;
      const length = lengths[place]! + 1;
      next[place + 1] = length;
      if (length > longest.length)
        Object.assign(longest, { at: at + 1 - length, editedAt: place + 1 - length, length });
    }
    lengths = next;
  }
  return longest;
}

/** Pieces of one field or content control stay together. */
const cuts = (atoms: Atom[], at: number) =>
  at > 0 && at < atoms.length && atoms[at - 1]!.group > 0 && atoms[at - 1]!.group === atoms[at]!.group;

/** How many atoms from the start are untouched, and where they end in the original. */
function commonStart(own: Atom[], shown: Atom[], edited: Atom[]) {
  const ends = [0];
  for (let at = 0; at < Math.min(shown.length, edited.length) && shown[at]!.key === edited[at]!.key; at++) {
    const found = findNext(own, ends[at]!, shown[at]!, 1);
    if (found === undefined) break;
    ends.push(found + 1);
  }
  let shared = ends.length - 1;
  while (shared > 0 && (cuts(own, ends[shared]!) || cuts(shown, shared) || cuts(edited, shared))) shared--;
  return { shared, own: ends[shared]! };
}

function commonEnd(own: Atom[], shown: Atom[], edited: Atom[], start: { shared: number; own: number }) {
  const starts = [own.length];
  const most = Math.min(shown.length, edited.length) - start.shared;
  for (let count = 0; count < most && shown.at(-1 - count)!.key === edited.at(-1 - count)!.key; count++) {
    const found = findNext(own, starts[count]! - 1, shown.at(-1 - count)!, -1);
    if (found === undefined || found < start.own) break;
    starts.push(found);
  }
  let shared = starts.length - 1;
  const isCutAt = (rest: number) =>
    cuts(own, starts[rest]!) || cuts(shown, shown.length - rest) || cuts(edited, edited.length - rest);
  while (shared > 0 && isCutAt(shared)) shared--;
  return { shared, own: starts[shared]! };
}

/** The editor doesn't show all breaks, objects and deleted words, but every letter that stands. */
function findNext(own: Atom[], from: number, sought: Atom, step: 1 | -1) {
  for (let at = from; own[at]; at += step) {
    const atom = own[at]!;
    if (isTwin(atom, sought)) return at;
    if (isLetter(atom) && !atom.isDeleted) return;
  }
}

const isLetter = ({ value }: Atom) => value.length === 1;
