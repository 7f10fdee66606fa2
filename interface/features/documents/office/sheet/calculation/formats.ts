import { NumberValueObject, type ArrayValueObject, type BaseValueObject } from '@univerjs/preset-sheets-core';
import { setPlaces, unitOf } from '../cell-number.ts';
import { change, isArray } from './functions.ts';

/** What is calculated from days, amounts or percentages is shown as such: 15 days after a day comes a day. */

const isDay = (format: string) => /date/.test(unitOf(format) ?? '');
const isTime = (format: string) => /date|time/.test(unitOf(format) ?? '');
const isShare = (format: string) => unitOf(format) === '%';

type Choose = (first: string, second: string) => string | undefined;
const keep: Choose = (first, second) => first || second;
const operators: Record<string, Choose> = {
  PLUS: keep,
  // Between two days lies a number of them.
  MINUS: (first, second) => (isDay(first) && isDay(second) ? undefined : keep(first, second)),
  MULTIPLY: (...formats) => {
    const amounts = formats.filter((format) => !isTime(format) && !isShare(format));
    return amounts.length ? (amounts.find(unitOf) ?? amounts.find(Boolean)) : formats.find(isShare);
  },
  DIVIDED: (first, second) => {
    const [unit, by] = [unitOf(first), unitOf(second)];
    return !isTime(first) && unit !== by && (!by || by === '%') ? first : undefined;
  }
};
const keeping = 'ABS AVERAGE EOMONTH MAX MIN ROUND ROUNDDOWN ROUNDUP SUM WORKDAY'.split(' ');

change([...Object.keys(operators), ...keeping], (calculate, name) => {
  const choose = operators[name] ?? keep;
  return function (...values) {
    const result = calculate.apply(this, values);
    const format = choose(formatOf(values[0]), formatOf(values[1]));
    const value = Number(result.getValue());
    if (!format || !result.isNumber() || (value < 0 && isTime(format))) return result;
    return NumberValueObject.create(value, withPlaces(format, value)).withDateSystem(result.getDateSystem());
  };
});

function formatOf(value: BaseValueObject | undefined) {
  const format = (isArray(value) ? firstNumber(value) : value)?.getPattern() ?? '';
  return unitOf(format) || format.includes('.0') ? format : '';
}

/** Of cells it tells the format: above it there may be a heading. */
function firstNumber(cells: ArrayValueObject) {
  let first: BaseValueObject | undefined;
  cells.iterator((cell) => {
    if (cell?.isNumber()) first = cell;
    return !first;
  });
  return first;
}

/** An amount without places may get some by the next change; 12.5% must not be shown as 13%. */
function withPlaces(format: string, value: number) {
  const isWhole = isShare(format) && Number.isInteger(Number((value * 100).toPrecision(12)));
  return isWhole || format.includes('.0') ? format : setPlaces(format, 2);
}
