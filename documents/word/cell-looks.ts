import type { Element } from '@xmldom/xmldom';
import type { Versions, Version } from './versions.ts';
import { childNamed, closest, descendants, elementsOf, remove } from '../xml-tree.ts';

/**
 * The editor writes into each cell what the style of its table makes of it, such as that every second row is blue. Answers
 * what leaves that to the style again where cells are new, or have another place now.
 */
export function watchCells({ original, opened }: Versions<Version>) {
  const tables = descendants(original.root).filter(({ localName }) => localName === 'tbl');
  const before = new Map(tables.map((table) => [table, partsOf(table)]));
  const own = new Set(tables.flatMap((table) => partsOf(table).flatMap(looksIn)));
  const ofStyle = new Map<Element, Set<string>>();
  for (const [id, shown] of opened.paragraphs) {
    const [cell, shownCell] = [original.paragraphs.get(id), shown].map((one) => one && closest(one, 'tc'));
    const table = cell && closest(cell, 'tbl');
    if (!table || !shownCell) continue;
    const said = new Set(looksIn(cell).map(({ localName }) => localName));
    const found = looksIn(shownCell).filter(({ localName }) => !said.has(localName));
    ofStyle.set(table, new Set([...(ofStyle.get(table) ?? []), ...found.map(opened.keyOf)]));
  }
  return () => {
    for (const [table, parts] of before) {
      const now = partsOf(table);
      for (const look of now.flatMap(looksIn))
        if (!own.has(look) && ofStyle.get(table)?.has(original.keyOf(look))) remove(look);
      const isReshaped = now.length !== parts.length || now.some((part, at) => part !== parts[at]);
      if (isReshaped && childNamed(childNamed(table, 'tblPr'), 'tblLook')) forgetPlaces(table);
    }
  };
}

/** The rows and cells of a table, without those of tables in it. */
const partsOf = (table: Element) =>
  descendants(table).filter((one) => /^t[rc]$/.test(one.localName!) && closest(one, 'tbl') === table);

const looksIn = (cell: Element) =>
  elementsOf(childNamed(cell, 'tcPr')).filter(({ localName }) => /^(tcBorders|shd|tcMar)$/.test(localName!));

/** Other programs count anew which row is the first or a second one. */
function forgetPlaces(table: Element) {
  for (const one of descendants(table)) if (one.localName === 'cnfStyle') remove(one);
}
