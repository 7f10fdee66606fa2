import { DocumentSkeleton, glyphIterator } from '@univerjs/preset-sheets-core';
import { SHEET_EDITOR_UNITS } from '@univerjs/presets';
import { showFormula } from './typed-formula.ts';

const { calculate } = DocumentSkeleton.prototype;

/** Only the drawn signs of the cell's field and the formula bar change: what they hold stays as the library reads it. */
DocumentSkeleton.prototype.calculate = function (this: DocumentSkeleton, ...bounds) {
  calculate.apply(this, bounds);
  const document = this.getViewModel().getDataModel();
  const held = document.getBody()?.dataStream ?? '';
  if (!SHEET_EDITOR_UNITS.includes(document.getUnitId()) || !held.startsWith('=')) return;
  const shown = showFormula(held);
  let at = 0;
  glyphIterator(this.getSkeletonData()?.pages ?? [], (glyph) => {
    if (glyph.raw.length === 1 && shown[at] !== held[at]) glyph.content = shown[at]!;
    at += glyph.count;
  });
};
