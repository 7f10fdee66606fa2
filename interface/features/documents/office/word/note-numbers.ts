import { schema } from '@eigenpal/docx-editor-core/prosemirror';
import { DOMParser, type Mark, type TagParseRule } from 'prosemirror-model';
import { Plugin, type EditorState, type Transaction } from 'prosemirror-state';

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
        return tr.setStoredMarks(typedMarks(state).filter(({ type }) => !ofNumbers.has(type.name)));
      }
      // Nor does a word that takes the place of a number become one.
      const { from } = before.selection;
      if (!selection.empty || selection.to <= from || !isTyped(transactions, before)) return;
      for (const name of ofNumbers) {
        const mark = state.schema.marks[name];
        if (mark) tr.removeMark(from, selection.to, mark);
      }
      return tr;
    }
  });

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

type Notes = Partial<Record<'footnotes' | 'endnotes', { id: number }[]>>;

/**
 * The library takes the number of a note that was cut and pasted for raised text, and the note itself would be lost. A
 * copy of a number that still stands, or one of another document, is only text.
 */
export function keepMovedNotes(readState: () => EditorState, readNotes: () => Notes) {
  const movedNumber: TagParseRule = {
    tag: 'sup[data-note-type]',
    mark: 'footnoteRef',
    getAttrs({ dataset: { id, noteType } }) {
      const { doc, selection } = readState();
      const number = schema.mark('footnoteRef', { id, noteType });
      const stands =
        doc.rangeHasMark(0, selection.from, number) ||
        doc.rangeHasMark(selection.to, doc.content.size, number);
      const notes = readNotes()[noteType === 'endnote' ? 'endnotes' : 'footnotes'];
      return !stands && notes?.some((note) => String(note.id) === id) ? { id, noteType } : false;
    }
  };
  const { rules } = DOMParser.fromSchema(schema);
  return new Plugin({ props: { clipboardParser: new DOMParser(schema, [movedNumber, ...rules]) } });
}
