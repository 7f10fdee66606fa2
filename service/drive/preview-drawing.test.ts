import sharp from 'sharp';
import { expect, test } from 'vitest';
import { refuseSvg } from '../core/svg.ts';
import { drawPicture } from './preview-drawing.ts';

test('an SVG gets its tile from a program that can be ended, and is drawn nowhere else', async () => {
  refuseSvg();
  const svg = Buffer.from(
    '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"><circle r="9"/></svg>'
  );
  await expect(sharp(svg).png().toBuffer()).rejects.toThrow();
  expect(await sharp(await drawPicture(svg)).metadata()).toMatchObject({ format: 'webp', width: 480 });
});
