import { zipSync } from 'fflate';

/** The same parts give the same bytes at any time: by them a save is known that is sent again after a lost answer. */
export const packParts = (parts: Record<string, Uint8Array>) =>
  zipSync(parts, { mtime: new Date(1980, 0, 1) });
