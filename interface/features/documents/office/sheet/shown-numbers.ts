import { SpreadsheetSkeleton } from '@univerjs/preset-sheets-core';
import type { ICellData, IStyleData } from '@univerjs/presets';
import { decimalSign } from '#core/typed-number.ts';

type Drawn = { cellData?: ICellData; displayText?: string };
const drawing = SpreadsheetSkeleton.prototype as unknown as {
  _applyNumberDisplay: (row: number, column: number, drawn: Drawn, style: IStyleData) => void;
};
const { _applyNumberDisplay: fit } = drawing;

/**
 * In a narrow column a number without a format loses its last places, and becomes "###" where even the rest has no room.
 * The library would cut off whatever stands too far right: "1250000,5" would look like 1250.
 */
drawing._applyNumberDisplay = function (row, column, drawn, style) {
  const text = String(drawn.cellData?.v);
  const [, fraction] = /^-?\d+[.,](\d+)$/.exec(text) ?? [];
  const hasFormat = style.n && style.n.pattern !== 'General';
  if (!fraction || hasFormat) return fit.call(this, row, column, drawn, style);
  const number = Number(text.replace(',', '.'));
  for (let places = fraction.length; places >= 0; places--) {
    drawn.displayText = String(Number(number.toFixed(places))).replace('.', decimalSign());
    // So the library tells whether it fits.
    fit.call(this, row, column, drawn, { ...style, n: { pattern: '0' } });
    if (!drawn.displayText.startsWith('#')) return;
  }
};
