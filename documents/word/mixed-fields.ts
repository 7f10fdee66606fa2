import { withoutPieces, type Piece } from './without-pieces.ts';

const signs =
  /<w:p[\s>]|<\/w:p>|<w:fldChar\b[^>]*fldCharType="(\w+)"[^>]*?(?:\/>|>[\s\S]*?<\/w:fldChar>)|<w:(instrText|t)(?:\s[^>]*)?(?<!\/)>[^<]*<\/w:\2>/g;

type Field = {
  paragraph: number;
  signs: Piece[];
  /** Until then it says what it shows. */
  hasResult: boolean;
  /** What it shows has a field of its own. */
  holdsField: boolean;
};

/**
 * The editor hides the text of fields that go on over several paragraphs, such as a table of contents, and takes a field
 * within another one for text beside it. Without their signs the outer ones are text like any other. A field that only
 * helps another one to reckon shows nothing and is left out.
 */
export function withoutMixedFields(xml: string): string {
  const removed: Piece[] = [];
  const open: Field[] = [];
  const paragraphs: number[] = [];
  let count = 0;
  for (const { 0: sign, 1: kind, 2: text, index } of xml.matchAll(signs)) {
    const piece: Piece = [index, index + sign.length];
    const paragraph = paragraphs.at(-1)!;
    if (sign === '</w:p>') paragraphs.pop();
    else if (!kind && !text) paragraphs.push(++count);
    else if (text === 't') {
      if (open.some(({ hasResult }) => !hasResult)) removed.push(piece);
    } else if (kind === 'begin') {
      open.push({ paragraph, signs: [piece], hasResult: false, holdsField: false });
    } else {
      const field = kind === 'end' ? open.pop() : open.at(-1);
      if (!field) continue;
      field.signs.push(piece);
      if (kind === 'separate') field.hasResult = true;
      if (kind !== 'end') continue;
      const outer = open.at(-1);
      const isShown = field.paragraph === paragraph && !field.holdsField && outer?.hasResult !== false;
      if (!isShown) removed.push(...field.signs);
      if (outer?.hasResult) outer.holdsField = true;
    }
  }
  return withoutPieces(xml, removed);
}
