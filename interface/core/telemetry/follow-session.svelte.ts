import { companyStore } from '../company-store.svelte.ts';
import { decodeJwtPayload, tokenStore } from '../tokens.svelte.ts';
import type { AnalyticsClient } from './analytics-client.ts';
import { telemetryConsent } from './consent.svelte.ts';
import { TelemetryIdentity } from './identity.ts';

/** Keeps the identity true while the user signs in and out, changes companies or his mind. */
export function followSession(client: AnalyticsClient) {
  const identity = new TelemetryIdentity(client);
  $effect.root(() => {
    $effect(() => {
      if (!telemetryConsent.isEnabled()) return;
      identity.apply(decodeJwtPayload(tokenStore.access) || {}, companyStore);
    });
  });
}
