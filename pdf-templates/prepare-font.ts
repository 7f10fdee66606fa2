import type { Font, Glyph, GlyphPosition, GlyphRun } from 'fontkit';

const digits = '0123456789';
/** Asks a font for digits of one width, by their name among the features of fonts. */
export const tabular: PDFKit.Mixins.OpenTypeFeatures[] = ['tnum'];

/**
 * The same font, fit for many documents and certain to have digits of one width, so that the numbers of a column
 * stand exactly below each other. Some fonts bring such digits; in the others each digit gets the average room,
 * which crowds none of them.
 */
export function prepareFont(font: Font): Font {
  const { glyphs } = font.layout(digits, [...tabular, 'lnum']);
  const digitWidth = glyphs.reduce((sum, glyph) => sum + glyph.advanceWidth, 0) / digits.length;

  const layoutFigures = (text: string): Pick<GlyphRun, 'glyphs' | 'positions' | 'advanceWidth'> => {
    const run = [...text].map((sign): { glyph: Glyph; indent: number; room: number } => {
      const digit = glyphs[digits.indexOf(sign)];
      const glyph = digit ?? font.glyphForCodePoint(sign.codePointAt(0)!);
      const room = digit ? digitWidth : glyph.advanceWidth;
      return { glyph, indent: (room - glyph.advanceWidth) / 2, room };
    });
    return {
      glyphs: run.map(({ glyph }) => glyph),
      // Only the first digit has an offset of its own: the others stand where the one before them leads.
      positions: run.map(({ indent, room }, index): GlyphPosition => {
        const next = run[index + 1]?.indent ?? 0;
        const isFirst = index === 0;
        return {
          xAdvance: room + next - (isFirst ? 0 : indent),
          yAdvance: 0,
          xOffset: isFirst ? indent : 0,
          yOffset: 0
        };
      }),
      get advanceWidth() {
        return this.positions.reduce((width, { xAdvance }) => width + xAdvance, 0);
      }
    };
  };

  const layout = (text: string, features?: string[], ...options: (string | null)[]) => {
    const run =
      features === tabular ? (layoutFigures(text) as GlyphRun) : font.layout(text, features, ...options);
    for (const glyph of run.glyphs) restoreMeaning(font, glyph);
    return run;
  };
  return Object.create(font, { layout: { value: layout } }) as Font;
}

/**
 * A letter that was first read as a part of another, such as the Z of Ž, doesn't know which letter it is. It would
 * be printed rightly, but nobody could search or copy it.
 */
function restoreMeaning(font: Font, glyph: Glyph) {
  if (glyph.codePoints.length > 0) return;
  const [letter = ''] = font.stringsForGlyph(glyph.id);
  glyph.codePoints = [...letter].map((sign) => sign.codePointAt(0)!);
}
