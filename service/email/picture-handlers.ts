import { getEmailPicture } from '#contract/email.ts';
import { FileAnswer, handleSlowly } from '../core/handle.ts';
import { readOutside } from '../core/outside.ts';
import { notFound } from '../core/refusal.ts';
import { findReadableMessage } from './access.ts';
import { mailReader } from './mail-reader.ts';
import { readBody } from './thread-handlers.ts';

const largest = 10 * 1024 ** 2;
const patience = 15_000;

/** By its first bytes: what its server says of it decides nothing. None of these can run script. */
const kinds: [type: string, start: RegExp][] = [
  ['image/png', /^\x89PNG/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/gif', /^GIF8/],
  ['image/webp', /^RIFF....WEBP/s],
  ['image/bmp', /^BM/]
];

handleSlowly(getEmailPicture, async (call) => {
  const { id } = findReadableMessage(call, call.params.messageId);
  const { address } = call.query;
  const shown = await mailReader.picturesIn(readBody(call.db, id));
  if (!/^https?:/i.test(address) || !shown.includes(address)) throw notFound('This picture');
  const headers = { Accept: 'image/*', 'User-Agent': 'Mozilla/5.0' };
  const found = await readOutside(call.service, address, { most: largest, patience, headers }).catch(
    () => undefined
  );
  const start = found?.content.subarray(0, 16).toString('latin1') ?? '';
  const type = kinds.find(([, pattern]) => pattern.test(start))?.[0];
  if (!found || !type) throw notFound('This picture');
  return new FileAnswer('picture', type, found.content, true);
});
