import { randomBytes } from 'node:crypto';
import { createSigner, createVerifier } from 'fast-jwt';
import type { User } from './access.ts';
import type { Database } from './database.ts';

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

/** Signs and checks access tokens with a key that this data folder made for itself. */
export class Tokens {
  readonly #sign: (claims: object) => string;
  readonly #verify: (token: string) => Claims;
  /** From which one refresh token's successor is made. */
  readonly refreshKey: string;

  constructor(db: Database) {
    const key = keptSecret(db, 'token_key');
    this.refreshKey = keptSecret(db, 'refresh_key');
    this.#sign = createSigner({ key, algorithm: 'HS256', expiresIn: accessMinutes * 60_000 });
    this.#verify = createVerifier({ key, algorithms: ['HS256'], cache: 2000 }) as (token: string) => Claims;
  }

  issue(user: User, sessionId: string) {
    return this.#sign({
      session_id: sessionId,
      user_id: user.id,
      username: user.username,
      email: user.email,
      name: `${user.first_name} ${user.last_name}`.trim(),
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

function keptSecret(db: Database, name: string) {
  const value = randomBytes(32).toString('hex');
  db.run('INSERT OR IGNORE INTO settings (name, value) VALUES (:name, :value)', { name, value });
  return db.one<{ value: string }>('SELECT value FROM settings WHERE name = :name', { name })!.value;
}
