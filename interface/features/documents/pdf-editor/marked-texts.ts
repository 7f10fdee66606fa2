import type { PdfDocumentObject, PdfRedactAnnoObject, Rect } from '@embedpdf/models';
import { pdfEngine } from '#core/pdf-engine.ts';

/** What stands below marks for removal, each stretch of neighbouring words by itself. */
export async function readMarkedTexts(document: PdfDocumentObject, marks: PdfRedactAnnoObject[]) {
  const places = Map.groupBy(marks, ({ pageIndex }) => pageIndex);
  const texts = [...places].map(async ([pageIndex, onPage]) => {
    const { runs } = await pdfEngine().getPageGeometry(document, document.pages[pageIndex]!).toPromise();
    const charCount = Math.max(0, ...runs.map(({ charStart, glyphs }) => charStart + glyphs.length));
    const [text = ''] = await pdfEngine()
      .getTextSlices(document, [{ pageIndex, charIndex: 0, charCount }])
      .toPromise();
    const boxes = onPage.flatMap(({ rect, segmentRects }) => (segmentRects.length ? segmentRects : [rect]));
    const covered = new Set(
      runs.flatMap(({ charStart, glyphs }) =>
        glyphs.flatMap((glyph, at) => (boxes.some((box) => holds(box, glyph)) ? [charStart + at] : []))
      )
    );
    // A word counts as a whole: the rest of it would tell what is gone.
    let wasCovered = false;
    const stretches: string[] = [];
    for (const { 0: word, index } of text.matchAll(/\S+/g)) {
      const isCovered = Array.from(word, (_, at) => index + at).some((place) => covered.has(place));
      if (isCovered) stretches.push(wasCovered ? `${stretches.pop()} ${word}` : word);
      wasCovered = isCovered;
    }
    return stretches;
  });
  return (await Promise.all(texts)).flat();
}

/** By its middle: a mark also touches the lines above and below. */
function holds({ origin, size }: Rect, glyph: { x: number; y: number; width: number; height: number }) {
  const [x, y] = [glyph.x + glyph.width / 2 - origin.x, glyph.y + glyph.height / 2 - origin.y];
  return x > 0 && y > 0 && x < size.width && y < size.height;
}
