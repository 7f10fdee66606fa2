import { expect, test } from 'vitest';
import { prepareLogoImage } from './prepare-image.ts';

test.each([
  ['a format that can move', 'image/gif', 10, 'imageType'],
  ['more than 5 MB, before it is read', 'image/png', 6 * 1024 * 1024, 'imageSize']
])('%s is refused', async (_case, type, size, code) => {
  const file = new File([new Uint8Array(size)], 'logo', { type });
  await expect(prepareLogoImage(file)).rejects.toMatchObject({ code });
});
