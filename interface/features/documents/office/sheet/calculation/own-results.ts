import {
  ErrorType,
  ErrorValueObject,
  FormulaRuntimeService,
  NumberValueObject,
  type ArrayValueObject,
  type BaseReferenceObject,
  type BaseValueObject,
  type FunctionVariantType
} from '@univerjs/preset-sheets-core';
import { FormulaType } from '@univerjs/presets';
import { allFunctions, change, isArray } from './functions.ts';

/** These answer with a list of their own, not with a result for each cell that they got. */
const listing =
  /^(?:FILTER|FREQUENCY|GROWTH|LINEST|LOGEST|MINVERSE|MMULT|SORT|SORTBY|TRANSPOSE|TREND|UNIQUE)$/;

/** Functions forget where the cells lie whose values they got. */
change(
  [...allFunctions()].filter((name) => !listing.test(name)),
  (calculate) =>
    function (...values) {
      const result = calculate.apply(this, values);
      if (!isArray(result) || result.getCurrentRow() >= 0) return result;
      const isAlike = (cells: ArrayValueObject) =>
        cells.getRowCount() === result.getRowCount() && cells.getColumnCount() === result.getColumnCount();
      const source = values.filter(isArray).find((cells) => cells.getCurrentRow() >= 0 && isAlike(cells));
      if (source) result.setCurrent(source.getCurrentRow(), source.getCurrentColumn());
      return result;
    }
);

const { setRuntimeData } = FormulaRuntimeService.prototype;

/**
 * In a file a formula fills its own cell only. Of many results, as "=B:B*2" has, it shows the one of its row or column;
 * the library would write them all over the cells below. Where one result was made of many, as by "=SUM(B1:B9*2)", other
 * programs want to be told.
 */
FormulaRuntimeService.prototype.setRuntimeData = function (this: FormulaRuntimeService, result) {
  const { currentRow: row, currentColumn: column, currentUnitId: book, currentSubUnitId: sheet } = this;
  const isOne = !isMany(result);
  setRuntimeData.call(this, isOne ? result : ownResult(result, row, column));
  const cell = this.getUnitData()[book]?.[sheet]?.getValue(row, column);
  const hadMany = this.getUnitArrayFormulaEmbeddedMap()[book]?.[sheet]?.[row]?.[column];
  if (cell && hadMany && isOne) cell.ft = FormulaType.ARRAY;
};

const isMany = (result: FunctionVariantType) =>
  (result.isReferenceObject() || isArray(result as BaseValueObject)) &&
  (result as BaseReferenceObject | ArrayValueObject).getRowCount() *
    (result as BaseReferenceObject | ArrayValueObject).getColumnCount() >
    1;

function ownResult(result: FunctionVariantType, row: number, column: number): FunctionVariantType {
  const all = (
    result.isReferenceObject() ? (result as BaseReferenceObject).toArrayValueObject() : result
  ) as BaseValueObject;
  if (!isArray(all)) return result;
  const placeIn = (count: number, start: number, own: number) => (count > 1 && start >= 0 ? own - start : 0);
  const [rows, columns] = [all.getRowCount(), all.getColumnCount()];
  const [at, beside] = [
    placeIn(rows, all.getCurrentRow(), row),
    placeIn(columns, all.getCurrentColumn(), column)
  ];
  if (at < 0 || at >= rows || beside < 0 || beside >= columns)
    return ErrorValueObject.create(ErrorType.VALUE);
  const own = all.get(at, beside);
  return !own || own.isNull() ? NumberValueObject.create(0) : own;
}
