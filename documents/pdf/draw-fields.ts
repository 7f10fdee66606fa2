import {
  PDFBool,
  PDFDict,
  type PDFDocument,
  type PDFFont,
  PDFHexString,
  PDFObjectCopier,
  PDFRawStream,
  PDFStream,
  PDFString,
  PDFTextField
} from '@cantoo/pdf-lib';
import { parseXml } from '../xml-tree.ts';
import { sizeIn } from './annotation-look.ts';
import { drawableText, lineHeight, margin, wrap, type Letters } from './letters.ts';
import {
  contentOf,
  drawingOf,
  fieldsOf,
  formOf,
  isDrawn,
  named,
  nameIn,
  numberIn,
  numbersIn,
  take,
  textIn,
  valueOf,
  type Field
} from './pdf-objects.ts';

/** No field shows more letters at once, and the library can't read many more. */
const mostShown = 20_000;

/**
 * Draws fields whose value has letters that the standard fonts lack, or that the engine drew so that nobody sees it. Those
 * that are as they were `before` keep the drawing that they have.
 */
export async function drawFields(
  document: PDFDocument,
  letters: Letters,
  before: () => Promise<PDFDocument | undefined>
) {
  const fields = fieldsOf(document);
  const written = fields.filter(({ dictionary }) => ['Tx', 'Ch'].includes(nameIn(dictionary, 'FT')));
  const lists = written.filter(({ dictionary }) => nameIn(dictionary, 'FT') === 'Ch');
  if (lists.length) leaveUndrawn(lists, await before());
  const boxes = fields.filter(({ dictionary }) => nameIn(dictionary, 'FT') === 'Btn');
  if (boxes.length) nameAnswers(boxes, await before());
  // In a form without fonts of its own the engine draws an answer only where it was given.
  const hasFonts = formOf(document.catalog)?.has(named('DR'));
  const foreign = written.filter(
    ({ dictionary, widgets }) =>
      (!hasFonts && widgets.length > 1) ||
      /[^\0-\xff]/.test(textIn(dictionary, 'V')) ||
      widgets.some((widget) => {
        const frame = frameOf(widget.dictionary);
        // The engine leaves out one that is thinner than a point.
        return (frame > 0 && frame < 1) || isDrawnBlank(widget.dictionary, textIn(dictionary, 'V'));
      })
  );
  if (!foreign.length) return;
  const isShown = ({ dictionary, widgets }: Field) =>
    widgets.every((widget) => isDrawn(widget.dictionary, textIn(dictionary, 'V')));
  // Where readers are asked to draw the fields, they would do so with fonts that lack these letters.
  const settings = formOf(document.catalog)!;
  const isLeftToReaders = settings.lookup(named('NeedAppearances')) === PDFBool.True;
  const undrawn = new Set(isLeftToReaders ? written.filter((field) => !isShown(field)) : []);
  const drawn = new Set<Field>();
  const original = await before();
  const known = new Map(original && fieldsOf(original).map((field) => [field.name, lookOf(field)]));
  const form = document.getForm();
  for (const one of new Set([...foreign, ...undrawn])) {
    const { name, dictionary } = one;
    const field = form.getFieldMaybe(name);
    if (known.get(name) === lookOf(one) && !undrawn.has(one)) continue;
    if (!field || !('updateAppearances' in field)) continue;
    if (isFormatted(dictionary)) continue;
    const value = dictionary.get(named('V'));
    const text = drawableText(textIn(dictionary, 'V').slice(0, mostShown));
    const font = await letters.fontFor(text);
    for (const widget of one.widgets) describeFrame(widget.dictionary);
    const isLarge = field instanceof PDFTextField && field.isMultiline();
    const sizes = isLarge ? fitText(one, text, font) : undefined;
    if (!sizes) dictionary.set(named('V'), PDFHexString.fromText(text));
    (field as unknown as { updateAppearances: (font: PDFFont) => void }).updateAppearances(font);
    sizes?.forEach((size, widget) => setSize(widget, size));
    if (value) dictionary.set(named('V'), value);
    else dictionary.delete(named('V'));
    drawn.add(one);
  }
  if (isLeftToReaders && fields.every((field) => drawn.has(field) || isShown(field)))
    settings.delete(named('NeedAppearances'));
}

/** Lists that came without a drawing the engine gives one with an arrow, which would be printed, too. */
function leaveUndrawn(lists: Field[], original?: PDFDocument) {
  const known = new Map(original && fieldsOf(original).map((field) => [field.name, field]));
  for (const { name, dictionary, widgets } of lists) {
    const twin = known.get(name);
    if (!twin || textIn(twin.dictionary, 'V') !== textIn(dictionary, 'V')) continue;
    const copier = PDFObjectCopier.for(original!.context, dictionary.context);
    for (const [at, widget] of widgets.entries()) {
      const source = twin.widgets[at]?.dictionary;
      if (source && !contentOf(drawingOf(source))) take('AP', source, widget.dictionary, copier);
    }
  }
}

/**
 * Where a form lists the answers to its boxes apart, the engine tells an answer by its place in that list, and keeps it when
 * no box is ticked any more. The answer of a deleted box goes as well.
 */
function nameAnswers(boxes: Field[], original?: PDFDocument) {
  const known = new Map(original && fieldsOf(original).map((field) => [field.name, valueOf(field)]));
  for (const field of boxes) {
    if (known.get(field.name) === valueOf(field)) continue;
    const states = field.widgets.flatMap(({ dictionary }) => dictionary.get(named('AS')) ?? []);
    const answer = states.find((state) => state !== named('Off')) ?? states[0];
    if (answer) field.dictionary.set(named('V'), answer);
  }
}

/** How wide the frame of a field is; 0 without one. */
function frameOf(widget: PDFDict) {
  if (!widget.lookupMaybe(named('MK'), PDFDict)?.has(named('BC'))) return 0;
  const border = widget.lookupMaybe(named('BS'), PDFDict);
  return (border && numberIn(border, 'W')) ?? numbersIn(widget, 'Border')[2] ?? 1;
}

/** The library draws a frame only where its width is told in the newer of two ways, and not the usual one. */
function describeFrame(widget: PDFDict) {
  const width = frameOf(widget);
  if (width && !widget.has(named('BS'))) widget.set(named('BS'), widget.context.obj({ W: width, S: 'S' }));
}

const setSize = (widget: PDFDict, size: number) =>
  widget.set(named('DA'), PDFString.of(textIn(widget, 'DA').replace(/[\d.]+(?=\s+Tf)/, String(size))));

/** Letters that may have any size have one of these, as in other programs. */
const freeSizes = [12, 10, 9, 8, 6, 4];

/**
 * Breaks the lines of a large field, and decides how large its letters are. The library takes minutes for a page of text,
 * and fills the field with a single word. Answers the sizes that were set before.
 */
function fitText({ dictionary, widgets }: Field, text: string, font: PDFFont) {
  const { context } = dictionary;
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

/** The PDF engine writes one byte for each letter, also with a field's own font that takes two for one. */
function isDrawnBlank(widget: PDFDict, value: string) {
  const drawing = drawingOf(widget);
  const [word] = /[^\s\\()]+/.exec(value) ?? [];
  if (!word || !(drawing instanceof PDFRawStream)) return false;
  const fonts = drawing.dict.lookupMaybe(named('Resources'), PDFDict)?.lookupMaybe(named('Font'), PDFDict);
  const kinds = fonts?.keys().map((key) => nameIn(fonts.lookup(key, PDFDict), 'Subtype')) ?? [];
  if (!kinds.includes('Type0')) return false;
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
