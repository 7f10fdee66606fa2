import {
  ArrayValueObject,
  NumberValueObject,
  StringValueObject,
  type BaseFunction
} from '@univerjs/preset-sheets-core';
import { expect, test } from 'vitest';
import './formats.ts';
import { functionNamed } from './functions.ts';

test('a sum is shown as its amounts are, also where a heading stands above them', () => {
  const amount = (value: number) => NumberValueObject.create(value, '#,##0.00 "RSD"');
  const cells = ArrayValueObject.create({
    calculateValueList: [[StringValueObject.create('Iznos')], [amount(5)], [amount(7.5)]],
    rowCount: 3,
    columnCount: 1,
    unitId: '',
    sheetId: '',
    row: 0,
    column: 0
  });
  const sum = functionNamed('SUM');
  const total = sum.calculate.call(sum as BaseFunction, cells);
  expect([total.getValue(), total.getPattern()]).toEqual([12.5, '#,##0.00 "RSD"']);
});
