import { untrack } from 'svelte';
import { persistedKeyGeneration, readPersistedKey } from '#platform/persisted-keys.ts';
import { decodeJwtPayload, tokenStore } from './tokens.svelte.ts';

/**
 * Guards a load that a user's action starts (search, next page): each `begin` ends the request before it,
 * and `isCurrent` says whether its own answer may still be shown. What loads with a component uses `load`.
 */
export function createRequestScope(key: () => string = () => '') {
  let count = 0;
  let controller: AbortController | undefined;
  let isDisposed = false;

  const invalidate = () => {
    count += 1;
    controller?.abort();
  };
  return {
    begin() {
      invalidate();
      controller = new AbortController();
      const [begun, begunKey] = [count, untrack(key)];
      return {
        signal: controller.signal,
        isCurrent: () => !isDisposed && begun === count && untrack(key) === begunKey
      };
    },
    invalidate,
    dispose() {
      isDisposed = true;
      invalidate();
    }
  };
}

/** Another text after every change of user, company or region. */
export function requestScopeKey() {
  const user = decodeJwtPayload(tokenStore.access);
  const identity = user ? [user.user_id, user.session_id] : [null, null];
  return JSON.stringify([
    persistedKeyGeneration(),
    ...identity,
    readPersistedKey('company_id'),
    readPersistedKey('region')
  ]);
}
