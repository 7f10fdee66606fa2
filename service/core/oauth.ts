import {
  authorizationCodeGrant,
  buildAuthorizationUrl,
  calculatePKCECodeChallenge,
  Configuration,
  discovery,
  refreshTokenGrant,
  ResponseBodyError,
  type ServerMetadata
} from 'openid-client';
import type { User } from './access.ts';
import type { Database } from './database.ts';
import { pageAddress, type CallContext } from './handle.ts';
import { Refusal } from './refusal.ts';
import type { Vault } from './vault.ts';

type Provider = {
  /** As people know it. */
  name: string;
  /** Where it answers, or the address at which it says so itself. */
  server: ServerMetadata | URL;
  scope: string;
  /** What the provider wants to hear beside the standard. */
  parameters?: Record<string, string>;
  /** Under which name this system is registered there. Without it nothing can be connected. */
  registration: () => { id: string | undefined; secret: string | undefined };
  /** The table of the connected accounts. Its `refresh_token` is what `redeem` gave, and is renewed there. */
  accounts: string;
  codes: { notConfigured: string; unreachable: string; refused: string };
};

/** A user on his way to the provider and back; `state` returns with him. */
type Consent = { vault: Vault; userId: string; redirectUri: string; state: string };

export const consentOf = (call: CallContext & { user: User }, state: string): Consent => ({
  vault: call.db.vault,
  userId: call.user.id,
  redirectUri: pageAddress(call, '/oauth/return'),
  state
});

type Access = { token: string; until: number; refreshToken: string | null };

/** What is sent must bear being sent twice, so it can't be a stream. */
type Request = Omit<RequestInit, 'headers' | 'body'> & {
  headers?: Record<string, string>;
  body?: string | Uint8Array<ArrayBuffer> | FormData;
};

const patience = 8000;

export const googleServer: ServerMetadata = {
  issuer: 'https://accounts.google.com',
  authorization_endpoint: 'https://accounts.google.com/o/oauth2/v2/auth',
  token_endpoint: 'https://oauth2.googleapis.com/token'
};
/** For accounts of people and of every organisation. Each organisation signs with an issuer of its own. */
export const microsoftServer = new URL('https://login.microsoftonline.com/common/v2.0');

/** Another system's data, which users let us use in their name. */
export class Connection {
  readonly #provider: Provider;
  #configuration: Promise<Configuration> | undefined;
  /** By account, as are the renewals under way. */
  readonly #access = new Map<string, Access>();
  readonly #renewals = new Map<string, Promise<Access>>();

  constructor(provider: Provider) {
    this.#provider = provider;
  }

  /** Where the user gives his consent. */
  async consentAddress(consent: Consent) {
    const { scope, parameters } = this.#provider;
    const address = buildAuthorizationUrl(await this.#configure(), {
      ...parameters,
      scope,
      redirect_uri: consent.redirectUri,
      state: consent.state,
      code_challenge: await calculatePKCECodeChallenge(verifierOf(consent)),
      code_challenge_method: 'S256'
    });
    return address.href;
  }

  /** Trades the code of a consent for a lasting token, sealed as the account's row keeps it. */
  async redeem(code: string, consent: Consent) {
    const { vault, redirectUri, state } = consent;
    const configuration = await this.#configure();
    const answer = await this.#ask(() =>
      authorizationCodeGrant(
        configuration,
        new URL(`${redirectUri}?${new URLSearchParams({ code, state })}`),
        {
          pkceCodeVerifier: verifierOf(consent),
          expectedState: state,
          idTokenExpected: true
        }
      )
    );
    const claims = answer.claims();
    // Microsoft tells an organisation's users by the name with which they sign in.
    const email = claims?.email ?? claims?.preferred_username;
    if (!answer.refresh_token || typeof email !== 'string') throw this.#unreachable();
    return { email, refreshToken: vault.seal(answer.refresh_token) };
  }

  /** Reads in the name of a connected account. */
  async read<Answer>(db: Database, accountId: string, address: string) {
    const response = await this.request(db, accountId, address);
    if (!response.ok) throw await this.#refusalOf(response);
    return (await response.json()) as Answer;
  }

  /**
   * Sends any request in the name of a connected account. What the provider thinks of the request itself, such as that
   * a record is gone, is the caller's to read.
   */
  async request(db: Database, accountId: string, address: string, request: Request = {}) {
    const send = (token: string) =>
      this.#ask(() =>
        fetch(address, {
          signal: AbortSignal.timeout(patience),
          ...request,
          headers: { ...request.headers, Authorization: `Bearer ${token}` }
        })
      );
    const token = await this.accessToken(db, accountId);
    let response = await send(token);
    if (response.status === 401) response = await send(await this.accessToken(db, accountId, token));
    const { status } = response;
    if (status === 401 || status === 403 || status === 429 || status >= 500) {
      throw await this.#refusalOf(response);
    }
    return response;
  }

  /**
   * What opens the account for the next minutes, also by other protocols than HTTP. A token can end before its time:
   * whoever was refused with one names it and gets another.
   */
  async accessToken(db: Database, accountId: string, refusedToken?: string) {
    const known = this.#access.get(accountId);
    const isGood =
      known !== undefined &&
      known.until > Date.now() &&
      known.token !== refusedToken &&
      // Since then the user may have connected the account anew, or taken it away.
      known.refreshToken === this.#keptToken(db, accountId);
    if (isGood) return known.token;

    const renewal =
      this.#renewals.get(accountId) ??
      this.#renew(db, accountId).finally(() => this.#renewals.delete(accountId));
    this.#renewals.set(accountId, renewal);
    return (await renewal).token;
  }

  async #renew(db: Database, accountId: string): Promise<Access> {
    const sealed = this.#keptToken(db, accountId);
    const refreshToken = db.vault.open(sealed ?? '');
    if (!refreshToken) throw this.#failure(401);
    const configuration = await this.#configure();
    const answer = await this.#ask(() => refreshTokenGrant(configuration, refreshToken));
    const access = {
      token: answer.access_token,
      until: Date.now() + ((answer.expiresIn() ?? 0) - 60) * 1000,
      refreshToken: sealed
    };
    if (answer.refresh_token && answer.refresh_token !== refreshToken) {
      // The old one may be worth nothing from now on.
      access.refreshToken = db.vault.seal(answer.refresh_token);
      db.run(
        `UPDATE ${this.#provider.accounts} SET refresh_token = :next WHERE id = :accountId AND refresh_token = :sealed`,
        { next: access.refreshToken, accountId, sealed }
      );
    }
    this.#access.set(accountId, access);
    return access;
  }

  #keptToken(db: Database, accountId: string) {
    const account = db.one<{ refresh_token: string | null }>(
      `SELECT refresh_token FROM ${this.#provider.accounts} WHERE id = :accountId`,
      { accountId }
    );
    return account?.refresh_token ?? null;
  }

  async #configure() {
    const { name, server, registration, codes } = this.#provider;
    const { id, secret } = registration();
    if (!id || !secret) throw new Refusal(503, codes.notConfigured, `${name} is not configured here`);
    const timeout = patience / 1000;
    if (server instanceof URL) {
      this.#configuration ??= discovery(server, id, secret, undefined, { timeout });
      return this.#ask(() => this.#configuration!).catch((error) => {
        this.#configuration = undefined;
        throw error;
      });
    }
    const configuration = new Configuration(server, id, secret);
    configuration.timeout = timeout;
    return configuration;
  }

  async #ask<Answer>(question: () => Promise<Answer>) {
    try {
      return await question();
    } catch (error) {
      console.error(`[oauth] ${this.#provider.name}:`, error);
      throw this.#failure(error instanceof ResponseBodyError ? error.status : undefined);
    }
  }

  async #refusalOf(response: Response) {
    console.error(`[oauth] ${this.#provider.name} answered ${response.status}:`, await response.text());
    return this.#failure(response.status);
  }

  #failure(status = 500) {
    if (status >= 500 || status === 429) return this.#unreachable();
    const { name, codes } = this.#provider;
    return new Refusal(409, codes.refused, `${name} no longer lets us read this account. Connect it again.`);
  }

  #unreachable() {
    return new Refusal(502, this.#provider.codes.unreachable, `${this.#provider.name} can't be reached`);
  }
}

/** Follows from the user and his wish, so nobody can bring a code that another user's consent has given. */
const verifierOf = ({ vault, userId, state }: Consent) => vault.derive(`oauth ${userId} ${state}`);
