import { expect, test } from 'vitest';
import { normaliseReceiptItem, receiptItemSection, receiptJournalParser } from './receipt-journal.ts';

const printed = (...lines: string[]) =>
  [
    '============ ФИСКАЛНИ РАЧУН ============',
    '-------------ПРОМЕТ ПРОДАЈА-------------',
    'Артикли',
    '========================================',
    'Назив   Цена         Кол.         Укупно',
    ...lines,
    '----------------------------------------',
    'Укупан износ:                   9.999,99'
  ].join('\r\n');

test.each([
  [
    'a name above its amounts, with thousands and parts of a unit',
    ['Сир, качкаваљ /кг (Ђ)', '      1.299,90      0,350           454,97'],
    [{ name: 'Сир, качкаваљ /кг', vatLabel: 'Ђ', unitPrice: 1299.9, quantity: 0.35, total: 454.97 }]
  ],
  [
    'a name of two lines, padded by the printer or cut by it in the middle of a word',
    [
      'Радне рукавице,'.padEnd(40),
      'кожа (Е)',
      '        490,00          6        2.940,00',
      'Папир за фотокопир А4 80 гр, паковање од',
      ' 500 ком',
      '        620,00          1          620,00',
      'Продужни кабл, тешка гума, 25 метара, бу',
      'бањ (Ђ)',
      '      3.150,00          1        3.150,00'
    ],
    [
      { name: 'Радне рукавице, кожа', vatLabel: 'Е', total: 2940 },
      { name: 'Папир за фотокопир А4 80 гр, паковање од 500 ком', vatLabel: '', total: 620 },
      { name: 'Продужни кабл, тешка гума, 25 метара, бубањ', vatLabel: 'Ђ', total: 3150 }
    ]
  ],
  [
    'amounts without a name as the beginning of the next one, and words at the end as nothing',
    ['         10,00          1           10,00', 'Кеса (Ђ) комад', '  5,00  2  10,00', 'Хвала'],
    [{ name: '10,00 1 10,00 Кеса', vatLabel: 'Ђ', total: 10 }]
  ]
])('a journal is read: %s', (_case, lines, items) => {
  expect(receiptJournalParser(printed(...lines))).toMatchObject(items);
});

test('without column heads there are no items', () => {
  expect(receiptItemSection('Артикли\nКафа (Ђ)\n 1,00 1 1,00')).toBeUndefined();
  expect(receiptJournalParser('')).toEqual([]);
});

test.each([
  [
    { Name: 'Toner', TotalAmount: '7980.00', Labels: ['Ђ'] },
    { name: 'Toner', total: 7980, vat_label: 'Ђ', quantity: 0 }
  ],
  [
    { name: 'Kafa', unitPrice: 0, quantity: 2 },
    { name: 'Kafa', unit_price: 0, quantity: 2 }
  ],
  [{ total: 5 }, undefined],
  ['Kafa', undefined]
])('an item of a record is read: %j', (value, item) => {
  const read = normaliseReceiptItem(value);
  if (item) expect(read).toMatchObject(item);
  else expect(read).toBeUndefined();
});
