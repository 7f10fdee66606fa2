import {
  ArrayValueObject,
  BaseReferenceObject,
  ErrorType,
  ErrorValueObject,
  FormulaRuntimeService
} from '@univerjs/preset-sheets-core';

/** From so many cells on a range counts as large. */
const large = 1_000_000;
/** The library looks at each cell that a range could have: a few lookups in whole columns would hold up the page for minutes. */
const mostInLarge = 5 * large;

let count = 0;
let isLeftOut = false;
/** Whether formulas have kept the results that they had. */
export const calculation = { hasOldResults: false };

const { toArrayValueObject } = BaseReferenceObject.prototype;
BaseReferenceObject.prototype.toArrayValueObject = function (this: BaseReferenceObject, ...rest) {
  const { startRow, endRow, startColumn, endColumn } = this.getRangePosition();
  const size = (endRow - startRow + 1) * (endColumn - startColumn + 1);
  if (size >= large) count += size;
  if (size < large || count <= mostInLarge) return toArrayValueObject.apply(this, rest);
  isLeftOut = true;
  return ArrayValueObject.create({
    calculateValueList: [[ErrorValueObject.create(ErrorType.CALC)]],
    rowCount: 1,
    columnCount: 1,
    unitId: this.getUnitId(),
    sheetId: this.getSheetId(),
    row: startRow,
    column: startColumn
  });
};

const { reset, setRuntimeData } = FormulaRuntimeService.prototype;
FormulaRuntimeService.prototype.reset = function (this: FormulaRuntimeService) {
  count = 0;
  reset.call(this);
};
FormulaRuntimeService.prototype.setRuntimeData = function (this: FormulaRuntimeService, result) {
  if (isLeftOut) calculation.hasOldResults = true;
  else setRuntimeData.call(this, result);
  isLeftOut = false;
};
