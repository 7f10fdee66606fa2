import { PDFHexString, PDFString, type PDFContext, type PDFDocument, type PDFRef } from '@cantoo/pdf-lib';
import { named, shownBox } from './pdf-objects.ts';

/** With its signs, and its place in points from the page's upper left corner. */
export type PictureWord = { signs: string[]; left: number; top: number; right: number; bottom: number };
/** `page` counts from 0. */
export type PagePicture = { page: number; jpeg: Uint8Array; words: PictureWord[] };

/** Leaves nothing of a page's content but its picture, and the words unseen above it, to be found and copied. */
export async function replaceByPicture(document: PDFDocument, { page, jpeg, words }: PagePicture) {
  const { context } = document;
  const { node } = document.getPage(page);
  const { x, y, width, height } = shownBox(document.getPage(page));
  const picture = await document.embedJpg(jpeg);
  const alphabet = [...new Set(words.flatMap(({ signs }) => signs))];
  const texts = words.map(({ signs, left, top, right, bottom }) => {
    const matrix = [(right - left) / signs.length, 0, 0, bottom - top, x + left, y + height - bottom];
    const codes = signs.map((sign) => codeOf(alphabet.indexOf(sign)));
    return `${matrix.map((number) => number.toFixed(3)).join(' ')} Tm <${codes.join('')}> Tj`;
  });
  const content = [
    `q ${width} 0 0 ${height} ${x} ${y} cm /Picture Do Q`,
    'BT 3 Tr /Unseen 1 Tf',
    ...texts,
    'ET'
  ];
  const resources = { XObject: { Picture: picture.ref }, Font: { Unseen: unseenFont(context, alphabet) } };
  node.set(named('Resources'), context.obj(resources));
  node.set(named('Contents'), context.register(context.flateStream(content.join('\n'))));
  node.delete(named('StructParents'));
}

const codeOf = (at: number) => (at + 1).toString(16).padStart(4, '0');

/** A font without shapes. All signs fill a square. */
function unseenFont(context: PDFContext, alphabet: string[]): PDFRef {
  const meanings = alphabet.map(
    (sign, at) =>
      `1 beginbfchar <${codeOf(at)}> <${PDFHexString.fromText(sign).asString().slice(4)}> endbfchar`
  );
  const toUnicode = [
    '/CIDInit /ProcSet findresource begin 12 dict begin begincmap',
    '/CMapName /Unseen def /CMapType 2 def',
    '1 begincodespacerange <0000> <ffff> endcodespacerange',
    ...meanings,
    'endcmap end end'
  ];
  const BaseFont = 'Unseen';
  const descriptor = {
    Type: 'FontDescriptor',
    FontName: BaseFont,
    Flags: 4,
    FontBBox: [0, 0, 1000, 1000],
    ItalicAngle: 0,
    Ascent: 1000,
    Descent: 0,
    CapHeight: 1000,
    StemV: 80
  };
  const shapes = {
    Type: 'Font',
    Subtype: 'CIDFontType2',
    BaseFont,
    CIDSystemInfo: { Registry: PDFString.of('Adobe'), Ordering: PDFString.of('Identity'), Supplement: 0 },
    FontDescriptor: context.register(context.obj(descriptor)),
    DW: 1000
  };
  return context.register(
    context.obj({
      Type: 'Font',
      Subtype: 'Type0',
      BaseFont,
      Encoding: 'Identity-H',
      DescendantFonts: [context.register(context.obj(shapes))],
      ToUnicode: context.register(context.flateStream(toUnicode.join('\n')))
    })
  );
}
