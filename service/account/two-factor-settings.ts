import { Secret, TOTP } from 'otpauth';
import {
  disableMethod,
  enableMethod,
  getTwoFactorState,
  prepareAuthenticator,
  prepareEmailMethod,
  renewRecoveryCodes
} from '#contract/user-security.ts';
import { hashSecret, type User } from '../core/access.ts';
import { handle, handleSlowly, type CallContext } from '../core/handle.ts';
import { defineJob, startJob } from '../core/jobs.ts';
import { requireMailed } from '../core/outbox.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { mailUser } from './mails.ts';
import { requireOwner } from './owner-check.ts';
import { countRecoveryCodes, makeRecoveryCodes } from './recovery-codes.ts';
import { activeMethods, codeMinutes, findTimeStep, isRecent } from './second-factor.ts';
import { minutesAfter, newCode } from './secrets.ts';
import { keepSecurityEvent } from './security-events.ts';

/** A method on its way to becoming active. The active one stays as it is until the code has been typed. */
type Enrolment = {
  method_type: string;
  secret: string;
  email: string | null;
  started_at: string;
  /** How many codes were mailed since the setup began, to whatever addresses. */
  codes_sent: number;
};
const mostCodes = 5;

handle(getTwoFactorState, ({ db, user }) => ({
  methods: activeMethods(db, user.id).map(({ method_type, email }) => ({ method_type, email })),
  has_password:
    db.one('SELECT 1 FROM users WHERE id = :id AND password_hash IS NOT NULL', { id: user.id }) !== undefined,
  recovery_codes_left: countRecoveryCodes(db, user.id)
}));

handleSlowly(prepareEmailMethod, async (call) => {
  const { db, user, body } = call;
  await requireOwner(call, body.password_or_code);
  call.change(() => {
    const earlier = findEnrolment(call, user.id, 'email');
    // Whoever opens the dialog again at once still has the code that was just sent.
    if (earlier?.email === body.email && isRecent(call.now, earlier.started_at)) return;
    const sent = earlier?.codes_sent ?? 0;
    if (sent >= mostCodes) {
      throw new Refusal(429, 'TOO_MANY_CODES', 'Too many codes were sent: wait a while', {
        headers: { 'Retry-After': String(codeMinutes * 60) }
      });
    }
    const code = newCode();
    keepEnrolment(call, user.id, {
      method_type: 'email',
      secret: hashSecret(user.id + code),
      email: body.email,
      codes_sent: sent + 1
    });
    requireMailed(mailUser(db, user.id, body.email, 'code', { code, minutes: String(codeMinutes) }));
  });
});

handleSlowly(prepareAuthenticator, async (call) => {
  await requireOwner(call, call.body.password_or_code);
  const secret = new Secret().base32;
  call.change(() =>
    keepEnrolment(call, call.user.id, {
      method_type: 'authenticator',
      secret: call.db.vault.seal(secret),
      email: null,
      codes_sent: 0
    })
  );
  const uri = new TOTP({ issuer: 'Velmora', label: call.user.username, secret }).toString();
  return { uri, secret };
});

handle(enableMethod, (call) => {
  const { db, user, params, now } = call;
  const enrolment = findEnrolment(call, user.id, params.methodType);
  if (!enrolment) throw new Refusal(409, 'ENROLMENT_EXPIRED', 'Start the setup again');
  const code = call.body.code.replace(/\s/g, '');
  const step = enrolment.email ? 0 : findTimeStep(db, enrolment.secret, code, now);
  const isRight = enrolment.email ? enrolment.secret === hashSecret(user.id + code) : step !== undefined;
  if (!isRight) throw new Refusal(422, 'CODE_INVALID', 'This code is not right');

  const isOnlyOne = activeMethods(db, user.id).every(({ method_type }) => method_type === params.methodType);
  db.run(
    `INSERT OR REPLACE INTO two_factor_methods (user_id, method_type, secret, email, enabled_at, last_step)
     VALUES (:userId, :type, :secret, :email, :now, :step)`,
    {
      userId: user.id,
      type: enrolment.method_type,
      secret: enrolment.email ? null : enrolment.secret,
      email: enrolment.email,
      now,
      step
    }
  );
  keepSecurityEvent(call, 'second_factor_enabled', {
    userId: user.id,
    details: { method: enrolment.method_type }
  });
  tellOwner(call, 'secondFactorOn');
  // The enrolment stays until it expires: a repetition of this call, after a lost answer, must succeed too.
  return { recovery_codes: isOnlyOne ? makeRecoveryCodes(db, user.id) : [] };
});

handleSlowly(disableMethod, async (call) => {
  await requireOwner(call, call.body.password_or_code);
  call.change(() => disable(call, call.params.methodType));
});

function disable(call: Guarding, methodType: string) {
  const { db, user } = call;
  forgetEnrolment(call, user.id, methodType);
  const disabled = db.run('DELETE FROM two_factor_methods WHERE user_id = :userId AND method_type = :type', {
    userId: user.id,
    type: methodType
  });
  if (disabled === 0) throw notFound('This method');
  keepSecurityEvent(call, 'second_factor_disabled', { userId: user.id, details: { method: methodType } });
  tellOwner(call, 'secondFactorOff');
  if (activeMethods(db, user.id).length > 0) return;
  // Without a second factor there is nothing that a code or a trusted device could stand for.
  db.run('DELETE FROM recovery_codes WHERE user_id = :userId', { userId: user.id });
  db.run('DELETE FROM trusted_devices WHERE user_id = :userId', { userId: user.id });
}

handleSlowly(renewRecoveryCodes, async (call) => {
  const { db, user } = call;
  if (activeMethods(db, user.id).length === 0) {
    throw new Refusal(409, 'METHOD_INACTIVE', 'Turn a second factor on first');
  }
  await requireOwner(call, call.body.password_or_code);
  return call.change(() => {
    keepSecurityEvent(call, 'recovery_codes_renewed', { userId: user.id });
    tellOwner(call, 'recoveryCodes');
    return { recovery_codes: makeRecoveryCodes(db, user.id) };
  });
});

type Guarding = CallContext & { user: User };

/** Should it have been somebody else after all, the owner learns of it. */
const tellOwner = ({ db, user }: Guarding, mail: 'secondFactorOn' | 'secondFactorOff' | 'recoveryCodes') =>
  void mailUser(db, user.id, user.email, mail, { username: user.username });

function findEnrolment({ db, now }: CallContext, userId: string, type: string) {
  return db.one<Enrolment>(
    `SELECT method_type, secret, email, started_at, codes_sent FROM two_factor_enrolments
     WHERE user_id = :userId AND method_type = :type AND started_at > :oldest`,
    { userId, type, oldest: minutesAfter(now, -codeMinutes) }
  );
}

function keepEnrolment(call: CallContext, userId: string, enrolment: Omit<Enrolment, 'started_at'>) {
  forgetEnrolment(call, userId, enrolment.method_type);
  call.db.insert('two_factor_enrolments', { user_id: userId, ...enrolment, started_at: call.now });
  startJob(call.db, forgetSetups, {}, null, { at: minutesAfter(call.now, codeMinutes) });
}

const forgetSetups = 'FORGET_TWO_FACTOR_SETUPS';

/** What a setup has needed isn't kept beyond its time. */
defineJob(forgetSetups, async ({ service: { db } }) => {
  const oldest = minutesAfter(new Date().toISOString(), -codeMinutes);
  db.run('DELETE FROM two_factor_enrolments WHERE started_at <= :oldest', { oldest });
});

function forgetEnrolment({ db }: CallContext, userId: string, type: string) {
  db.run('DELETE FROM two_factor_enrolments WHERE user_id = :userId AND method_type = :type', {
    userId,
    type
  });
}
