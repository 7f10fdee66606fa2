import { createSigner, createVerifier } from 'fast-jwt';
import { personName, type User } from './access.ts';
import { defineStep, type Database } from './database.ts';

/** What the access token says of its bearer. The page reads `type`, the service trusts only `session_id`. */
type Claims = {
  session_id: string;
  user_id: string;
  username: string;
  email: string;
  name: string;
  type: User['type'];
  exp: number;
};

const accessMinutes = 15;

defineStep(
  '2027-01-01 core: keys that sign sessions leave the database',
  "DELETE FROM settings WHERE name IN ('token_key', 'refresh_key')"
);

/** Signs and checks access tokens. Whoever has a copy of the database alone can make none: the keys aren't in it. */
export class Tokens {
  readonly #sign: (claims: object) => string;
  readonly #verify: (token: string) => Claims;
  /** From which one refresh token's successor is made. */
  readonly refreshKey: string;

  constructor({ vault }: Database) {
    const key = vault.derive('access tokens');
    this.refreshKey = vault.derive('refresh tokens');
    this.#sign = createSigner({ key, algorithm: 'HS256', expiresIn: accessMinutes * 60_000 });
    this.#verify = createVerifier({ key, algorithms: ['HS256'], cache: 2000 }) as (token: string) => Claims;
  }

  issue(user: User, sessionId: string) {
    return this.#sign({
      session_id: sessionId,
      user_id: user.id,
      username: user.username,
      email: user.email,
      name: personName(user),
      type: user.type
    });
  }

  verify(token: string) {
    try {
      return this.#verify(token);
    } catch {
      return undefined;
    }
  }
}
