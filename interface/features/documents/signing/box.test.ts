import { expect, test } from 'vitest';
import { drawBox, keepOnPage, resizeBox } from './box.ts';

const page = { width: 595, height: 842 };
const box = { x: 100, y: 200, width: 200, height: 50 };

test.each([
  ['backwards', { x: 300, y: 260 }, { x: 100, y: 200 }, { x: 100, y: 200, width: 200, height: 60 }],
  ['over the edge', { x: 400, y: 800 }, { x: 900, y: 900 }, { x: 400, y: 800, width: 195, height: 42 }],
  [
    'by a click at the edge',
    { x: 590, y: 840 },
    { x: 590, y: 840 },
    { x: 425, y: 786, width: 170, height: 56 }
  ]
])('a box drawn %s lies on the page', (_how, start, end, drawn) => {
  expect(drawBox(start, end, page)).toEqual(drawn);
});

test('a moved box keeps its size', () => {
  expect(keepOnPage({ ...box, x: -20, y: 830 }, page)).toEqual({ ...box, x: 0, y: 792 });
});

test.each([
  ['se', { x: 400, y: 300 }, undefined, { x: 100, y: 200, width: 300, height: 100 }],
  ['nw', { x: 50, y: 150 }, undefined, { x: 50, y: 150, width: 250, height: 100 }],
  ['nw', { x: 290, y: 245 }, undefined, { x: 240, y: 226, width: 60, height: 24 }],
  ['se', { x: 500, y: 210 }, 4, { x: 100, y: 200, width: 400, height: 100 }]
] as const)('pulled at %s, the opposite corner stays', (corner, pointer, ratio, resized) => {
  expect(resizeBox(box, corner, pointer, page, ratio)).toEqual(resized);
});
