import { expect, test } from 'vitest';
import { findBuyers, registerQueryOf, typedBuyer, type KnownBuyer } from './buyers.ts';

const buyer = (id: string, firm_name: string, pib = '', jmbg = '') =>
  ({ id, firm_name, pib, mb: '', jmbg }) as KnownBuyer;
const buyers = [
  buyer('1', 'Nova Đurđevka d.o.o.', '100000001'),
  buyer('2', 'Đurđević PR', '100000002'),
  buyer('3', 'Milan Đurđić', '', '0101990710015'),
  buyer('4', 'Jovan Đurđić', '', '0101990710023'),
  buyer('', 'Đurđević PR', '100000002')
];

test.each([
  ['djurdj', ['2', '1', '3', '4']],
  ['durdic milan', ['3']],
  ['100000001', ['1']],
  ['0101990710023', ['4']],
  ['nema', []]
])('"%s" finds each buyer once, names that begin with it first', (text, ids) => {
  expect(findBuyers(text, buyers).map(({ id }) => id)).toEqual(ids);
});

test.each([
  ['pe', undefined],
  [' pekara ', { name: 'pekara' }],
  ['108 936 429', { pib: '108936429' }],
  ['20872152', { mb: '20872152' }],
  ['1089364', undefined]
])('"%s" asks the register for %o', (text, query) => {
  expect(registerQueryOf(text)).toEqual(query);
});

test.each([
  ['Pekara Sunce ', { name: 'Pekara Sunce', pib: '' }],
  ['104 510 933', { name: '', pib: '104510933' }],
  ['SI12345678', { name: '', pib: 'SI12345678' }]
])('what was searched for as %s starts a buyer who is typed in', (text, buyer) => {
  expect(typedBuyer(text)).toEqual(buyer);
});
