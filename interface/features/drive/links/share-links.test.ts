import { afterEach, expect, test, vi } from 'vitest';
import { createShareLink as createLink } from '#contract/share.ts';
import { useAnswers } from '#core/answers.double.ts';
import { createShareLink } from './share-links.ts';

const service = useAnswers();
const clipboard = { writeText: vi.fn(async () => {}) };
vi.stubGlobal('navigator', { clipboard });
afterEach(() => {
  service.reset();
  clipboard.writeText.mockReset();
});
const url = 'https://velmora.example/s/7Kq2';

test.each([
  [undefined, 7],
  [0, 7],
  [-3, 7],
  ['soon', 7],
  [30, 30]
])('a link for %s days lives for %i', async (expiresIn, days) => {
  service.answerTo(createLink, () => ({ url }));
  await createShareLink({ id: 12 }, 'invoice', { expiresIn, copy: false });
  // The id goes as text, and to one target only.
  expect(service.callsOf(createLink)[0]?.body).toEqual({
    invoice_id: '12',
    allow_download: true,
    watermark: false,
    expires_in: days
  });
  expect(clipboard.writeText).not.toHaveBeenCalled();
});

test('a link is there even where its address can’t be copied', async () => {
  service.answerTo(createLink, () => ({ url }));
  expect(await createShareLink({ id: '5' })).toMatchObject({ url, copied: true, copyError: null });

  const refusal = new Error('denied');
  clipboard.writeText.mockRejectedValue(refusal);
  expect(await createShareLink({ id: '5' }, 'node', { throwOnCopyError: false })).toMatchObject({
    url,
    copied: false,
    copyError: refusal
  });
  await expect(createShareLink({ id: '5' })).rejects.toBe(refusal);
});

test('what can’t be shared by a link never reaches the service', async () => {
  await expect(createShareLink({ id: ' ' })).rejects.toThrow('A shareable item is required');
  await expect(createShareLink({ id: '5', isDir: true })).rejects.toThrow(
    'Folder sharing is not available yet'
  );
  expect(service.call).not.toHaveBeenCalled();
});
