import { expect, test } from 'vitest';
import { narrowOptions } from './options.ts';

const places = [
  {
    label: 'Česti',
    options: [
      { value: '1', label: 'Čačak', code: 'CA' },
      { value: '2', label: 'Đurđevo', hint: 'Šumadija' }
    ]
  },
  { label: 'Svi', options: [{ value: '3', label: 'Novi Sad' }] }
];

test.each([
  ['letters without their marks', 'cacak', ['1']],
  ['"dj" for "đ"', 'djurdjevo', ['2']],
  ['"d" for "đ"', 'durdevo', ['2']],
  ['words in any order', 'sad novi', ['3']],
  ['the code', 'ca', ['1']],
  ['the hint', 'sumadija', ['2']],
  ['nothing typed but blanks', '  ', ['1', '2', '3']],
  ['a text that no option holds', 'niš', []]
])('a search finds %s', (_what, text, found) => {
  expect(narrowOptions(places, text).options.map((option) => option.value)).toEqual(found);
});

test('what is meant by the whole text comes first', () => {
  const options = ['kvadratni metar', 'metar'].map((label) => ({ value: label, label }));
  expect(narrowOptions([{ options }], 'metar').options[0]?.label).toBe('metar');
});

test('a cut list keeps its headings, drops empty groups and still counts all matches', () => {
  const { groups, total } = narrowOptions(places, '', 2);
  expect(groups.map((group) => [group.label, group.options.length])).toEqual([['Česti', 2]]);
  expect(total).toBe(3);
});
