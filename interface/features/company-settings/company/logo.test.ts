import { AxiosError, AxiosHeaders, type AxiosResponse } from 'axios';
import { expect, test } from 'vitest';
import { classifyLogoUploadError, validateLogoFile } from './logo-checks.ts';
import { placeLogo, untouched } from './logo-drawing.ts';

const png = { size: 1000, type: 'image/png' };

test.each<[string, Parameters<typeof validateLogoFile>, string | undefined]>([
  ['a missing file', [null], 'required'],
  ['an empty file, whatever its type', [{ size: 0, type: 'text/plain' }], 'empty'],
  ['another type', [{ ...png, type: 'image/webp' }], 'format'],
  ['a capital type', [{ ...png, type: 'IMAGE/PNG' }], undefined],
  ['too many bytes', [{ ...png, size: 6_000_000 }], 'size'],
  ['a picture without height', [png, { width: 10, height: 0 }], 'invalid'],
  ['a banner', [png, { width: 20_000, height: 100 }, { source: true }], 'dimensions'],
  ['a large source', [png, { width: 16_384, height: 2441 }, { source: true }], undefined],
  ['the same as the logo itself', [png, { width: 16_384, height: 2441 }], 'dimensions']
])('%s is checked before it is sent', (_case, input, code) => {
  expect(validateLogoFile(...input)).toBe(code);
});

test.each([
  [413, '', 'size'],
  [400, 'No side of a logo may exceed 4096 pixels', 'dimensions'],
  [400, 'This is not a valid image', 'invalid'],
  [500, 'Something else', 'upload'],
  [undefined, '', 'network']
])('an upload refused with %s "%s" is explained', (status, error, code) => {
  const config = { headers: new AxiosHeaders() };
  const response = status && ({ status, data: { error }, config } as AxiosResponse);
  expect(classifyLogoUploadError(new AxiosError('', undefined, config, {}, response || undefined))).toBe(
    code
  );
});

test('a turned logo keeps its whole picture, no longer than the limit', () => {
  expect(placeLogo(4000, 1000, { ...untouched, rotation: 90 }, 1000)).toEqual({
    width: 250,
    height: 1000,
    scale: 0.25
  });
});
