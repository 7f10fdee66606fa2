import {
  BaseFunction,
  ErrorType,
  ErrorValueObject,
  StringValueObject,
  type ArrayValueObject,
  type BaseValueObject
} from '@univerjs/preset-sheets-core';

const { compare } = StringValueObject.prototype;

/** To the library an empty cell is the number 0, also beside a text. Everywhere else it equals an empty text. */
StringValueObject.prototype.compare = function (this: StringValueObject, other, ...rest) {
  return compare.call(this, other.isNull() ? StringValueObject.create('') : other, ...rest);
};

const { equalSearch } = BaseFunction.prototype;

/** Only in a lookup it equals neither: who seeks nothing finds nothing. */
BaseFunction.prototype.equalSearch = function (this: BaseFunction, sought, cells, ...rest) {
  const isNothing = sought.getValue() === '' || sought.getValue() === 0;
  const withoutEmpty = (cell: BaseValueObject) =>
    cell.isNull() ? ErrorValueObject.create(ErrorType.NA) : cell;
  const filled = isNothing ? (cells.mapValue(withoutEmpty) as ArrayValueObject) : cells;
  return equalSearch.call(this, sought, filled, ...rest);
};
