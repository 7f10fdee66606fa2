import type { Node } from 'prosemirror-model';
import { Plugin } from 'prosemirror-state';
import { TableMap } from 'prosemirror-tables';
import { changedNodes, type Changed } from './changed-nodes.ts';

/**
 * The library saves the columns that a table had at first, and the width that a cell had, also once cells were merged, cut
 * out or pasted. Other programs would draw the table by them.
 */
export const exactColumns = () =>
  new Plugin({
    appendTransaction(transactions, before, { doc, tr }) {
      const isEdit = transactions.some(({ docChanged }) => docChanged);
      if (!isEdit || transactions.some((one) => one.getMeta('history$'))) return null;
      for (const { node, at } of reshapedTables(doc, before.doc)) {
        const map = TableMap.get(node);
        const widths = widthsOf(node, map);
        if (widths !== node.attrs.columnWidths) tr.setNodeAttribute(at, 'columnWidths', widths);
        for (const place of new Set(map.map)) {
          const { attrs } = node.nodeAt(place)!;
          const { left, right } = map.findCell(place);
          const width = sum(widths.slice(left, right));
          if (attrs.width && attrs.widthType === 'dxa' && Math.abs(attrs.width - width) > rounding)
            tr.setNodeMarkup(at + 1 + place, undefined, { ...attrs, width, colwidth: null });
        }
      }
      return tr.docChanged ? tr : null;
    }
  });

/** Those whose cells or columns have changed, not only the text in them. */
export function reshapedTables(doc: Node, before: Node): Changed[] {
  const tables = changedNodes('table', doc, before);
  if (tables.length === 0) return tables;
  const known = new Set(changedNodes('table', before, doc).map(({ node }) => shapeOf(node)));
  return tables.filter(({ node }) => !known.has(shapeOf(node)));
}

/** In twentieths of a point. Files are seldom more exact. */
const rounding = 30;

const shapeOf = ({ attrs, children }: Node) =>
  JSON.stringify([
    attrs.columnWidths,
    children.map((row) =>
      row.children.map(({ attrs: { colspan, rowspan, width } }) => [colspan, rowspan, width])
    )
  ]);

/** For a table that doesn't tell. */
export const usualWidths = (columns: number) => Array<number>(columns).fill(9360 / columns);

function widthsOf(table: Node, map: TableMap): number[] {
  const known = table.attrs.columnWidths as number[] | null;
  if (known?.length === map.width) return known;
  const widths = Array<number>(map.width).fill(0);
  for (const place of new Set(map.map)) {
    const { colspan, width } = table.nodeAt(place)!.attrs;
    const { left } = map.findCell(place);
    if (colspan === 1) widths[left] ||= Number(width);
  }
  // Copied cells come as a table that doesn't tell, and those of a web page don't either.
  if (!known) return widths.every(Boolean) ? widths : usualWidths(map.width);
  const usual = sum(known) / Math.max(known.length, map.width);
  const found = widths.map((width) => width || usual);
  const scale = Math.min(1, sum(known) / sum(found));
  return found.map((width) => Math.round(width * scale));
}

const sum = (numbers: number[]) => numbers.reduce((total, one) => total + one, 0);
