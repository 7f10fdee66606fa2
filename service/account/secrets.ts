import { randomBytes, randomInt } from 'node:crypto';

export const newToken = () => randomBytes(32).toString('base64url');

/** Six digits, as people type them from a mail. */
export const newCode = () => String(randomInt(1_000_000)).padStart(6, '0');

/** The moment after which a link or code is worth nothing. */
export const minutesAfter = (now: string, minutes: number) =>
  new Date(Date.parse(now) + minutes * 60_000).toISOString();
