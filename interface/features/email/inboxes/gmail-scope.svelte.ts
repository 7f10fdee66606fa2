import {
  getEmailInboxScope,
  setEmailInboxScope,
  type GmailLabel,
  type GmailSyncScope
} from '#contract/email-inboxes.ts';
import { codeOf } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { normalizeGmailScope } from '../api.ts';

/** What of one Gmail mailbox is fetched. */
export class GmailScope {
  labels = $state.raw<GmailLabel[]>();
  mode = $state<GmailSyncScope['mode']>('all');
  labelIds = $state<string[]>([]);
  /** Said once the user has tried to go on. */
  isLabelMissing = $state(false);

  readonly #params: { inboxId: string };
  /** As it was stored when it was read. */
  #known?: GmailSyncScope;

  constructor(inboxId: string) {
    this.#params = { inboxId };
  }

  async load(signal?: AbortSignal) {
    const { scope, labels } = await apiClient.call(getEmailInboxScope, { params: this.#params, signal });
    if (signal?.aborted) return;
    this.mode = scope.mode;
    this.labelIds = scope.label_ids;
    this.#known = normalizeGmailScope(scope);
    this.labels = labels;
  }

  /** `force` also sends what hasn't changed: the first fetching waits for the answer. */
  async save({ force = false } = {}) {
    // Nobody has chosen anything yet, and what is stored must stay.
    if (!force && !this.labels) return;
    this.isLabelMissing = this.mode === 'selected' && this.labelIds.length === 0;
    if (this.isLabelMissing) throw Object.assign(new Error('No label is chosen'), { code: 'LABEL_REQUIRED' });
    const body = normalizeGmailScope({ mode: this.mode, label_ids: this.labelIds });
    if (!force && JSON.stringify(body) === JSON.stringify(this.#known)) return;
    try {
      const request = { params: this.#params, body: { ...body, known: this.#known } };
      this.#known = await apiClient.call(setEmailInboxScope, request);
    } catch (error) {
      // He decides anew, with a colleague's choice before him.
      if (codeOf(error) === 'VERSION_CONFLICT') await this.load();
      throw error;
    }
  }
}
