import { Refusal } from './refusal.ts';

/** The part of a file that a player, a viewer or a continued download asks for; nothing stands for all of it. */
export function readRange(range: string | undefined, size: number) {
  // Whoever asks for several parts at once gets the whole file, as the protocol allows.
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(range ?? '') ?? [];
  if (!from && !to) return;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  if (start <= end) return { start, end };
  throw new Refusal(416, 'RANGE_INVALID', 'The file has no such part', {
    headers: { 'Content-Range': `bytes */${size}` }
  });
}
