import type { User } from '../core/access.ts';
import type { CallContext } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { keepAttempt, refuseTooManyTries } from './attempts.ts';
import { isPassword } from './passwords.ts';
import { takeRecoveryCode } from './recovery-codes.ts';
import { activeMethods, takeTimeCode } from './second-factor.ts';

/**
 * Whoever has come upon an open session doesn't change what guards the account: that takes its password, or a code that
 * only its owner has. Who signs in through others only, and has no second factor yet, has neither.
 */
export async function requireOwner(call: CallContext & { user: User }, typed: string) {
  const { db, user, now } = call;
  const { hash } = db.one<{ hash: string | null }>('SELECT password_hash AS hash FROM users WHERE id = :id', {
    id: user.id
  })!;
  if (!hash && activeMethods(db, user.id).length === 0) return;
  refuseTooManyTries(call, user.username);
  const isRight = await isPassword(hash, typed);
  refuseTooManyTries(call, user.username);
  if (isRight) return;
  // Not a part of the change that it would let through: the log would tell that as done.
  const isCode = db.transaction(() => {
    const code = typed.replace(/\s/g, '');
    const taken =
      takeTimeCode(db, user.id, code, now) === 'taken' || takeRecoveryCode(db, user.id, code, now);
    if (!taken) keepAttempt(call, { login: user.username, userId: user.id, failure: 'INVALID_CREDENTIALS' });
    return taken;
  });
  if (!isCode) {
    throw new Refusal(422, 'OWNER_NOT_SHOWN', 'This is neither the password nor a code of this account', {
      details: { field: 'password_or_code' }
    });
  }
}
