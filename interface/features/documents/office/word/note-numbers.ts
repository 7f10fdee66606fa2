import type { Mark, Node } from 'prosemirror-model';
import { Plugin, type EditorState, type Transaction } from 'prosemirror-state';
import type { EditorView } from 'prosemirror-view';

/** What makes the number of a note, and how it is raised: by itself or by a style. */
const ofNumbers = new Set(['footnoteRef', 'superscript', 'runStyle']);

/**
 * To the library the number of a footnote is a marked text, and the mark would go on in what is typed behind it; of
 * that it saves nothing but the note. So typing goes on as ordinary text.
 */
export const plainBehindNotes = () =>
  new Plugin({
    appendTransaction: (transactions, before, state) => {
      const { tr, selection } = state;
      if (selection.empty && isNumber(typedMarks(state)) && !isTyped(transactions, before)) {
        tr.setStoredMarks(typedMarks(state).filter(({ type }) => !ofNumbers.has(type.name)));
      }
      // Nor does a word that takes the place of a number become one.
      const { from } = before.selection;
      if (selection.empty && selection.to > from && isTyped(transactions, before)) {
        removeNumber(tr, from, selection.to);
      }
      // The first letter may be there before the place is known.
      for (const [start, end] of writtenRanges(transactions)) {
        const mark = numberWithin(state.doc, start, end);
        if (mark && standsBeside(state.doc, mark, start, end)) removeNumber(tr, start, end);
      }
      return tr.docChanged || tr.storedMarksSet ? tr : null;
    }
  });

function removeNumber(tr: Transaction, from: number, to: number) {
  for (const name of ofNumbers) {
    const mark = tr.doc.type.schema.marks[name];
    if (mark) tr.removeMark(from, to, mark);
  }
}

/** Where the transactions have put something, as places of the document after them. */
function writtenRanges(transactions: readonly Transaction[]) {
  let ranges: [start: number, end: number][] = [];
  for (const one of transactions) {
    const isOld = one.getMeta('paste') || one.getMeta('history$');
    for (const map of one.mapping.maps) {
      ranges = ranges.map(([start, end]) => [map.map(start, 1), map.map(end, -1)]);
      if (!isOld) map.forEach((_from, _to, start, end) => void (end > start && ranges.push([start, end])));
    }
  }
  return ranges;
}

function numberWithin(doc: Node, from: number, to: number) {
  let found: Mark | undefined;
  doc.nodesBetween(from, to, ({ marks }) => {
    found ??= marks.find(({ type }) => type.name === 'footnoteRef');
  });
  return found;
}

const standsBeside = (doc: Node, mark: Mark, from: number, to: number) =>
  doc.rangeHasMark(0, from, mark) || doc.rangeHasMark(to, doc.content.size, mark);

/**
 * The library shows the numbers by which a file knows its notes, but counts the notes below the text from 1. Here both
 * are counted, also after one has come or gone.
 */
export const countedNotes = () =>
  new Plugin({
    appendTransaction: (transactions, _before, state) =>
      transactions.some(({ docChanged }) => docChanged) ? countNotes(state) : null
  });

/** Before the first edit, so that the new numbers aren't taken for one. */
export function countNotesAtStart({ state, dispatch }: EditorView) {
  const counted = countNotes(state);
  if (counted) dispatch(counted.setMeta('addToHistory', false));
}

function countNotes({ doc, tr }: EditorState) {
  const counts = new Map<string, string[]>();
  const wrong: { at: number; node: Node; text: string }[] = [];
  doc.descendants((node, at) => {
    const note = node.isText && node.marks.find(({ type }) => type.name === 'footnoteRef');
    if (!note) return;
    const { id, noteType } = note.attrs as { id: string; noteType: string };
    const ids = counts.get(noteType) ?? [];
    counts.set(noteType, ids);
    // Who typed into a number has left two pieces of it.
    const isRest = ids.includes(id);
    if (!isRest) ids.push(id);
    const text = isRest ? '' : String(ids.length);
    if (node.text !== text) wrong.push({ at, node, text });
  });
  for (const { at, node, text } of wrong.reverse())
    tr.replaceWith(at, at + node.nodeSize, text ? doc.type.schema.text(text, node.marks) : []);
  return tr.docChanged ? tr : null;
}

/** Whether something was typed over a selection that begins with the number of a note. */
const isTyped = (transactions: readonly Transaction[], before: EditorState) =>
  !before.selection.empty &&
  isNumber(typedMarks(before)) &&
  transactions.some((one) => one.docChanged && !one.getMeta('paste') && !one.getMeta('history$'));

const isNumber = (marks: readonly Mark[]) => marks.some(({ type }) => type.name === 'footnoteRef');

function typedMarks({ selection, storedMarks }: EditorState) {
  const { $from, $to, empty } = selection;
  return storedMarks ?? (empty ? $from.marks() : $from.marksAcross($to)) ?? [];
}
