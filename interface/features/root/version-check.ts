import { getVersionPolicy } from '#contract/versions.ts';
import {
  isUpdateRequired,
  normalizePlatform,
  normalizeVersionPolicy,
  type AppVersionPolicy
} from '#domain/app-version.ts';
import { statusOf } from '#core/failures.ts';
import { publicApiClient } from '#core/http.ts';
import { versionGate } from '#core/version-policy.svelte.ts';
import { desktopBridge } from '#platform/desktop-bridge.ts';
import { platformProvider } from '#platform/provider.ts';

/** The application waits for the answer, so it must not wait for long. */
const timeLimit = 4000;

/** Opens the gate unless this installation is too old. A browser always loads the newest page. */
export async function checkVersionAtStart() {
  // The page's first call may have been refused already because of this version.
  if (versionGate.status !== 'checking') return;
  if (!desktopBridge) return versionGate.allow();
  try {
    await checkVersion();
  } catch (error) {
    // A service in trouble is no reason to lock everybody out.
    console.warn('The version policy could not be loaded:', error);
    if (versionGate.status === 'checking') versionGate.allow();
  }
}

/** Asks the service again; fails when it can't be reached. */
export async function checkVersion() {
  const demand = versionGate.policy;
  const client = {
    platform: normalizePlatform(desktopBridge?.platform.os ?? ''),
    version: (await platformProvider.deviceInfo()).appVersion ?? ''
  };
  if (client.version) versionGate.client = `${client.platform}/${client.version}`;
  const policy = await loadPolicy(client.platform);
  // Meanwhile a request was refused because of this version: that answer is the newer one.
  if (versionGate.policy !== demand) return;
  if (policy && isUpdateRequired(policy, client)) versionGate.require(policy);
  else versionGate.allow();
}

async function loadPolicy(platform: string): Promise<AppVersionPolicy | undefined> {
  try {
    const policy = await publicApiClient.call(getVersionPolicy, {
      query: { platform, application: 'desktop' },
      timeout: timeLimit
    });
    return normalizeVersionPolicy(policy);
  } catch (error) {
    if (statusOf(error) === 404) return undefined;
    throw error;
  }
}
