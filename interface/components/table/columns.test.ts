import { expect, test } from 'vitest';
import {
  columnsOfCard,
  fitColumns,
  holdValues,
  LongestTexts,
  needsCards,
  setWidths,
  shareRoom,
  type Column
} from './columns.ts';

const columns: Column[] = [
  { key: 'number', label: 'Broj', width: '100px' },
  { key: 'buyer', label: 'Kupac' },
  { key: 'date', label: 'Datum', type: 'datetime', width: '100px' },
  { key: 'due', label: 'Rok', type: 'datetime', width: '100px' },
  { key: 'status', label: 'Status', type: 'status', width: '140px' },
  { key: 'amount', label: 'Iznos', type: 'money', width: '140px' }
];

test.each([
  ['shows everything where there is room', 780, 'number buyer date due status amount', false],
  ['drops its last date first', 770, 'number buyer date status amount', false],
  ['then all dates', 670, 'number buyer status amount', false],
  ['then shows statuses as icons', 570, 'number buyer status amount', true]
])('a list %s', (_promise, room, keys, iconOnly) => {
  const fitting = fitColumns(columns, room);
  expect(fitting.columns.map((column) => column.key).join(' ')).toBe(keys);
  expect(fitting.iconOnly).toBe(iconOnly);
});

test('columns that matter less make room for readable names, in their order', () => {
  const keysIn = (room: number) => fitColumns(columns, room, ['due', 'date']).columns.map(({ key }) => key);
  expect(keysIn(780)).toContain('due');
  expect(keysIn(770)).not.toContain('due');
  expect(keysIn(770)).toContain('date');
});

test.each([
  ['short ones leave the others in place', 'Sava', 700, 'number buyer date due status amount'],
  ['long ones take the room of a date', 'Planinski hoteli Zlatar', 760, 'number buyer date status amount']
])('names are cut last: %s', (_promise, buyer, room, keys) => {
  const held = columns.map((column) => holdValues(column, [{ buyer }]));
  expect(
    fitColumns(held, room)
      .columns.map(({ key }) => key)
      .join(' ')
  ).toBe(keys);
});

test('room goes where text is cut, as far as the names can spare it', () => {
  const file: Column = { key: 'file', label: 'Dokument', width: '100px', textWidth: 220 };
  const widthIn = (room: number, drawn = {}) => {
    return shareRoom([{ ...columns[1]!, textWidth: 150 }, file], room, drawn)[1]!.width;
  };
  expect(widthIn(500)).toBe('220px');
  expect(widthIn(360)).toBe('160px');
  expect(widthIn(290)).toBe('100px');
  expect(widthIn(500, { file: '90px' })).toBe('100px');
});

test('a phone takes no date from a long name: its card has room for both', () => {
  const [, buyer, date, , , amount] = columns as [Column, Column, Column, Column, Column, Column];
  const held = holdValues(buyer, [{ buyer: 'Planinski hoteli Zlatar i Murtenica' }]);
  expect(fitColumns([held, date, amount], 470).columns).toContain(date);
});

test('a list beside an open document is no phone: statuses lose their words before names are cut', () => {
  const [, name, , , status] = columns as [Column, Column, Column, Column, Column];
  const shown = [holdValues(name, [{ buyer: 'Rešenje o porezu na imovinu' }]), { ...status, width: '290px' }];
  expect(fitColumns(shown, 436, [], 556).iconOnly).toBe(true);
  expect(fitColumns(shown, 436, [], 436).iconOnly).toBe(false);
});

test('a narrow page shows cards as soon as its columns would be cut', () => {
  expect(needsCards(columns, 650, 700)).toBe(true);
  expect(needsCards(columns, 700, 710)).toBe(false);
  // A wide page scrolls instead.
  expect(needsCards(columns, 650, 900)).toBe(false);
});

test('a card begins with the name and the amount, and leaves out what matters less', () => {
  const keys = columnsOfCard(columns, ['due']).map(({ key }) => key);
  expect(keys).toEqual(['buyer', 'amount', 'number', 'date', 'status']);
});

test('a phone keeps the table of a list that fits into it', () => {
  expect(needsCards([columns[1]!], 300, 390)).toBe(false);
  expect(needsCards([columns[0]!, columns[1]!], 290, 390)).toBe(true);
});

test('no amount or date is cut, however narrow somebody has drawn its column', () => {
  const amount = columns.at(-1)!;
  const held = holdValues({ ...amount, width: '116px' }, [
    { amount: '1,00' },
    { amount: '6.590.003.580,00' }
  ]);
  expect(held.width).toBe('134px');
  const [drawn] = setWidths([held], { amount: '60px' }, { before: false, after: false });
  expect(drawn?.width).toBe('134px');
  expect(holdValues(amount, [{ amount: '1,00' }]).width).toBe(amount.width);
  // In Slovenian a day is longer, and what isn't one may be cut.
  const at = { key: 'at', label: 'Čas', width: '120px' };
  expect(holdValues(at, [{ at: '30. 12. 2026, 11:40' }]).width).toBe('146px');
  expect(holdValues(at, [{ at: 'pre više od dvadeset minuta' }]).width).toBe('120px');
});

test('what gave way to a long name stays away when a search finds short ones', () => {
  const longest = new LongestTexts();
  const [, buyer] = columns as [Column, Column];
  const widthFor = (name: string) => longest.keep(holdValues(buyer, name ? [{ buyer: name }] : [])).textWidth;
  const wide = widthFor('Planinski hoteli Zlatar');
  expect(widthFor('Sava')).toBe(wide);
  expect(widthFor('')).toBe(wide);
});
