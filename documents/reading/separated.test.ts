import { expect, test } from 'vitest';
import { readSeparated } from './separated.ts';

test.each([
  [
    'a separator and a line break in quotes',
    '1;"a;b\nc ""d""";x\n2;y',
    [
      ['1', 'a;b\nc "d"', 'x'],
      ['2', 'y']
    ]
  ],
  [
    'quotes that belong to a name, which take no other line with them',
    '1;"Jelena" d.o.o.;Ub\r\n2;"Ana;Ub\r\n3;"Dom; sprat";"x ""y"""\r\n4;Hotel "Ruža";',
    [
      ['1', '"Jelena" d.o.o.', 'Ub'],
      ['2', '"Ana', 'Ub'],
      ['3', 'Dom; sprat', 'x "y"'],
      ['4', 'Hotel "Ruža"', '']
    ]
  ]
])('a table keeps %s', (_what, text, cells) => {
  expect(readSeparated(text)).toEqual(cells);
});
