import { BaseValueObject, NumberValueObject, StringValueObject } from '@univerjs/preset-sheets-core';
import { numfmt } from '@univerjs/presets';
import { getLanguage } from '#core/language.svelte.ts';
import { decimalSign } from '#core/typed-number.ts';
import { localDays, localWriting } from '../local-writing.ts';
import { change, changeValues, each, namesIn } from './functions.ts';

/** Where a formula makes a text of a number, it is written as people here do. */

const write = (number: number) =>
  concatenate.call(NumberValueObject.create(number), '').replace('.', decimalSign());

const { concatenate } = BaseValueObject.prototype;
BaseValueObject.prototype.concatenate = function (this: BaseValueObject, value, type) {
  const own = this.isNumber() ? StringValueObject.create(write(Number(this.getValue()))) : this;
  return concatenate.call(own, typeof value === 'number' ? write(value) : value, type);
};

/** Others want a number, or don't change it. */
const takingNumbers = /^(?:BAHTTEXT|CHAR|DOLLAR|EUROCONVERT|FIXED|NUMBERSTRING|T|TEXT|UNICHAR|VALUE)$/;
const asText = (value: BaseValueObject): BaseValueObject => {
  if (!value?.isNumber?.()) return value;
  const number = Number(value.getValue());
  // Also of a day the library would take the first signs as the cell shows them.
  return Number.isInteger(number)
    ? NumberValueObject.create(number)
    : StringValueObject.create(write(number));
};
changeValues(
  namesIn('functionText').filter((name) => !takingNumbers.test(name)),
  (value) => each(value, asText)
);

const signs: Record<string, string> = { '.': ',', ',': '.' };
const exchangeSigns = (text: string) =>
  decimalSign() === ',' ? text.replace(/"[^"]*"|[.,]/g, (sign) => signs[sign] ?? sign) : text;

/** Files keep the format as it was typed: "0,00" here, "0.00" elsewhere, and "TT.MM.JJJJ" in German. */
function readFormat(format: string): string {
  const isForNumbers = /[0#]/.test(format) && !/#,##0|0\.0/.test(format);
  if (isForNumbers) return exchangeSigns(format);
  return localDays(getLanguage() === 'de' ? format.replace(/T/g, 'd').replace(/J/g, 'y') : format);
}

change(
  ['TEXT'],
  (calculate) =>
    function (value, format) {
      return each(value!, (one) => {
        const number = one.isString() ? one.convertToNumberObjectValue() : one;
        if (number.isError() || number.isBoolean() || !format?.getValue())
          return calculate.call(this, one, format!);
        const text = numfmt.format(readFormat(String(format.getValue())), Number(number.getValue()), {
          locale: localWriting().tag,
          dateSystem: this.getDateSystem(),
          throws: false
        });
        return StringValueObject.create(text);
      });
    }
);
change(
  ['FIXED'],
  (calculate) =>
    function (...values) {
      return each(calculate.apply(this, values), (one) =>
        one.isString() ? StringValueObject.create(exchangeSigns(String(one.getValue()))) : one
      );
    }
);
