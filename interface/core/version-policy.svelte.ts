import { normalizeVersionPolicy, type AppVersionPolicy } from '#domain/app-version.ts';

class VersionGate {
  /** The application shows only while this is "allowed". */
  status = $state<'checking' | 'allowed' | 'required'>('checking');
  policy = $state.raw<AppVersionPolicy>();
  /** "windows/1.4.0": by this the service knows whether it may still answer. A browser has none. */
  client = '';

  allow() {
    this.status = 'allowed';
  }

  require(policy: AppVersionPolicy) {
    this.policy = policy;
    this.status = 'required';
  }
}

export const versionGate = new VersionGate();

/** Called when the service refuses a request because this version is too old. */
export function setUpdateRequired(details: unknown) {
  versionGate.require(normalizeVersionPolicy(details));
}
