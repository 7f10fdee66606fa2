/** Which versions of a client may still be used, as the service publishes it. */
export type AppVersionPolicy = {
  platform: string;
  application: string;
  latest_version: string;
  latest_build: number | null;
  minimum_version: string;
  minimum_build: number | null;
  enforcement_enabled: boolean;
  store_url: string;
  message: string;
  revision: number | null;
  updated_at: string | null;
  update_required: boolean;
  update_available: boolean;
  status: string | null;
};

/** What decides whether a version may be used. */
export type PolicyRules = Pick<
  AppVersionPolicy,
  | 'platform'
  | 'latest_version'
  | 'latest_build'
  | 'minimum_version'
  | 'minimum_build'
  | 'enforcement_enabled'
  | 'store_url'
>;

type RunningClient = { platform: string; version: string };

type Fields = Record<string, unknown>;

const platformsOfSystems: Record<string, string> = { win32: 'windows', darwin: 'macos' };
const isMobile = (platform: string) => platform === 'android' || platform === 'ios';
const desktopVersion = /^\d+\.\d+\.\d+(-[0-9a-z-]+(\.[0-9a-z-]+)*)?(\+[0-9a-z.-]+)?$/i;
const mobileVersion = /^\d+(\.\d+){0,2}$/;

export function normalizeVersionPolicy(payload: unknown): AppVersionPolicy {
  let fields: Fields = isRecord(payload) ? payload : {};
  for (const wrapper of ['data', 'detail', 'details', 'policy']) {
    const inner = fields[wrapper];
    if (isRecord(inner)) fields = inner;
  }
  const text = (name: string) => String(fields[name] ?? '');
  const number = (name: string) => (fields[name] == null ? null : Number(fields[name]));
  const status = fields.status == null ? null : String(fields.status);
  return {
    platform: normalizePlatform(text('platform')),
    application: text('application'),
    latest_version: text('latest_version'),
    latest_build: number('latest_build'),
    minimum_version: text('minimum_version'),
    minimum_build: number('minimum_build'),
    enforcement_enabled: Boolean(fields.enforcement_enabled),
    store_url: text('store_url'),
    message: text('message'),
    revision: isWholeFrom(0, fields.revision) ? fields.revision : null,
    updated_at: fields.updated_at == null ? null : String(fields.updated_at),
    update_required: Boolean(fields.update_required) || status === 'required',
    update_available: Boolean(fields.update_available),
    status
  };
}

/** One name a platform, whether the service or the operating system tells it. */
export function normalizePlatform(name: string) {
  const platform = name.trim().toLowerCase();
  return platformsOfSystems[platform] ?? platform;
}

/** A policy counts only when it is whole and meant for the running client. */
export function isPolicyApplicable(
  policy: AppVersionPolicy | null | undefined,
  client: Pick<RunningClient, 'platform'> | null | undefined
): boolean {
  if (!policy || policy.platform !== client?.platform) return false;
  return (
    policy.application === applicationOn(policy.platform) &&
    isWholeFrom(0, policy.revision) &&
    findPolicyFault(policy) === undefined
  );
}

const versionOn = (platform: string) => (isMobile(platform) ? mobileVersion : desktopVersion);
export const applicationOn = (platform: string) => (isMobile(platform) ? 'mobile' : 'desktop');

/** The first field for which every client would ignore the policy. */
export function findPolicyFault(policy: PolicyRules) {
  const { platform, latest_version: latest, minimum_version: minimum, store_url: address } = policy;
  const version = versionOn(platform);
  if (!version.test(latest)) return 'latest_version';
  if (!version.test(minimum) || compareVersions(minimum, latest) > 0) return 'minimum_version';
  if (isMobile(platform)) {
    if (!isWholeFrom(1, policy.latest_build)) return 'latest_build';
    if (!isWholeFrom(1, policy.minimum_build) || policy.minimum_build > policy.latest_build)
      return 'minimum_build';
  }
  if ((policy.enforcement_enabled || address) && !isStoreAddress(address)) return 'store_url';
}

export function isUpdateRequired(policy: AppVersionPolicy, client: RunningClient) {
  return isPolicyApplicable(policy, client) && (policy.update_required || shutsOut(policy, client));
}

/** Whether a sound policy keeps this client from working until it is updated. */
export const shutsOut = (policy: PolicyRules, { platform, version }: RunningClient) =>
  policy.enforcement_enabled &&
  policy.platform === platform &&
  versionOn(platform).test(version) &&
  compareVersions(version, policy.minimum_version) < 0;

export function isStoreAddress(address: string) {
  return URL.parse(address)?.protocol === 'https:';
}

/** By the precedence of Semantic Versioning 2.0.0. */
export function compareVersions(a: string, b: string): -1 | 0 | 1 {
  const [first, second] = [readVersion(a), readVersion(b)];
  return (
    compareLists(first.numbers, second.numbers) ||
    // A finished version ranks above its own pre-releases.
    order(first.preRelease.length === 0, second.preRelease.length === 0) ||
    compareLists(first.preRelease, second.preRelease)
  );
}

function readVersion(version: string) {
  const [precedence = ''] = version.split('+');
  const [numbers = '', ...preRelease] = precedence.split('-');
  return {
    numbers: [...numbers.split('.'), '0', '0'].slice(0, 3),
    preRelease: preRelease.length > 0 ? preRelease.join('-').split('.') : []
  };
}

function compareLists(a: string[], b: string[]): -1 | 0 | 1 {
  for (const [index, identifier] of a.entries()) {
    const other = b[index];
    if (other === undefined) return 1;
    const result = compareIdentifiers(identifier, other);
    if (result !== 0) return result;
  }
  return order(a.length, b.length);
}

function compareIdentifiers(a: string, b: string) {
  const [aIsNumber, bIsNumber] = [/^\d+$/.test(a), /^\d+$/.test(b)];
  if (aIsNumber && bIsNumber) return order(BigInt(a), BigInt(b));
  return order(bIsNumber, aIsNumber) || order(a, b);
}

function order<Value extends string | number | bigint | boolean>(a: Value, b: Value): -1 | 0 | 1 {
  return a < b ? -1 : a > b ? 1 : 0;
}

function isWholeFrom(lowest: number, value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= lowest;
}

function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
