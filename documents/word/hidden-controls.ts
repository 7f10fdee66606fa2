import { withoutPieces, type Piece } from './without-pieces.ts';

const signs =
  /<(\/?)w:(tbl|p|ins|del|moveTo|moveFrom|hyperlink|fldSimple|sdt|sdtContent)(?=[\s/>])[^>]*?(\/?)>/g;

type Control = { start: number; pieces: Piece[]; isHidden: boolean };

/**
 * The editor shows a content control around whole paragraphs of the text or around words, but nothing of one around
 * rows, cells or what fills a cell: all behind it would stand under the wrong heads. Nor does it show one together with
 * tracked words, links or fields. Without the control they are text like any other.
 */
export function withoutHiddenControls(xml: string): string {
  if (!xml.includes('<w:sdt')) return xml;
  const removed: Piece[] = [];
  const around: string[] = [];
  const controls: Control[] = [];
  for (const { 0: sign, 1: isEnd, 2: name = '', 3: isEmpty, index } of xml.matchAll(signs)) {
    const end = index + sign.length;
    if (name === 'sdt') {
      if (isEnd) {
        const { pieces, isHidden } = controls.pop()!;
        around.pop();
        if (isHidden) removed.push(...pieces);
      } else {
        const outer = around.findLast((one) => one !== 'sdt');
        controls.push({ start: index, pieces: [], isHidden: outer !== undefined && outer !== 'p' });
        around.push(name);
      }
    } else if (name === 'sdtContent') {
      const control = controls.at(-1)!;
      if (!isEnd) control.pieces.push([control.start, end]);
      if (isEnd || isEmpty) control.pieces.push([index, xml.indexOf('>', xml.indexOf('</w:sdt', end)) + 1]);
    } else if (isEnd) {
      around.pop();
    } else if (!isEmpty) {
      const isInControl = around.at(-1) === 'sdt' && !/^(tbl|p|hyperlink)$/.test(name);
      if (isInControl) controls.at(-1)!.isHidden = true;
      around.push(name);
    }
  }
  return withoutPieces(xml, removed);
}
