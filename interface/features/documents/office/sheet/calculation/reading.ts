import {
  BaseReferenceObject,
  ErrorType,
  ErrorValueObject,
  NumberValueObject,
  StringValueObject,
  ValueObjectFactory,
  type BaseValueObject
} from '@univerjs/preset-sheets-core';
import { numfmt } from '@univerjs/presets';
import { readCellNumber } from '../cell-number.ts';
import { changeValues, each, namesIn } from './functions.ts';

/** A text that is a number or a day counts as one in formulas, where it is written as people here do. */

StringValueObject.prototype.convertToNumberObjectValue = function (this: StringValueObject) {
  const text = this.getValue();
  // Whoever calculates with a code such as "007" means the number.
  const isPlain = /^\s*[-+]?\d+(?:e[-+]?\d+)?\s*$/i.test(text);
  const number = isPlain ? Number(text) : readCellNumber(text, this.getDateSystem())?.value;
  return number === undefined ? ErrorValueObject.create(ErrorType.VALUE) : NumberValueObject.create(number);
};

/** ABS, ROUND and others take such a text, too. */
type Steps = Record<string, (...values: BaseValueObject[]) => BaseValueObject>;
for (const step of ['abs', 'ceil', 'floor', 'mod', 'pow', 'round', 'sqrt']) {
  (StringValueObject.prototype as unknown as Steps)[step] = function (this: StringValueObject, ...values) {
    const number = this.convertToNumberObjectValue();
    return number.isError() ? number : (number as unknown as Steps)[step]!(...values);
  };
}

const { getCellValueObject } = BaseReferenceObject.prototype;

/** A number is one also where its cell is formatted as text. */
BaseReferenceObject.prototype.getCellValueObject = function (this: BaseReferenceObject, cell) {
  const value = getCellValueObject.call(this, cell);
  return value.isString() && typeof cell.v === 'number' ? NumberValueObject.create(cell.v) : value;
};

const { create } = ValueObjectFactory;

/** So texts in cells are compared with a condition. */
ValueObjectFactory.create = function (this: typeof ValueObjectFactory, value, _isPlain, ...rest) {
  const isText = typeof value === 'string' && Number.isNaN(Number(value));
  const number = isText ? readCellNumber(value, ...rest)?.value : undefined;
  return number === undefined ? create.call(this, value, true, ...rest) : NumberValueObject.create(number);
};

changeValues(
  ['SUMIF', 'SUMIFS', 'COUNTIF', 'COUNTIFS', 'AVERAGEIF', 'AVERAGEIFS', 'MAXIFS', 'MINIFS'],
  (value, place, name) => {
    const first = name.endsWith('IFS') && name !== 'COUNTIFS' ? 2 : 1;
    return place >= first && (place - first) % 2 === 0 ? asCondition(value) : value;
  }
);

/** ">=1.2.2027" */
function asCondition(value: BaseValueObject): BaseValueObject {
  const reference = value.isReferenceObject() ? (value as unknown as BaseReferenceObject) : undefined;
  const one = reference?.isCell() ? reference.getCellByPosition() : value;
  if (!one.isString?.()) return value;
  const [, sign = '', text = ''] = /^(<>|[<>]?=?)(.*)$/s.exec(String(one.getValue())) ?? [];
  const number = readCellNumber(text, one.getDateSystem())?.value;
  return number === undefined ? value : StringValueObject.create(sign + number);
}

changeValues(namesIn('functionDate'), (value, _place, name) =>
  each(value, (one) => {
    if (!one?.isString?.()) return one;
    const dateSystem = one.getDateSystem();
    const { value: day = 0, pattern } = readCellNumber(String(one.getValue()), dateSystem) ?? {};
    if (!pattern || day < 1 || !numfmt.isDateFormat(pattern)) return one;
    // DATEVALUE wants a text: this one it reads as everybody does.
    return name.endsWith('VALUE')
      ? StringValueObject.create(numfmt.format('yyyy-mm-dd hh:mm:ss', day, { dateSystem }))
      : NumberValueObject.create(day);
  })
);
