import {
  PDFDict,
  type PDFDocument,
  type PDFFont,
  PDFHexString,
  PDFObjectCopier,
  PDFString
} from '@cantoo/pdf-lib';
import { colorIn, inkOf, lookOf, sizeIn } from './annotation-look.ts';
import { drawFields } from './draw-fields.ts';
import {
  drawableText,
  Letters,
  lineHeight,
  margin,
  wrap,
  type LetterStyle,
  type PdfFonts
} from './letters.ts';
import {
  annotationsOf,
  contentOf,
  drawingOf,
  markCompressedMetadata,
  named,
  nameIn,
  numberIn,
  numbersIn,
  openPdf,
  removeAnnotations,
  savePdf,
  take,
  textIn
} from './pdf-objects.ts';

export type TextStyle = LetterStyle & { isUnderlined?: boolean; isStruckThrough?: boolean };

export type Edited = {
  /** Of the texts that the user typed or changed, by the names of their annotations. All others keep their drawing. */
  styles?: Record<string, TextStyle>;
  /** Fields that he took away, by the names of their annotations. The file still has them. */
  deleted?: ReadonlySet<string>;
  /** The file before his edits, where it can be read. */
  before?: () => Promise<PDFDocument | undefined>;
  /** Hears which signs no font has. */
  onmissing?: (signs: string[]) => void;
};

/**
 * Draws typed text and filled fields with embedded fonts. The PDF engine knows only fonts without č, ć, đ and Cyrillic,
 * and leaves such text blank in the file.
 */
export async function drawTypedText(pdf: Uint8Array, fonts: PdfFonts, edited?: Edited) {
  const document = await openPdf(pdf);
  markCompressedMetadata(document);
  await drawTexts(document, fonts, edited);
  return savePdf(document);
}

export async function drawTexts(
  document: PDFDocument,
  fonts: PdfFonts,
  { styles = {}, deleted, before, onmissing }: Edited = {}
) {
  if (deleted?.size) {
    const all = document.getPageIndices().flatMap((page) => annotationsOf(document, page));
    const gone = all.filter(({ dictionary }) => deleted.has(textIn(dictionary, 'NM')));
    removeAnnotations(document, new Set(gone.map(({ reference }) => reference)));
  }
  const letters = new Letters(document, fonts);
  let reading: Promise<PDFDocument | undefined> | undefined;
  const original = async () => (reading ??= before?.());
  for (const index of document.getPageIndices()) {
    const drawn = annotationsOf(document, index)
      .map(({ dictionary }) => dictionary)
      .filter((annotation) => !['Widget', 'Link', 'Popup'].includes(nameIn(annotation, 'Subtype')));
    for (const annotation of drawn) {
      const style = styles[textIn(annotation, 'NM')];
      if (style) await drawText(document, annotation, letters, style);
    }
    const untouched = drawn.filter((annotation) => !styles[textIn(annotation, 'NM')]);
    const known = untouched.length > 0 && (await original());
    if (known) keepDrawings(untouched, known, index);
  }
  await drawFields(document, letters, original);
  onmissing?.([...letters.missing]);
}

/**
 * What was changed and changed back, or deleted and brought back, the engine has drawn anew, and without much that other
 * programs can draw. So it has what came without a drawing.
 */
function keepDrawings(annotations: PDFDict[], original: PDFDocument, page: number) {
  const known = new Map(
    annotationsOf(original, page).map(({ dictionary }) => [lookOf(dictionary), dictionary] as const)
  );
  for (const annotation of annotations) {
    const twin = known.get(lookOf(annotation));
    if (!twin || contentOf(drawingOf(twin)) === contentOf(drawingOf(annotation))) continue;
    const copier = PDFObjectCopier.for(original.context, annotation.context);
    for (const key of ['AP', 'Rect', 'BS', 'BE', 'Border', 'DA', 'DS', 'RC'])
      take(key, twin, annotation, copier);
  }
}

const writeStyle = ({ family = 'Roboto', isBold, isItalic, isUnderlined, isStruckThrough }: TextStyle) =>
  [
    `font-family:'${family}'`,
    `font-weight:${isBold ? 'bold' : 'normal'}`,
    `font-style:${isItalic ? 'italic' : 'normal'}`,
    `text-decoration:${[isUnderlined && 'underline', isStruckThrough && 'line-through'].filter(Boolean).join(' ') || 'none'}`
  ].join(';');

/** Numbers as drawings have them: a tiny one that JavaScript writes as "1e-7" would end them. */
const measures = (...numbers: number[]) => numbers.map((number) => Number(number.toFixed(3))).join(' ');

async function drawText(document: PDFDocument, annotation: PDFDict, letters: Letters, style: TextStyle) {
  const { context } = document;
  const appearance = textIn(annotation, 'DA');
  annotation.set(named('DS'), PDFHexString.fromText(writeStyle(style)));
  // The engine reads the names of its own fonts only without this.
  annotation.set(named('DA'), PDFString.of(appearance.replace('/FXF_', '/')));
  // The same text once more, in the format that another program gave it.
  annotation.delete(named('RC'));

  const turn = ((numberIn(annotation, 'EPDFRotate') ?? 0) * Math.PI) / 180;
  const upright = turn === 0 ? [] : numbersIn(annotation, 'EPDFUnrotatedRect');
  const place = upright.length ? upright : numbersIn(annotation, 'Rect');
  const [left = 0, bottom = 0, right = 0, top = 0] = place;
  const [width, height] = [right - left, top - bottom];
  const size = sizeIn(appearance) || 12;
  const align = numberIn(annotation, 'Q') ?? 0;
  const { box, drawing: frame } = drawFrame(annotation, [left, bottom, right, top]);

  const text = drawableText(textIn(annotation, 'Contents'));
  const fonts = await letters.fontsFor(text, style);
  const piecesOf = (line: string) => splitByFont(line, fonts, letters);
  const widthOf = (line: string) =>
    piecesOf(line).reduce((sum, { font, text: piece }) => sum + font.widthOfTextAtSize(piece, size), 0);
  const slant = style.isItalic && !letters.hasItalics(style) ? 0.2 : 0;
  const lines = wrap(text, box.width - 2 * margin, widthOf).flatMap((line, at) => {
    const lineWidth = widthOf(line);
    const room = box.width - lineWidth;
    const x = box.x + (align === 1 ? room / 2 : align === 2 ? room - margin : margin);
    const y = box.y + box.height - size - at * size * lineHeight;
    const rule = (offset: number) => `${measures(x, y + size * offset, lineWidth, size * 0.05)} re f`;
    return [
      `BT ${measures(1, 0, slant, 1, x, y)} Tm`,
      ...piecesOf(line).map(
        ({ font, text: piece }) => `/F${fonts.indexOf(font)} ${size} Tf ${font.encodeText(piece)} Tj`
      ),
      'ET',
      style.isUnderlined ? rule(-0.12) : '',
      style.isStruckThrough ? rule(0.28) : ''
    ];
  });
  const own = numbersIn(annotation, 'TextColor');
  const color = inkOf(own.length ? own : colorIn(appearance));
  const opacity = numberIn(annotation, 'CA') ?? 1;
  const drawn = context.flateStream(['q /G0 gs', ...frame, color, ...lines, 'Q'].join('\n'), {
    Type: 'XObject',
    Subtype: 'Form',
    BBox: [0, 0, width, height],
    // Readers move the turned box to the annotation's place by themselves.
    Matrix: [Math.cos(turn), Math.sin(turn), -Math.sin(turn), Math.cos(turn), 0, 0],
    Resources: {
      Font: Object.fromEntries(fonts.map((font, at) => [`F${at}`, font.ref])),
      ExtGState: { G0: { ca: opacity, CA: opacity } }
    }
  });
  annotation.set(named('AP'), context.obj({ N: context.register(drawn) }));
}

/** A line as it is drawn: each sign by the first font that has it. */
function splitByFont(line: string, fonts: PDFFont[], letters: Letters) {
  const pieces: { font: PDFFont; text: string }[] = [];
  for (const sign of line) {
    const font = fonts.find((one) => letters.has(one, sign)) ?? fonts[0]!;
    const last = pieces.at(-1);
    if (last?.font === font) last.text += sign;
    else pieces.push({ font, text: sign });
  }
  return pieces;
}

/** Background and border of a text, and the line that leads from it to its subject. Answers the room within. */
function drawFrame(annotation: PDFDict, [left, bottom, right, top]: [number, number, number, number]) {
  const border = annotation.lookupMaybe(named('BS'), PDFDict);
  const stroke = Number(((border && numberIn(border, 'W')) ?? 0).toFixed(2));
  const line = numbersIn(annotation, 'CL');
  const [before = 0, below = 0, behind = 0, above = 0] = line.length ? numbersIn(annotation, 'RD') : [];
  const [x, y] = [before + stroke, below + stroke];
  const box = {
    x,
    y,
    width: right - left - behind - stroke - x,
    height: top - bottom - above - stroke - y
  };
  const edge = measures(x - stroke / 2, y - stroke / 2, box.width + stroke, box.height + stroke);
  const background = numbersIn(annotation, 'C');
  const points = line.map((value, at) => value - (at % 2 ? bottom : left));
  const drawing = [
    background.length ? `${inkOf(background)} ${edge} re f` : '',
    stroke ? `${inkOf(colorIn(textIn(annotation, 'DA'))).toUpperCase()} ${stroke} w ${edge} re S` : '',
    stroke && points.length >= 4 ? drawPointer(points, nameIn(annotation, 'LE')) : ''
  ];
  return { box, drawing };
}

function drawPointer(points: number[], ending: string) {
  const [x = 0, y = 0, nextX = 0, nextY = 0] = points;
  const path = points.flatMap((value, at) =>
    at % 2 ? [`${measures(points[at - 1]!, value)} ${at > 1 ? 'l' : 'm'}`] : []
  );
  const [open, closed] = ['Open', 'Closed'].map((kind) => ending.includes(kind));
  if (!open && !closed) return `${path.join(' ')} S`;
  const turn = Math.atan2(nextY - y, nextX - x);
  const [first, last] = [-0.5, 0.5].map((angle) =>
    measures(x + 9 * Math.cos(turn + angle), y + 9 * Math.sin(turn + angle))
  );
  return `${path.join(' ')} S ${first} m ${measures(x, y)} l ${last} l ${closed ? 's' : 'S'}`;
}
