import { fromProseDoc, schema, toProseDoc } from '@eigenpal/docx-editor-core/prosemirror';
import type { Document } from '@eigenpal/docx-editor-core/types/document';
import { Fragment, type Attrs, type Node } from 'prosemirror-model';
import { Plugin, type Transaction } from 'prosemirror-state';
import { isBare } from './paragraph-formats.ts';
import { reshapedTables } from './table-columns.ts';
import { looksIn } from './typed-text.ts';

/**
 * The style of a table says how its cells look, such as that every second row is blue. The library asks it when a file is
 * opened, but not when rows come or go, and leaves new cells bare. Here they look at once as they will in the saved file.
 */
export const cellsInStyle = (readPackage: () => Document['package']) =>
  new Plugin({
    appendTransaction(transactions, before, { doc, tr }) {
      const isEdit = transactions.some(({ docChanged }) => docChanged);
      if (!isEdit || transactions.some((one) => one.getMeta('history$'))) return null;
      for (const { node, at } of reshapedTables(doc, before.doc)) {
        const looks = looksOf(node, readPackage());
        forCells(node, at, (cell, place, row, column) => {
          const look = looks.maybeChild(row)?.maybeChild(column);
          if (!look) return;
          const { borders, margins, backgroundColor } = look.attrs;
          const attrs = {
            ...cell.attrs,
            borders,
            margins,
            backgroundColor,
            _originalResolvedFill: backgroundColor
          };
          if (!cell.hasMarkup(cell.type, attrs)) tr.setNodeMarkup(place, undefined, attrs);
          cell.forEach((line, offset) => {
            const ofLine = { ...look.firstChild!.attrs, paraId: line.attrs.paraId, _originalFormatting: {} };
            if (isBare(line.attrs)) tr.setNodeMarkup(place + 1 + offset, undefined, ofLine);
          });
        });
        dressLetters(tr, at, looks);
      }
      return tr.docChanged ? tr : null;
    }
  });

/** To the library only the letters that are there look as the style of their table says, not those that are typed later. */
export function dressLetters(tr: Transaction, at: number, looks: Node) {
  forCells(tr.doc.nodeAt(at)!, at, (cell, place, row, column) => {
    const ofStyle = looksIn(looks.maybeChild(row)?.maybeChild(column)?.firstChild!.firstChild!.marks ?? []);
    if (Object.keys(ofStyle).length === 0) return;
    cell.forEach(({ type, attrs }, offset) => {
      const letters = { ...ofStyle, ...attrs.defaultTextFormatting };
      if (type.name === 'paragraph')
        tr.setNodeAttribute(place + 1 + offset, 'defaultTextFormatting', letters);
    });
  });
}

function forCells(
  table: Node,
  at: number,
  act: (cell: Node, place: number, row: number, column: number) => void
) {
  table.forEach((row, rowOffset, rowIndex) =>
    row.forEach((cell, offset, index) => act(cell, at + 2 + rowOffset + offset, rowIndex, index))
  );
}

/** The table as the library shows it in a file that says nothing of its cells but what they have of their own. */
export function looksOf(table: Node, parts: Document['package']): Node {
  const text = schema.node('paragraph', null, schema.text('.'));
  const rows = table.children.map((row) =>
    row.type.create(
      withoutPlace(row.attrs),
      row.children.map((cell) => cell.type.create(ownLook(cell.attrs, table.attrs), text))
    )
  );
  const doc = schema.node('doc', null, [table.copy(Fragment.from(rows))]);
  return toProseDoc(fromProseDoc(doc, { package: parts }), { styles: parts.styles }).firstChild!;
}

/** Files note which rows and cells are the first, the last or the second ones. That may not be true any more. */
const withoutPlace = (attrs: Attrs): Attrs =>
  attrs._originalFormatting
    ? { ...attrs, _originalFormatting: { ...attrs._originalFormatting, conditionalFormat: undefined } }
    : attrs;

function ownLook(attrs: Attrs, { styleId }: Attrs): Attrs {
  const said = attrs._originalFormatting;
  if (!said && !styleId) return attrs;
  // The library takes what the file said where the cell itself says nothing, or the same.
  const fill = said?.shading ? 'own' : null;
  const plain = { borders: null, margins: null, backgroundColor: fill, _originalResolvedFill: fill };
  return withoutPlace({ ...attrs, ...plain });
}
