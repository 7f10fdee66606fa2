import { StringValueObject } from '@univerjs/preset-sheets-core';

const { compare } = StringValueObject.prototype;

/** To the library an empty cell is the number 0, also beside a text. Everywhere else it equals an empty text. */
StringValueObject.prototype.compare = function (this: StringValueObject, other, ...rest) {
  return compare.call(this, other.isNull() ? StringValueObject.create('') : other, ...rest);
};
