import { randomInt } from 'node:crypto';
import { hashSecret } from '../core/access.ts';
import type { Database } from '../core/database.ts';

const count = 10;
/** Without letters and digits that look alike on paper. */
const signs = 'abcdefghjkmnpqrstuvwxyz23456789';

const hashCode = (code: string) => hashSecret(code.toLowerCase().replace(/[\s-]/g, ''));

/** Replaces the user's codes. They are stored hashed, so this is the only time that anybody can read them. */
export function makeRecoveryCodes(db: Database, userId: string) {
  db.run('DELETE FROM recovery_codes WHERE user_id = :userId', { userId });
  const part = () => Array.from({ length: 5 }, () => signs[randomInt(signs.length)]).join('');
  const codes = Array.from({ length: count }, () => `${part()}-${part()}`);
  for (const code of codes) db.insert('recovery_codes', { user_id: userId, code_hash: hashCode(code) });
  return codes;
}

/** Each code works once. */
export function takeRecoveryCode(db: Database, userId: string, code: string, now: string) {
  return (
    db.run(
      'UPDATE recovery_codes SET used_at = :now WHERE user_id = :userId AND code_hash = :hash AND used_at IS NULL',
      { now, userId, hash: hashCode(code) }
    ) > 0
  );
}

export function countRecoveryCodes(db: Database, userId: string) {
  return db.one<{ left: number }>(
    'SELECT COUNT(*) AS left FROM recovery_codes WHERE user_id = :userId AND used_at IS NULL',
    { userId }
  )!.left;
}
