import type { TimestampRelay } from '#contract/signer.ts';
import { timestampRelayAddress } from './addresses.ts';
import { session } from './electron.ts';

/** What the signer needs to ask for time-stamps in the user's name: nothing usable (null) without a session. */
export async function timestampRelayArgs(wanted: boolean): Promise<TimestampRelay> {
  if (!wanted) return [];
  if (!timestampRelayAddress) {
    console.warn('[tsa-relay] relay URL is unavailable');
    return null;
  }
  try {
    const [accessToken, refreshToken] = await Promise.all(
      ['access_token', 'refresh_token'].map(readRelayCookie)
    );
    if (accessToken && refreshToken) return [timestampRelayAddress, accessToken, refreshToken];
    console.warn('[tsa-relay] authenticated relay session is unavailable');
  } catch (error) {
    console.warn(`[tsa-relay] failed to read session tokens: ${(error as Error).message}`);
  }
  return null;
}

async function readRelayCookie(name: string) {
  const [cookie] = await session.defaultSession.cookies.get({ url: timestampRelayAddress, name });
  return cookie?.value;
}
