import { PDFDict } from '@cantoo/pdf-lib';
import { named, nameIn, numberIn, numbersIn, textIn } from './pdf-objects.ts';

/** How large letters are by the appearance that a text or field asks for. */
export const sizeIn = (appearance: string) => Number(/([\d.]+)\s+Tf/.exec(appearance)?.[1] ?? 0);

const colorSpaces: Record<number, string> = { 1: 'g', 3: 'rg', 4: 'k' };
/** A colour as drawings ask for it, for what is filled. */
export const inkOf = (color: number[]) => `${color.join(' ')} ${colorSpaces[color.length]}`;

/** The colour of letters by their appearance; black where it names none. */
export function colorIn(appearance: string): number[] {
  const [color] = /(?:[\d.]+\s+){1,4}(?=(?:g|rg|k)(?!\w))/.exec(appearance) ?? ['0'];
  return color.trim().split(/\s+/).map(Number);
}

/**
 * Tells two versions of an annotation apart by what is said of it, fonts excepted. Neither its drawing nor its name would
 * do: the engine draws each that it writes anew, and names those that had none.
 */
export function lookOf(annotation: PDFDict): string {
  const appearance = textIn(annotation, 'DA');
  const colors = ['C', 'IC', 'TextColor'].map((key) => numbersIn(annotation, key));
  const opacity = numberIn(annotation, 'CA') ?? 1;
  const strokes =
    annotation
      .lookup(named('InkList'))
      ?.toString()
      .match(/[\d.]+/g) ?? [];
  const border = annotation.lookup(named('BS'));
  const kind = nameIn(annotation, 'Subtype');
  // The engine makes others of these boxes where it draws them.
  const box = numbersIn(annotation, 'Rect').slice(0, { Ink: 0, Text: 2 }[kind]);
  return [
    kind,
    nameIn(annotation, 'Name'),
    textIn(annotation, 'Contents'),
    roundedTo(0.1, box),
    ...['QuadPoints', 'L', 'Vertices', 'CL'].map((key) => roundedTo(0.1, numbersIn(annotation, key))),
    roundedTo(0.1, strokes.map(Number)),
    // The engine knows no finer ones, and no greys.
    ...[...colors, colorIn(appearance), [opacity]].map((color) =>
      roundedTo(1 / 255, color.length === 1 ? [...color, ...color, ...color] : color)
    ),
    sizeIn(appearance),
    border instanceof PDFDict ? numberIn(border, 'W') : 0,
    numberIn(annotation, 'Q') ?? 0,
    numberIn(annotation, 'EPDFRotate') ?? 0
  ].join('|');
}

const roundedTo = (step: number, numbers: number[]) =>
  numbers.map((number) => Math.round(number / step)).join(' ');
