import { expect, test } from 'vitest';
import { pictureAddress } from './picture-address.ts';

test.each([
  ['image/png', /^blob:/],
  ['image/svg+xml', /^data:image\/svg\+xml/],
  ['image/x-drawing+xml', /^data:/],
  ['text/html', /^data:/],
  ['', /^data:/]
])('a picture that says it is "%s" gets an address that runs nothing for the page', async (type, address) => {
  expect(await pictureAddress(new Blob(['<svg/>'], { type }))).toMatch(address);
});
