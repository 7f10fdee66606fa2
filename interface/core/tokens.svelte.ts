import { fromBinary } from './binary-text.ts';

/** The session's tokens. The refresh token lies in a cookie that no script can read, so `refresh` stays null. */
class TokenStore {
  access = $state.raw<string | null>(null);
  readonly refresh = null;
}

export const tokenStore = new TokenStore();

type TokenPayload = {
  session_id?: string;
  user_id?: string;
  username?: string;
  email?: string;
  name?: string;
  /** "admin" for the operators of the service. */
  type?: string;
  exp?: number;
};

/** What a token says of its bearer, or "" when it can't be read. */
export function decodeJwtPayload(token: string | null | undefined): TokenPayload | '' {
  const part = String(token ?? '')
    .trim()
    .split('.')[1];
  if (!part) return '';
  try {
    const payload: unknown = JSON.parse(fromBinary(part.replace(/-/g, '+').replace(/_/g, '/')));
    return payload && typeof payload === 'object' ? (payload as TokenPayload) : '';
  } catch {
    return '';
  }
}

/** The id of whoever is signed in here, or "". */
export const signedInUser = () => (decodeJwtPayload(tokenStore.access) || {}).user_id ?? '';
