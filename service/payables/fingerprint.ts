import { createHash } from 'node:crypto';

/** JSON with sorted keys and without blanks, so that whoever checks a fingerprint writes the same text. */
const canonical = (value: unknown) =>
  JSON.stringify(value, (_, member: unknown) =>
    typeof member === 'object' && member !== null && !Array.isArray(member)
      ? Object.fromEntries(Object.entries(member).sort(([a], [b]) => (a < b ? -1 : 1)))
      : member
  );

export const fingerprintOf = (value: unknown) => createHash('sha256').update(canonical(value)).digest('hex');
