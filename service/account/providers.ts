import { createRemoteJWKSet, errors, jwtVerify, type JWTPayload } from 'jose';
import { signInWithApple, signInWithGoogle, signInWithMicrosoft } from '#contract/user.ts';
import type { User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handleSlowly, type CallContext, type Change } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { ownersOf } from './password-links.ts';
import { userById } from './sessions.ts';
import { admitUser } from './sign-in.ts';

type Provider = {
  name: string;
  /** The setting under which this system is registered with the provider; the page is built with the same one. */
  clientId: () => string | undefined;
  issuer: RegExp;
  keys: ReturnType<typeof createRemoteJWKSet>;
  /** Whether the provider itself has checked that the address in the token is the user's. */
  vouchesForEmail: (claims: JWTPayload) => boolean;
};

const personalMicrosoftAccounts = '9188040d-6c67-4c5b-b112-36a304b66dad';
const isTrue = (claim: unknown) => claim === true || claim === 'true';

const google: Provider = {
  name: 'Google',
  clientId: () => process.env.VITE_GOOGLE_CLIENT_ID,
  issuer: /^(https:\/\/)?accounts\.google\.com$/,
  keys: createRemoteJWKSet(new URL('https://www.googleapis.com/oauth2/v3/certs')),
  vouchesForEmail: (claims) => isTrue(claims.email_verified)
};
const apple: Provider = {
  name: 'Apple',
  clientId: () => process.env.VITE_APPLE_SERVICES_ID,
  issuer: /^https:\/\/appleid\.apple\.com$/,
  keys: createRemoteJWKSet(new URL('https://appleid.apple.com/auth/keys')),
  vouchesForEmail: (claims) => isTrue(claims.email_verified)
};
const microsoft: Provider = {
  name: 'Microsoft',
  clientId: () => process.env.VITE_MICROSOFT_CLIENT_ID,
  issuer: /^https:\/\/login\.microsoftonline\.com\/[0-9a-f-]{36}\/v2\.0$/,
  keys: createRemoteJWKSet(new URL('https://login.microsoftonline.com/common/discovery/v2.0/keys')),
  // An organisation can write any address into its users' tokens.
  vouchesForEmail: (claims) => claims.tid === personalMicrosoftAccounts || isTrue(claims.xms_edov)
};

/** What a company's own directory says of people who sign in with Microsoft; its feature knows. */
type Directory = {
  /** The account that was made for somebody there, where nobody else has opened it. */
  findAccount: (db: Database, claims: JWTPayload) => User | undefined;
  /** He works for the companies to which the directory belongs. */
  welcome: (call: CallContext, user: User, claims: JWTPayload) => void;
};
export const microsoftDirectory: Partial<Directory> = {};

handleSlowly(signInWithGoogle, (call) => signInWith(google, call, call.body.id_token));
handleSlowly(signInWithApple, (call) => signInWith(apple, call, call.body.id_token, call.body.nonce));
handleSlowly(signInWithMicrosoft, (call) => signInWith(microsoft, call, call.body.id_token, call.body.nonce));

async function signInWith(
  provider: Provider,
  call: CallContext & { change: Change },
  idToken: string,
  nonce?: string
) {
  const claims = await readIdToken(provider, idToken, nonce);
  return call.change(() => {
    const user = findIdentity(call.db, provider, claims) ?? linkAccount(call, provider, claims);
    if (provider === microsoft) microsoftDirectory.welcome?.(call, user, claims);
    return admitUser(call, user, { login: user.username, remember: true });
  });
}

async function readIdToken({ name, clientId, issuer, keys }: Provider, idToken: string, nonce?: string) {
  const audience = clientId();
  if (!audience) {
    throw new Refusal(503, 'PROVIDER_NOT_CONFIGURED', `Sign-in with ${name} is not configured here`);
  }
  const claims = await verify(idToken, keys, audience, name);
  if (!claims || !issuer.test(claims.iss ?? '') || (nonce && claims.nonce !== nonce)) {
    throw new Refusal(401, 'PROVIDER_TOKEN_INVALID', `${name} has not confirmed this sign-in`);
  }
  return claims;
}

async function verify(idToken: string, keys: Provider['keys'], audience: string, name: string) {
  try {
    const { payload } = await jwtVerify(idToken, keys, { audience, requiredClaims: ['sub', 'exp'] });
    return payload;
  } catch (error) {
    const code = error instanceof errors.JOSEError ? error.code : '';
    if (/^ERR_(JWT|JWS|JOSE_ALG|JWKS_NO)/.test(code)) return undefined;
    // The provider's keys could not be loaded, which says nothing about the token.
    console.error(`[sign-in] ${name}:`, error);
    throw new Refusal(502, 'PROVIDER_UNREACHABLE', `${name} can't be reached`);
  }
}

function findIdentity(db: Database, { name }: Provider, claims: JWTPayload) {
  const identity = db.one<{ id: string }>(
    `SELECT users.id FROM provider_identities JOIN users ON users.id = user_id
     WHERE provider = :name AND subject = :subject AND disabled_at IS NULL`,
    { name, subject: claims.sub }
  );
  return identity && db.one<User>(userById, identity);
}

/** The first time, the address finds the account. */
function linkAccount(call: CallContext, provider: Provider, claims: JWTPayload) {
  const { db, now } = call;
  const accounts = provider.vouchesForEmail(claims) ? ownersOf(db, String(claims.email ?? '')) : [];
  const made = provider === microsoft ? microsoftDirectory.findAccount?.(db, claims) : undefined;
  const user = accounts.length === 1 ? accounts[0] : made;
  if (!user) {
    throw new Refusal(
      403,
      'PROVIDER_NOT_LINKED',
      `${provider.name} can't be matched to one account. Sign in with your password, or set a new one first.`
    );
  }
  db.insert('provider_identities', {
    provider: provider.name,
    subject: claims.sub,
    user_id: user.id,
    linked_at: now
  });
  return user;
}
