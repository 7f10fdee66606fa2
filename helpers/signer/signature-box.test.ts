import { degrees, PDFDocument } from '@cantoo/pdf-lib';
import { expect, test } from 'vitest';
import { placeOnPage } from './signature-box.ts';

// The shown part of the stored page runs from (20, 30) to (520, 730).
test.each([
  [0, [120, 620, 320, 680]],
  [90, [70, 130, 130, 330]],
  [180, [220, 80, 420, 140]],
  [-90, [410, 430, 470, 630]]
])('finds the box on a page that is turned by %i degrees', async (turn, rectangle) => {
  const page = (await PDFDocument.create()).addPage([595, 842]);
  page.setCropBox(20, 30, 500, 700);
  page.setRotation(degrees(turn));
  expect(placeOnPage(page, { x: 100, y: 50, width: 200, height: 60 }).rectangle).toEqual(rectangle);
});
