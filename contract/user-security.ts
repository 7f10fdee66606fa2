import Type, { type Static } from 'typebox';
import { anyone, endpoint, Nothing, signedIn } from './endpoint.ts';
import { Id, Instant, nullable, PageNumber } from './shapes.ts';
import { Email, Login, TwoFactorMethod } from './user.ts';

/** Mails a link that lets its reader choose a new password. Answers the same whether or not the account exists. */
export const requestPasswordLink = endpoint('POST', '/user/password-links', {
  access: anyone,
  body: Type.Object({ login: Login }),
  answer: Nothing
});

/** An account whose password the link may set. */
export const ResetAccount = Type.Object({ user_id: Id, username: Type.String() });
export type ResetAccount = Static<typeof ResetAccount>;

export const checkPasswordLink = endpoint('GET', '/user/password-links/:token', {
  access: anyone,
  secretParams: ['token'],
  answer: Type.Object({ accounts: Type.Array(ResetAccount) })
});

export const setPassword = endpoint('POST', '/user/password-links/:token', {
  access: anyone,
  secretParams: ['token'],
  body: Type.Object({ user_id: Id, password: Type.String({ minLength: 1, maxLength: 200 }) }),
  answer: Nothing
});

export const TwoFactorState = Type.Object({
  /** The active methods; `email` is where the codes go. */
  methods: Type.Array(Type.Object({ ...TwoFactorMethod.properties, email: nullable(Type.String()) })),
  /** Whether he signs in through others only. */
  has_password: Type.Boolean(),
  recovery_codes_left: Type.Integer()
});
export type TwoFactorState = Static<typeof TwoFactorState>;

const RecoveryCodes = Type.Array(Type.String());

export const getTwoFactorState = endpoint('GET', '/user/two-factor', {
  access: signedIn,
  answer: TwoFactorState
});

/**
 * The account's password, a code of its authenticator app or a recovery code: an open session alone doesn't change what
 * guards the account. Only who has none of these may leave it empty. 422 OWNER_NOT_SHOWN.
 */
const ownerShown = { password_or_code: Type.String({ maxLength: 200 }) };

/** Sends a code to the address; the method becomes active with `enableMethod`. 429 TOO_MANY_CODES. */
export const prepareEmailMethod = endpoint('POST', '/user/two-factor/email', {
  access: signedIn,
  body: Type.Object({ email: Email, ...ownerShown }),
  answer: Nothing
});

/** Answers what an authenticator app needs: an address for its camera, and the same secret for typing. */
export const prepareAuthenticator = endpoint('POST', '/user/two-factor/authenticator', {
  access: signedIn,
  body: Type.Object(ownerShown),
  answer: Type.Object({ uri: Type.String(), secret: Type.String() })
});

export const enableMethod = endpoint('POST', '/user/two-factor/:methodType/enable', {
  access: signedIn,
  body: Type.Object({ code: Type.String({ minLength: 1, maxLength: 40 }) }),
  /** Recovery codes come with the first method and are never shown again. */
  answer: Type.Object({ recovery_codes: RecoveryCodes })
});

export const disableMethod = endpoint('DELETE', '/user/two-factor/:methodType', {
  access: signedIn,
  body: Type.Object(ownerShown),
  answer: Nothing
});

/** Makes a new set; the old codes are worth nothing from then on. */
export const renewRecoveryCodes = endpoint('POST', '/user/recovery-codes', {
  access: signedIn,
  body: Type.Object(ownerShown),
  answer: Type.Object({ recovery_codes: RecoveryCodes })
});

export const TrustedDevice = Type.Object({
  id: Id,
  user_agent: Type.String(),
  created_at: Instant,
  expires_at: Instant,
  current: Type.Boolean()
});
export type TrustedDevice = Static<typeof TrustedDevice>;

export const listTrustedDevices = endpoint('GET', '/user/trusted-devices', {
  access: signedIn,
  answer: Type.Object({ devices: Type.Array(TrustedDevice) })
});

export const forgetTrustedDevice = endpoint('DELETE', '/user/trusted-devices/:deviceId', {
  access: signedIn,
  answer: Nothing
});

const PageQuery = Type.Object({
  page: Type.Optional(PageNumber),
  per_page: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
});
const pageFields = {
  page: Type.Integer(),
  per_page: Type.Integer(),
  total: Type.Integer(),
  total_pages: Type.Integer()
};

/** A browser in which the user has signed in, or a program that he has let work in his name. */
export const UserSession = Type.Object({
  family_id: Id,
  active: Type.Boolean(),
  /** The session of the caller itself. */
  current: Type.Boolean(),
  revoked: Type.Boolean(),
  country_code: nullable(Type.String()),
  user_agent: Type.String(),
  login_at: Instant,
  last_activity_at: Instant,
  /** Programs renew their access for as long as they are let. */
  expires_at: nullable(Instant),
  revoked_at: nullable(Instant)
});

export const listSessions = endpoint('GET', '/user/sessions', {
  access: signedIn,
  query: PageQuery,
  answer: Type.Object({ sessions: Type.Array(UserSession), ...pageFields })
});

export const revokeSession = endpoint('DELETE', '/user/sessions/:sessionId', {
  access: signedIn,
  answer: Nothing
});

/** Ends all sessions of the user except the one that asks. */
export const revokeOtherSessions = endpoint('DELETE', '/user/sessions', {
  access: signedIn,
  answer: Nothing
});

export const LoginHistoryEntry = Type.Object({
  id: Id,
  at: Instant,
  /** Missing where the sign-in succeeded. */
  failure_reason: nullable(Type.String()),
  ip: Type.String(),
  user_agent: Type.String()
});
export type LoginHistoryEntry = Static<typeof LoginHistoryEntry>;

export const listLoginHistory = endpoint('GET', '/user/login-history', {
  access: signedIn,
  query: PageQuery,
  answer: Type.Object({ items: Type.Array(LoginHistoryEntry), ...pageFields })
});
