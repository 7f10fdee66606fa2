import { normalizeVersionPolicy, type AppVersionPolicy } from '#domain/app-version.ts';

class VersionGate {
  /** The application shows only while this is "allowed". */
  status = $state<'checking' | 'allowed' | 'required'>('checking');
  policy = $state.raw<AppVersionPolicy>();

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
