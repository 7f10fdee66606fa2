import {
  authorizationCodeGrant,
  buildAuthorizationUrl,
  calculatePKCECodeChallenge,
  Configuration,
  refreshTokenGrant,
  ResponseBodyError,
  type ServerMetadata
} from 'openid-client';
import { Refusal } from './refusal.ts';
import type { Vault } from './vault.ts';

type Provider = {
  /** As people know it. */
  name: string;
  server: ServerMetadata;
  scope: string;
  /** What the provider wants to hear beside the standard. */
  parameters?: Record<string, string>;
  /** Under which name this system is registered there. Without it nothing can be connected. */
  registration: () => { id: string | undefined; secret: string | undefined };
  codes: { notConfigured: string; unreachable: string; refused: string };
};

/** A user on his way to the provider and back; `state` returns with him. */
type Consent = { vault: Vault; userId: string; redirectUri: string; state: string };

const patience = 8000;

export const googleServer: ServerMetadata = {
  issuer: 'https://accounts.google.com',
  authorization_endpoint: 'https://accounts.google.com/o/oauth2/v2/auth',
  token_endpoint: 'https://oauth2.googleapis.com/token'
};

/** Another system's data, which a user lets us read in his name. */
export class Connection {
  readonly #provider: Provider;
  readonly #accessTokens = new Map<string, { token: string; until: number }>();

  constructor(provider: Provider) {
    this.#provider = provider;
  }

  /** Where the user gives his consent. */
  async consentAddress(consent: Consent) {
    const { scope, parameters } = this.#provider;
    const address = buildAuthorizationUrl(this.#configure(), {
      ...parameters,
      scope,
      redirect_uri: consent.redirectUri,
      state: consent.state,
      code_challenge: await calculatePKCECodeChallenge(verifierOf(consent)),
      code_challenge_method: 'S256'
    });
    return address.href;
  }

  /** Trades the code of a consent for a lasting token. */
  async redeem(code: string, consent: Consent) {
    const { redirectUri, state } = consent;
    const configuration = this.#configure();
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
    const email = answer.claims()?.email;
    if (!answer.refresh_token || typeof email !== 'string') throw this.#unreachable();
    return { email, refreshToken: answer.refresh_token };
  }

  /** Reads in the name of the user whose lasting token this is. */
  async read<Answer>(address: string, refreshToken: string) {
    const token = await this.#accessToken(refreshToken);
    const headers = { Authorization: `Bearer ${token}` };
    const response = await this.#ask(() =>
      fetch(address, { headers, signal: AbortSignal.timeout(patience) })
    );
    if (response.ok) return (await response.json()) as Answer;
    console.error(`[oauth] ${this.#provider.name} answered ${response.status}:`, await response.text());
    throw this.#failure(response.status);
  }

  async #accessToken(refreshToken: string) {
    const known = this.#accessTokens.get(refreshToken);
    if (known && known.until > Date.now()) return known.token;
    const configuration = this.#configure();
    const answer = await this.#ask(() => refreshTokenGrant(configuration, refreshToken));
    const until = Date.now() + ((answer.expiresIn() ?? 0) - 60) * 1000;
    this.#accessTokens.set(refreshToken, { token: answer.access_token, until });
    return answer.access_token;
  }

  #configure() {
    const { name, server, registration, codes } = this.#provider;
    const { id, secret } = registration();
    if (!id || !secret) throw new Refusal(503, codes.notConfigured, `${name} is not configured here`);
    const configuration = new Configuration(server, id, secret);
    configuration.timeout = patience / 1000;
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
