import Type, { type Static } from 'typebox';
import { emailPattern, usernamePattern } from '#domain/accounts.ts';
import { anyone, endpoint, Nothing, signedIn } from './endpoint.ts';
import { familyAccesses, permissionKeys } from './permissions.ts';
import { Id, LanguageName, MailStatus, Name, nullable, RegionName } from './shapes.ts';

export const TwoFactorMethod = Type.Object({ method_type: Type.Enum(['email', 'authenticator']) });
export type TwoFactorMethod = Static<typeof TwoFactorMethod>;

const SignedIn = Type.Object({ ok: Type.Literal(true), access_token: Type.String() });

const SignInChallenge = Type.Object({
  ok: Type.Literal(false),
  code: Type.Literal('TWO_FACTOR_REQUIRED'),
  challenge: Type.String(),
  methods: Type.Array(TwoFactorMethod),
  /** Of the code that is mailed at once where e-mail is the first method. */
  email_status: nullable(MailStatus)
});
export type SignInChallenge = Static<typeof SignInChallenge>;

export const SignInAnswer = Type.Union([
  SignedIn,
  SignInChallenge,
  /** A refusal in words for the user. */
  Type.Object({ ok: Type.Literal(false), error: Type.String() })
]);
export type SignInAnswer = Static<typeof SignInAnswer>;

/** A user name or an address. Some accounts have no address, and a blank one must not mean them. */
export const Login = Type.String({ pattern: '\\S', maxLength: 254 });

export const signIn = endpoint('POST', '/user/login', {
  access: anyone,
  body: Type.Object({
    login: Login,
    password: Type.String({ minLength: 1, maxLength: 200 }),
    remember: Type.Optional(Type.Boolean())
  }),
  answer: SignInAnswer
});

export const confirmSignIn = endpoint('POST', '/user/login/two-factor', {
  access: anyone,
  body: Type.Object({
    challenge: Type.String({ maxLength: 200 }),
    method_type: TwoFactorMethod.properties.method_type,
    code: Type.String({ minLength: 1, maxLength: 40 }),
    trust_device: Type.Optional(Type.Boolean())
  }),
  answer: SignedIn
});

/** Sends a fresh code by e-mail to a user who is halfway through signing in. */
export const sendSignInCode = endpoint('POST', '/user/login/two-factor/send', {
  access: anyone,
  body: Type.Object({ challenge: Type.String({ maxLength: 200 }) }),
  answer: Type.Object({ email_status: MailStatus })
});

const IdToken = Type.String({ minLength: 1, maxLength: 10_000 });
const Nonce = Type.String({ minLength: 1, maxLength: 200 });

/** What the outside providers vouch for; the service believes only what they have signed. */
export const signInWithGoogle = endpoint('POST', '/user/oauth/google', {
  access: anyone,
  body: Type.Object({ id_token: IdToken }),
  answer: SignInAnswer
});

export const signInWithApple = endpoint('POST', '/user/oauth/apple', {
  access: anyone,
  body: Type.Object({
    id_token: IdToken,
    nonce: Nonce,
    first_name: Name({ maxLength: 100 }),
    last_name: Name({ maxLength: 100 })
  }),
  answer: SignInAnswer
});

export const signInWithMicrosoft = endpoint('POST', '/user/oauth/microsoft', {
  access: anyone,
  body: Type.Object({ id_token: IdToken, nonce: Nonce }),
  answer: SignInAnswer
});

export const Email = Type.String({ pattern: emailPattern });

const PersonName = Name({ pattern: '\\S', maxLength: 100 });

export const register = endpoint('POST', '/user/register', {
  access: anyone,
  body: Type.Object({
    first_name: PersonName,
    last_name: PersonName,
    email: Email,
    username: Type.String({ pattern: usernamePattern }),
    password: Type.String({ minLength: 1, maxLength: 200 }),
    terms_accepted: Type.Literal(true),
    /** What brought the user here, as far as he lets us know. */
    attribution: Type.Optional(Type.String({ maxLength: 6000 }))
  }),
  answer: SignedIn
});

/** Makes the invited person a member of the company that the link in the mail stands for. */
export const acceptInvitation = endpoint('POST', '/user/invitations/:token/accept', {
  access: anyone,
  secretParams: ['token'],
  answer: Type.Object({
    company_name: Type.String(),
    username: Type.String(),
    /** For an account that has no password yet: opens the page where it gets one. */
    password_token: nullable(Type.String())
  })
});

export const refreshTokens = endpoint('POST', '/user/refresh-tokens', {
  access: anyone,
  answer: SignedIn,
  audit: false
});

export const signOut = endpoint('POST', '/user/logout', { access: anyone, answer: Nothing });

const User = Type.Object({
  id: Id,
  user_id: Id,
  username: Type.String(),
  email: Type.String(),
  first_name: Type.String(),
  last_name: Type.String(),
  type: Type.Enum(['user', 'admin'])
});

export const getUser = endpoint('GET', '/user/me', { access: signedIn, answer: User });

/** The user's own order of the navigation, and what he hid of it, by the entries' keys. */
export const NavigationPrefs = Type.Object({
  sectionOrder: Type.Optional(Type.Array(Type.String({ maxLength: 60 }), { maxItems: 100 })),
  itemOrder: Type.Optional(
    Type.Record(
      Type.String({ maxLength: 60 }),
      Type.Array(Type.String({ maxLength: 60 }), { maxItems: 100 }),
      {
        maxProperties: 100
      }
    )
  ),
  hidden: Type.Optional(Type.Array(Type.String({ maxLength: 60 }), { maxItems: 100 }))
});
export type NavigationPrefs = Static<typeof NavigationPrefs>;

/** How a user likes the workspace, kept with the account so that every device looks the same. */
export const AccountPreferences = Type.Object({
  language: nullable(LanguageName),
  layout_mode: nullable(Type.Enum(['business', 'documents'])),
  theme: nullable(Type.Enum(['system', 'light', 'dark'])),
  navigation: nullable(NavigationPrefs),
  setup_completed: Type.Boolean()
});
export type AccountPreferences = Static<typeof AccountPreferences>;

export const getPreferences = endpoint('GET', '/user/preferences', {
  access: signedIn,
  answer: AccountPreferences
});

export const changePreferences = endpoint('PATCH', '/user/preferences', {
  access: signedIn,
  body: Type.Partial(AccountPreferences),
  answer: AccountPreferences
});

/** What the signed-in user may do in one company. */
export const CompanyAccess = Type.Object({
  company_id: Id,
  company_name: Type.String(),
  /** The tax number, by which people tell companies of one name apart. */
  company_pib: Type.String(),
  /** "company", "accountant", or "accountant_client" where the user works for the company's accountant. */
  company_type: Type.String(),
  region: RegionName,
  permissions: Type.Array(Type.Enum([...permissionKeys])),
  /** What was opened to support staff. Absent for whoever belongs to the company. */
  families: Type.Optional(Type.Array(Type.Enum(familyAccesses)))
});
export type CompanyAccess = Static<typeof CompanyAccess>;

export const listCompanyAccess = endpoint('GET', '/user/access', {
  access: { ...signedIn, family: 'frame' },
  answer: Type.Object({
    accesses: Type.Array(CompanyAccess),
    is_knjigovodja: Type.Boolean(),
    /** The names of his own companies that an operator has disabled. */
    disabled: Type.Array(Type.String())
  })
});

const DeviceFact = Type.Optional(Type.String({ maxLength: 200 }));
const DeviceFigure = Type.Optional(Type.Integer({ minimum: 0, maximum: 100_000 }));

export const reportDevice = endpoint('POST', '/user/device', {
  access: { ...signedIn, family: 'frame' },
  audit: false,
  body: Type.Object({
    company_id: Id,
    platform: Type.String({ maxLength: 60 }),
    app_version: Type.String({ maxLength: 60 }),
    /** What the device tells of itself; a browser knows little. */
    platform_version: DeviceFact,
    manufacturer: DeviceFact,
    device_model: DeviceFact,
    cpu_model: DeviceFact,
    cpu_cores: DeviceFigure,
    screen_width: DeviceFigure,
    screen_height: DeviceFigure
  }),
  answer: Nothing
});

/** Sends the report that a failure of the service left behind, with the user's own words. */
export const sendErrorReport = endpoint('POST', '/user/error-reports', {
  access: anyone,
  body: Type.Object({ report_id: Id, description: Type.String({ maxLength: 4000 }) }),
  answer: Nothing
});
