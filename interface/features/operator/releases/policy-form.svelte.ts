/*
 * Keeps the editable version policy of one platform and publishes it. save reads the form into a
 * candidate, checks it, asks first if this very client would be shut out, and sends it; #send asks
 * again if the service says that devices would be. disable switches enforcement off by a request
 * of its own. busy lets one of the two run at a time, and policy keeps the last stored state,
 * whose revision goes with the next save.
 */
import { isAxiosError } from 'axios';
import {
  disableEnforcement,
  saveReleasePolicy,
  type ReleasePolicy,
  type ReleaseTarget
} from '#contract/admin-releases.ts';
import type { VersionPolicy } from '#contract/versions.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { codeOf, failureReason, refusedField, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { findPolicyFault, normalizePlatform, shutsOut, type PolicyRules } from '#domain/app-version.ts';
import { desktopBridge } from '#platform/desktop-bridge.ts';
import { platformProvider } from '#platform/provider.ts';

/**
 * What is checked and sent: texts are trimmed and builds are numbers or null, whereas the form
 * holds builds as text.
 */
type Candidate = PolicyRules & { platform: ReleaseTarget; message: string };
type Field = NonNullable<ReturnType<typeof findPolicyFault>>;

/**
 * A further field that findPolicyFault may return fails to compile here until it has a text.
 */
const faults = {
  latest_version: 'releasePolicies.faults.latestVersion',
  minimum_version: 'releasePolicies.faults.minimumVersion',
  latest_build: 'releasePolicies.faults.latestBuild',
  minimum_build: 'releasePolicies.faults.minimumBuild',
  store_url: 'releasePolicies.faults.storeUrl'
} satisfies Record<Field, PlainMessageKey>;

/** What one kind of client may do, as an operator edits it. The others stay usable meanwhile. */
export class PolicyForm {
  readonly platform: ReleaseTarget;
  readonly inUse: ReleasePolicy['in_use'];
  /** As it is published now. */
  policy = $state.raw<VersionPolicy | null>(null);
  form = $state(fill(null));
  busy = $state<'saving' | 'disabling'>();
  /** Without a field it stands for the whole form. */
  fault = $state.raw<{ field: string; text: string }>();
  readonly #changes = new FormChanges(() => this.form);

  constructor({ platform, policy, in_use: inUse }: ReleasePolicy) {
    this.platform = platform;
    this.inUse = inUse;
    this.policy = policy;
    this.form = fill(policy);
    this.#changes.start();
  }

  faultOf = (field: Field) => (this.fault?.field === field ? this.fault.text : undefined);
  isChanged = () => this.#changes.exist();

  save = async () => {
    if (this.busy) return;
    // Read once: what is typed during the questions or the request is not part of what gets sent.
    const policy = this.#read();
    const field = findPolicyFault(policy);
    this.fault = field && { field, text: translate(faults[field]) };
    if (field) return;
    this.busy = 'saving';
    try {
      if (await isThisClientShutOut(policy)) {
        const isMeant = await ask(translate('releasePolicies.shutsOutThisClient'));
        if (!isMeant) return;
      }
      if (await this.#send(policy)) reportSuccess('releasePolicies.saved');
    } catch (error) {
      this.#explain(error);
    } finally {
      this.busy = undefined;
    }
  };

  disable = async () => {
    if (this.busy) return;
    this.busy = 'disabling';
    this.fault = undefined;
    try {
      // The answer replaces policy, so the next save sends the revision that came with it.
      this.policy = await apiClient.call(disableEnforcement, { params: { platform: this.platform } });
      // What else the operator is typing stays.
      const isTyping = this.isChanged();
      // isTyping has to be read before this line, which is itself a change to the form.
      this.form.enforcement_enabled = false;
      if (!isTyping) this.#changes.start();
      reportSuccess('releasePolicies.enforcementDisabled');
    } catch (error) {
      this.#explain(error);
    } finally {
      this.busy = undefined;
    }
  };

  /**
   * accepted is the number of devices that the operator has agreed to shut out, 0 at first. If the
   * service answers SHUTS_OUT with 3 of 40 devices, he is asked, and on yes the same policy goes
   * out again with 3. A further refusal would ask again with its own count. A no gives false, so
   * save reports no success.
   */
  async #send(policy: Candidate, accepted = 0): Promise<boolean> {
    const { platform, ...rules } = policy;
    // The revision is that of the policy this form last saw, or null if none was published; a
    // REVISION_CONFLICT is later explained as a change made meanwhile.
    const body = { ...rules, revision: this.policy?.revision ?? null, accepted_devices: accepted };
    // Taken before the request, as the form can be edited while it runs.
    const sent = this.#changes.written();
    try {
      const stored = await whileSaving(apiClient.call(saveReleasePolicy, { params: { platform }, body }));
      this.policy = stored;
      this.#changes.settle(sent, () => (this.form = fill(stored)));
      return true;
    } catch (error) {
      if (codeOf(error) !== 'SHUTS_OUT' || !isAxiosError<{ devices: number; all: number }>(error))
        throw error;
      const { devices, all } = error.response!.data;
      const isMeant = await ask(translate('releasePolicies.shutsOut', { values: { count: devices, all } }));
      return isMeant && this.#send(policy, devices);
    }
  }

  #explain(error: unknown) {
    const text = failureReason(error, { REVISION_CONFLICT: 'releasePolicies.changedMeanwhile' });
    this.fault = { field: refusedField(error) ?? '', text };
  }

  #read(): Candidate {
    const { latest_build: latest, minimum_build: minimum, ...form } = $state.snapshot(this.form);
    // Blank text means no build and becomes null, while "0" stays 0 and " 42 " gives 42.
    const build = (text: string) => (text.trim() ? Number(text) : null);
    return {
      platform: this.platform,
      enforcement_enabled: form.enforcement_enabled,
      latest_version: form.latest_version.trim(),
      latest_build: build(latest),
      minimum_version: form.minimum_version.trim(),
      minimum_build: build(minimum),
      store_url: form.store_url.trim(),
      message: form.message.trim()
    };
  }
}

/**
 * The way back from #read: a missing value becomes an empty field, and the ?? inside String keeps
 * a missing build from reading "null".
 */
const fill = (policy: VersionPolicy | null) => ({
  latest_version: policy?.latest_version ?? '',
  latest_build: String(policy?.latest_build ?? ''),
  minimum_version: policy?.minimum_version ?? '',
  minimum_build: String(policy?.minimum_build ?? ''),
  enforcement_enabled: policy?.enforcement_enabled ?? false,
  store_url: policy?.store_url ?? '',
  message: policy?.message ?? ''
});

const ask = (message: string) =>
  confirmDialog({
    title: translate('releasePolicies.shutsOutTitle'),
    message,
    confirmText: translate('releasePolicies.publishAnyway')
  });

/**
 * Without a desktop bridge the answer is no, whatever the policy says; otherwise shutsOut judges
 * by this client's own platform and version.
 */
async function isThisClientShutOut(policy: Candidate) {
  if (!desktopBridge) return false;
  const { appVersion } = await platformProvider.deviceInfo();
  const platform = normalizePlatform(desktopBridge.platform.os);
  return shutsOut(policy, { platform, version: appVersion ?? '' });
}
