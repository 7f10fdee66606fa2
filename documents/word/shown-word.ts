import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { showBoxLines } from './box-lines.ts';
import { inOneColumn } from './columns.ts';
import { partComments } from './comment-pieces.ts';
import { withoutMixedFields } from './mixed-fields.ts';
import { addIds, nameAsUsual } from './paragraph-ids.ts';
import { fillRowGaps } from './row-gaps.ts';
import { withoutHiddenControls } from './hidden-controls.ts';

/**
 * A Word file as the editor's library shows all of it. It gives ids to paragraphs that lack one, also when it only shows
 * the file, but takes longer for each the more there are: seconds for 200 pages.
 */
export function showWord(docx: Uint8Array): Uint8Array {
  const parts = unzipSync(docx);
  const names = nameAsUsual(parts);
  addIds(parts, names);
  for (const name of names) parts[name] = strToU8(markHidden(strFromU8(parts[name]!)));
  return zipSync(parts, { level: 0 });
}

/** Starts the description of objects that the editor can't show; the id of the object follows. */
export const keepMark = 'keep:';

/**
 * The editor shows charts and diagrams as empty pictures, whose description then says which object they stand for.
 * Text inside some marks it doesn't show at all, so it gets the text without them.
 */
export function markHidden(xml: string) {
  const parted = partComments(inOneColumn(fillRowGaps(withoutHiddenControls(withoutMixedFields(xml)))));
  const readable = showBoxLines(parted)
    .replace(/<w:(smartTag|customXml)Pr>[\s\S]*?<\/w:\1Pr>/g, '')
    .replace(/<\/?w:(smartTag|customXml|bdo|dir)\b[^>]*>/g, '')
    // It would take automatic for the colour of the style.
    .replace(/(<w:color\b[^>]*w:val=")auto"/g, '$1000000"');
  return readable.replace(/<w:drawing>[\s\S]*?<\/w:drawing>/g, (drawing) => {
    const kind = /graphicData\b[^>]*\buri="([^"]+)"/.exec(drawing)?.[1] ?? '';
    if (/picture$|wordprocessing(Shape|Group|Canvas)$/.test(kind)) return drawing;
    return drawing.replace(/<wp:docPr\b[^>]*>/, (properties) => {
      const id = /\bid="(\d+)"/.exec(properties)?.[1];
      return properties
        .replace(/ descr="[^"]*"/, '')
        .replace('<wp:docPr', `<wp:docPr descr="${keepMark}${id}"`);
    });
  });
}
