import type { FUniver } from '@univerjs/presets';
import { ownFont } from '#documents/sheets/fonts.ts';

type Range = NonNullable<ReturnType<NonNullable<ReturnType<FUniver['getActiveWorkbook']>>['getActiveRange']>>;

/** What the tools show of the selected cells, by the first of them. */
export type CellLook = {
  font: string;
  size: number;
  isBold: boolean;
  isItalic: boolean;
  isUnderlined: boolean;
  color: string;
  fill: string;
  alignment: 'left' | 'center' | 'right';
  isWrapped: boolean;
  isMerged: boolean;
  format: string;
};

export const plainCell: CellLook = {
  font: 'Calibri',
  size: 11,
  isBold: false,
  isItalic: false,
  isUnderlined: false,
  color: '#000000',
  fill: '',
  alignment: 'left',
  isWrapped: false,
  isMerged: false,
  format: ''
};

export function readCellLook(range: Range): CellLook {
  const style = range.getCellStyleData() ?? {};
  return {
    font: style.ff ? ownFont(style.ff) : plainCell.font,
    size: style.fs ?? plainCell.size,
    isBold: style.bl === 1,
    isItalic: style.it === 1,
    isUnderlined: style.ul?.s === 1,
    color: style.cl?.rgb ?? plainCell.color,
    fill: style.bg?.rgb ?? '',
    alignment: style.ht === 2 ? 'center' : style.ht === 3 ? 'right' : 'left',
    isWrapped: style.tb === 3,
    isMerged: range.isPartOfMerge(),
    format: style.n?.pattern.replace('General', '') ?? ''
  };
}
