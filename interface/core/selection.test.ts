import { expect, test } from 'vitest';
import { Selection, selectWithAnchor } from './selection.svelte.ts';

const orderedIds = ['a', 'b', 'c', 'd', 'e'];

test.each([
  ['a click selects the item alone', { selectedIds: ['a', 'b'], targetId: 'c' }, ['c'], 'c'],
  ['Ctrl adds at the end', { selectedIds: ['c'], targetId: 'a', additive: true }, ['c', 'a'], 'a'],
  [
    'Ctrl on the only selected item leaves it as the anchor',
    { selectedIds: ['c'], targetId: 'c', additive: true },
    [],
    'c'
  ],
  ['Shift without an anchor begins a range', { selectedIds: [], targetId: 'c', range: true }, ['c'], 'c'],
  [
    'Shift selects back to the anchor, which stays',
    { selectedIds: ['d'], anchorId: 'd', targetId: 'b', range: true },
    ['b', 'c', 'd'],
    'd'
  ],
  [
    'Ctrl and Shift add what the range lacks',
    { selectedIds: ['e', 'c'], anchorId: 'c', targetId: 'b', range: true, additive: true },
    ['e', 'c', 'b'],
    'c'
  ],
  [
    'an anchor that is not shown any more begins anew',
    { selectedIds: ['x'], anchorId: 'x', targetId: 'b', range: true },
    ['b'],
    'b'
  ],
  ['without a target nothing changes', { selectedIds: ['a'], anchorId: 'a' }, ['a'], 'a'],
  ['with nothing selected there is no anchor', { selectedIds: [], anchorId: 'a' }, [], null]
])('%s', (_promise, step, selectedIds, anchorId) => {
  expect(selectWithAnchor({ orderedIds, ...step })).toEqual({ selectedIds, anchorId });
});

test('a number and its text are the same id', () => {
  const next = selectWithAnchor<string | number>({
    orderedIds: [1, 2, 3],
    selectedIds: [1],
    anchorId: '1',
    targetId: '2',
    range: true,
    additive: true
  });
  expect(next.selectedIds).toEqual([1, 2]);
});

test('ticks of other pages stay while a page is ticked and unticked', () => {
  const selection = new Selection();
  selection.toggleAll(['a', 'b']);
  expect(selection.partOf(['c', 'd'])).toBe('none');
  selection.toggle('c');
  expect(selection.partOf(['c', 'd'])).toBe('some');
  selection.toggleAll(['c', 'd']);
  expect(selection.ids).toEqual(['a', 'b', 'c', 'd']);
  selection.toggleAll(['c', 'd']);
  expect(selection.ids).toEqual(['a', 'b']);
});

test('all that a search finds is selected without its ids, but those that are taken out', () => {
  const selection = new Selection<string, { search: string }>();
  selection.selectSearch({ search: 'voda' }, 300);
  expect(selection.partOf(['a', 'b'])).toBe('all');
  selection.toggle('a');
  expect([selection.count, selection.has('a'), selection.has('b')]).toEqual([299, false, true]);
  expect(selection.chosen).toEqual({ query: { search: 'voda' }, exceptIds: ['a'] });
  selection.toggleAll(['a', 'b']);
  expect(selection.count).toBe(300);
  selection.toggleAll(['a', 'b']);
  expect(selection.count).toBe(298);

  selection.select('c', ['a', 'b', 'c']);
  expect(selection.chosen).toEqual({ ids: ['c'] });
});

test('what can’t be selected stays out, alone and among others', () => {
  const selection = new Selection<string>((id) => id !== 'locked');
  selection.toggle('locked');
  selection.toggleAll(['a', 'locked']);
  expect([selection.ids, selection.partOf(['a', 'locked'])]).toEqual([['a'], 'all']);
  selection.select('locked', ['a', 'locked', 'b'], { additive: true });
  expect(selection.ids).toEqual(['a']);
});
