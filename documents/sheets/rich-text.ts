import type { ICellData, ITextStyle } from '@univerjs/presets';
import { ownFont } from './fonts.ts';
import { encodeText, encodeXml } from './sheet-xml.ts';

type Piece = { text: string; style: ITextStyle };

/** A text whose words look different from each other; nothing for one that is plain. */
export function piecesOf(cell: ICellData | undefined): Piece[] | undefined {
  const { dataStream = '', textRuns = [] } = cell?.p?.body ?? {};
  const text = dataStream.replace(/\r\n$/, '');
  const pieces: Piece[] = [];
  let at = 0;
  for (const { st, ed, ts = {} } of textRuns) {
    if (st > at) pieces.push({ text: text.slice(at, st), style: {} });
    pieces.push({ text: text.slice(st, ed), style: ts });
    at = ed;
  }
  pieces.push({ text: text.slice(at), style: {} });
  // The library notes the usual font and colour at each typed letter, too.
  const marks = new Set(pieces.filter((piece) => piece.text).map(({ style }) => marksOf(style)));
  return marks.size > 1 ? pieces.filter((piece) => piece.text) : undefined;
}

const marksOf = ({ bl, it, ul, st, va }: ITextStyle) =>
  `${bl ? '<b/>' : ''}${it ? '<i/>' : ''}${st?.s ? '<strike/>' : ''}${ul?.s ? '<u/>' : ''}` +
  (va === 2 ? '<vertAlign val="subscript"/>' : va === 3 ? '<vertAlign val="superscript"/>' : '');

export const writePieces = (pieces: Piece[]) =>
  pieces
    .map(({ text, style }) => {
      const { ff, fs } = style;
      const font = `${fs ? `<sz val="${fs}"/>` : ''}${ff ? `<rFont val="${encodeXml(ownFont(ff))}"/>` : ''}`;
      const marks = marksOf(style);
      const words = encodeText(text.replaceAll('\r', '\n'));
      return `<r>${marks ? `<rPr>${marks}${font}</rPr>` : ''}<t xml:space="preserve">${words}</t></r>`;
    })
    .join('');
