import {
  decodePDFRawStream,
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFRawStream,
  PDFStream,
  PDFString,
  PDFTextField,
  type PDFFont
} from '@cantoo/pdf-lib';
import * as fontkit from 'fontkit';
import { parseXml } from '../xml-tree.ts';
import {
  fieldsOf,
  formOf,
  markCompressedMetadata,
  named,
  nameIn,
  numberIn,
  numbersIn,
  openPdf,
  savePdf,
  textIn,
  type Field
} from './pdf-objects.ts';

/** "b" is bold, "i" italic. */
type Cut = '' | 'b' | 'i' | 'bi';
/** Read once it is needed: all together weigh more than most documents. */
type FontFile = () => Promise<Uint8Array>;
/** By family in lower case. Texts in other families take the first one. */
export type PdfFonts = Record<string, Partial<Record<Cut, FontFile>>>;

export type TextStyle = {
  family?: string;
  isBold?: boolean;
  isItalic?: boolean;
  isUnderlined?: boolean;
  isStruckThrough?: boolean;
};

type Edited = {
  /** Those that the user chose, by the names of the annotations. */
  styles?: Record<string, TextStyle>;
  /** The file before his edits: fields that he left alone keep the drawing that they have. */
  before?: () => Promise<PDFDocument>;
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
  { styles = {}, before }: Edited = {}
) {
  document.registerFontkit(fontkit);
  const embedded = new Map<FontFile, Promise<PDFFont>>();
  const embed = (file: FontFile) => {
    const font = embedded.get(file) ?? file().then((bytes) => document.embedFont(bytes, { subset: true }));
    embedded.set(file, font);
    return font;
  };
  for (const page of document.getPages()) {
    for (const reference of page.node.Annots()?.asArray() ?? []) {
      const annotation = document.context.lookup(reference);
      if (!(annotation instanceof PDFDict) || nameIn(annotation, 'Subtype') !== 'FreeText') continue;
      const style = styles[textIn(annotation, 'NM')];
      if (style) annotation.set(named('DS'), PDFHexString.fromText(writeStyle(style)));
      // What another program drew with its own font is right already.
      if (!style && hasEmbeddedFont(annotation)) continue;
      const known = readStyle(textIn(annotation, 'DS'));
      // Fixed-width fonts have no italics of their own.
      const slant = known.isItalic && !cutsOf(fonts, known.family).i ? 0.2 : 0;
      drawText(document, annotation, await embed(fontFor(fonts, known)), { ...known, slant });
    }
  }
  await drawFields(document, () => embed(fontFor(fonts, {})), before);
}

/** No field shows more letters at once, and the library can't read many more. */
const mostShown = 20_000;

/** Fields whose value has letters that the standard fonts lack, or was drawn so that nobody sees it. */
async function drawFields(document: PDFDocument, font: () => Promise<PDFFont>, before: Edited['before']) {
  const foreign = fieldsOf(document).filter(
    ({ dictionary, widgets }) =>
      ['Tx', 'Ch'].includes(nameIn(dictionary, 'FT')) &&
      (/[^\0-\xff]/.test(textIn(dictionary, 'V')) ||
        widgets.some((widget) => isDrawnBlank(widget.dictionary, textIn(dictionary, 'V'))))
  );
  if (!foreign.length) return;
  const known = new Map(before && fieldsOf(await before()).map((field) => [field.name, lookOf(field)]));
  const form = document.getForm();
  for (const one of foreign) {
    const { name, dictionary } = one;
    const field = form.getFieldMaybe(name);
    if (known.get(name) === lookOf(one) || !field || !('updateAppearances' in field)) continue;
    if (isFormatted(dictionary)) continue;
    const value = dictionary.get(named('V'))!;
    const drawing = await font();
    for (const widget of one.widgets) describeFrame(widget.dictionary);
    const sizes = field instanceof PDFTextField && field.isMultiline() ? fitText(one, drawing) : undefined;
    if (!sizes)
      dictionary.set(named('V'), PDFHexString.fromText(textIn(dictionary, 'V').slice(0, mostShown)));
    (field as unknown as { updateAppearances: (font: PDFFont) => void }).updateAppearances(drawing);
    sizes?.forEach((size, widget) => setSize(widget, size));
    dictionary.set(named('V'), value);
  }
}

/** The library draws a field's frame only where its width is told in the newer of two ways, and not the usual one. */
function describeFrame(widget: PDFDict) {
  const hasFrame = widget.lookupMaybe(named('MK'), PDFDict)?.has(named('BC'));
  if (!hasFrame || widget.has(named('BS'))) return;
  widget.set(named('BS'), widget.context.obj({ W: numbersIn(widget, 'Border')[2] ?? 1, S: 'S' }));
}

const sizeIn = (look: string) => Number(/([\d.]+)\s+Tf/.exec(look)?.[1] ?? 0);
const setSize = (widget: PDFDict, size: number) =>
  widget.set(named('DA'), PDFString.of(textIn(widget, 'DA').replace(/[\d.]+(?=\s+Tf)/, String(size))));

/** Letters that may have any size have one of these, as in other programs. */
const freeSizes = [12, 10, 9, 8, 6, 4];

/**
 * Breaks the lines of a large field, and decides how large its letters are. The library takes minutes for a page of text,
 * and fills the field with a single word. Answers the sizes that were set before.
 */
function fitText({ dictionary, widgets }: Field, font: PDFFont) {
  const { context } = dictionary;
  const text = textIn(dictionary, 'V').slice(0, mostShown);
  const form = formOf(context.lookup(context.trailerInfo.Root, PDFDict));
  const sizes = new Map<PDFDict, number>();
  let lines: string[] = [];
  for (const { dictionary: widget } of widgets) {
    const holder = [widget, dictionary, form].find((one) => one?.has(named('DA')));
    const look = (holder && textIn(holder, 'DA')) || '/Helv 0 Tf 0 g';
    const [left = 0, bottom = 0, right = 0, top = 0] = numbersIn(widget, 'Rect');
    const [width, height] = [Math.abs(right - left), Math.abs(top - bottom)];
    const given = sizeIn(look);
    for (const size of given ? [given] : freeSizes) {
      const room = Math.floor((height - 2 * margin) / (font.heightAtSize(size) * lineHeight));
      lines = wrap(text, width - 2 * margin - 1, (words) => font.widthOfTextAtSize(words, size));
      widget.set(named('DA'), PDFString.of(look));
      setSize(widget, size);
      if (lines.length <= room) break;
      lines = lines.slice(0, room + 1);
    }
    sizes.set(widget, given);
  }
  dictionary.set(named('V'), PDFHexString.fromText(lines.join('\n')));
  return sizes;
}

/** What a field holds, and how it is drawn: the engine draws each that it fills in anew. */
const lookOf = ({ dictionary, widgets }: Field) =>
  [textIn(dictionary, 'V'), ...widgets.map((widget) => contentOf(drawingOf(widget.dictionary)))].join('|');

const contentOf = (drawing: unknown) =>
  drawing instanceof PDFRawStream
    ? new TextDecoder('latin1').decode(decodePDFRawStream(drawing).decode())
    : '';

/** The PDF engine writes one byte for each letter, also with a field's own font that takes two for one. */
function isDrawnBlank(widget: PDFDict, value: string) {
  const drawing = drawingOf(widget);
  const [word] = /[^\s\\()]+/.exec(value) ?? [];
  if (!word || !(drawing instanceof PDFRawStream)) return false;
  if (!fontsOf(drawing).some((font) => nameIn(font, 'Subtype') === 'Type0')) return false;
  const written = contentOf(drawing).match(/\((?:\\.|[^\\)])*\)/gs) ?? [];
  return written.some((text) => text.includes(word));
}

const formattedText = 1 << 25;

/**
 * The library can't draw formatted text, and what another program drew is right already. Whoever types into such a field
 * leaves the format of other words behind: then it is an ordinary one.
 */
function isFormatted(field: PDFDict) {
  const flags = numberIn(field, 'Ff') ?? 0;
  if ((flags & formattedText) === 0) return false;
  const isLong = field.lookup(named('RV')) instanceof PDFStream;
  if (isLong || wordsOf(textIn(field, 'RV')) === textIn(field, 'V').replace(/\s/g, '')) return true;
  field.delete(named('RV'));
  field.set(named('Ff'), field.context.obj(flags & ~formattedText));
  return false;
}

function wordsOf(formatted: string) {
  try {
    return parseXml(formatted).documentElement?.textContent?.replace(/\s/g, '');
  } catch {
    // No format, or none that any program could use.
  }
}

const cutsOf = (fonts: PdfFonts, family = '') => fonts[family.toLowerCase()] ?? Object.values(fonts)[0] ?? {};

function fontFor(fonts: PdfFonts, { family, isBold, isItalic }: TextStyle) {
  const cuts = cutsOf(fonts, family);
  const weight = isBold ? 'b' : '';
  const file = cuts[isItalic ? (`${weight}i` as const) : weight] ?? cuts[weight] ?? cuts[''];
  if (!file) throw new Error('There is no font for the typed text');
  return file;
}

const writeStyle = ({ family = 'Roboto', isBold, isItalic, isUnderlined, isStruckThrough }: TextStyle) =>
  [
    `font-family:'${family}'`,
    `font-weight:${isBold ? 'bold' : 'normal'}`,
    `font-style:${isItalic ? 'italic' : 'normal'}`,
    `text-decoration:${[isUnderlined && 'underline', isStruckThrough && 'line-through'].filter(Boolean).join(' ') || 'none'}`
  ].join(';');

const readStyle = (text: string): TextStyle => ({
  family: /font-family:\s*'?([^;',]+)/.exec(text)?.[1]?.trim(),
  isBold: /bold/.test(text),
  isItalic: /italic/.test(text),
  isUnderlined: /underline/.test(text),
  isStruckThrough: /line-through/.test(text)
});

const drawingOf = (annotation: PDFDict) => annotation.lookupMaybe(named('AP'), PDFDict)?.lookup(named('N'));

function fontsOf({ dict }: PDFStream) {
  const fonts = dict.lookupMaybe(named('Resources'), PDFDict)?.lookupMaybe(named('Font'), PDFDict);
  return (fonts?.keys() ?? []).map((key) => fonts!.lookup(key)).filter((font) => font instanceof PDFDict);
}

function hasEmbeddedFont(annotation: PDFDict) {
  const drawing = drawingOf(annotation);
  if (!(drawing instanceof PDFStream)) return false;
  return fontsOf(drawing).some((font) => {
    const [inner] = font.lookupMaybe(named('DescendantFonts'), PDFArray)?.asArray() ?? [];
    const described = inner ? font.context.lookup(inner) : font;
    return described instanceof PDFDict && described.has(named('FontDescriptor'));
  });
}

const margin = 2;
const lineHeight = 1.2;

function drawText(
  document: PDFDocument,
  annotation: PDFDict,
  font: PDFFont,
  style: TextStyle & { slant: number }
) {
  const { context } = document;
  const turn = ((numberIn(annotation, 'EPDFRotate') ?? 0) * Math.PI) / 180;
  const upright = turn === 0 ? [] : numbersIn(annotation, 'EPDFUnrotatedRect');
  const [left = 0, bottom = 0, right = 0, top = 0] = upright.length ? upright : numbersIn(annotation, 'Rect');
  const [width, height] = [right - left, top - bottom];
  const look = textIn(annotation, 'DA');
  const size = sizeIn(look) || 12;
  const color = /[\d.]+ [\d.]+ [\d.]+ rg|[\d.]+ g(?![\w])/.exec(look)?.[0] ?? '0 g';
  const align = numberIn(annotation, 'Q') ?? 0;

  const lines = wrap(textIn(annotation, 'Contents'), width - 2 * margin, (text) =>
    font.widthOfTextAtSize(text, size)
  );
  const drawn = lines.map((line, at) => {
    const lineWidth = font.widthOfTextAtSize(line, size);
    const x = align === 1 ? (width - lineWidth) / 2 : align === 2 ? width - lineWidth - margin : margin;
    const y = height - size - at * size * lineHeight;
    const rule = (offset: number) => `${x} ${y + size * offset} ${lineWidth} ${size * 0.05} re f`;
    return [
      `BT /F0 ${size} Tf 1 0 ${style.slant} 1 ${x} ${y} Tm ${font.encodeText(line)} Tj ET`,
      style.isUnderlined && rule(-0.12),
      style.isStruckThrough && rule(0.28)
    ]
      .filter(Boolean)
      .join('\n');
  });
  const background = numbersIn(annotation, 'C');
  const box = background.length === 3 ? [`${background.join(' ')} rg 0 0 ${width} ${height} re f`] : [];
  const opacity = numberIn(annotation, 'CA') ?? 1;
  const appearance = context.flateStream(['q /G0 gs', ...box, color, ...drawn, 'Q'].join('\n'), {
    Type: 'XObject',
    Subtype: 'Form',
    BBox: [0, 0, width, height],
    // Readers move the turned box to the annotation's place by themselves.
    Matrix: [Math.cos(turn), Math.sin(turn), -Math.sin(turn), Math.cos(turn), 0, 0],
    Resources: { Font: { F0: font.ref }, ExtGState: { G0: { ca: opacity, CA: opacity } } }
  });
  annotation.set(named('AP'), context.obj({ N: context.register(appearance) }));
}

function wrap(text: string, width: number, widthOf: (text: string) => number) {
  const widths = new Map<string, number>();
  const measure = (word: string) => {
    const known = widths.get(word) ?? widthOf(word);
    widths.set(word, known);
    return known;
  };
  return text.split(/\r\n|\r|\n/).flatMap((paragraph) => {
    const lines: string[] = [];
    let line = '';
    let used = 0;
    for (const word of paragraph.split(/(?<= )/)) {
      if (line && used + measure(word.trimEnd()) > width) {
        lines.push(line.trimEnd());
        line = '';
        used = 0;
      }
      line += word;
      used += measure(word);
    }
    return [...lines, line.trimEnd()];
  });
}
