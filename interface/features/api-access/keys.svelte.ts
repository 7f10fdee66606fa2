/*
 * Keeps the company's API keys and builds the forms that create and review them. A change goes to
 * the service first and then into the loaded list without loading it anew, so a failed call leaves
 * the list as it was. The forms work through the same object: creation passes the secret from the
 * answer to the caller's callback, and a review takes the rest of the key from the list.
 */
import {
  createApiKey,
  deleteApiKey,
  listApiKeys,
  reviewApiKey,
  revokeApiKey,
  type ApiKey
} from '#contract/api-keys.ts';
import type { Body } from '#contract/endpoint.ts';
import { Action } from '#core/action.svelte.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { failureReason } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { isUnanswered } from '#core/operation.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { apiFailures } from './failures.ts';
import { readAddresses } from './words.ts';

/** The company's keys, changed here only once the service has done it. */
export class ApiKeys {
  /** Missing until the first answer. */
  keys = $state.raw<ApiKey[]>();

  load = async (signal?: AbortSignal) => {
    this.keys = (await apiClient.call(listApiKeys, { signal })).keys;
  };

  /**
   * Undefined also while the list hasn't been loaded.
   */
  find = (id: string) => this.keys?.find((key) => key.id === id);

  /** Answers its secret, which nobody hears again. */
  create = async (body: Body<typeof createApiKey>) => {
    const { key, raw_key: secret } = await apiClient.call(createApiKey, { body });
    // Without a loaded list it stays missing, so that one new key doesn't pass for all of them.
    // The same id is filtered out first, in case a load has already brought the key.
    this.keys = this.keys && [key, ...this.keys.filter(({ id }) => id !== key.id)];
    return secret;
  };

  review = async (apiKeyId: string, body: Body<typeof reviewApiKey>) => {
    const reviewed = await apiClient.call(reviewApiKey, { params: { apiKeyId }, body });
    this.#change(reviewed);
  };

  readonly revoke = new Action<ApiKey>({
    label: 'api.revoke',
    icon: 'lucide:ban',
    question: ({ name }) => ({
      title: translate('api.revokeQuestion', { values: { name } }),
      message: translate('api.revokeText'),
      danger: true
    }),
    success: 'api.keyRevoked',
    run: async ({ id: apiKeyId }) => {
      await apiClient.call(revokeApiKey, { params: { apiKeyId } });
      // The time is that of the user's device until the list is loaded again.
      this.#change({ id: apiKeyId, is_active: false, revoked_at: new Date().toISOString() });
    }
  });

  readonly remove = new Action<ApiKey>({
    label: 'api.deleteKey',
    icon: 'lucide:trash-2',
    question: ({ name }) => ({
      title: translate('api.deleteKeyQuestion', { values: { name } }),
      message: translate('api.deleteKeyText'),
      danger: true
    }),
    success: 'api.keyDeleted',
    run: async ({ id: apiKeyId }) => {
      await apiClient.call(deleteApiKey, { params: { apiKeyId } });
      this.keys = this.keys?.filter(({ id }) => id !== apiKeyId);
    }
  });

  /**
   * Builds a new array and a new key, because raw state notices only an assignment. An id that
   * isn't listed changes nothing.
   */
  #change(changes: Partial<ApiKey> & { id: string }) {
    this.keys = this.keys?.map((key) => (key.id === changes.id ? { ...key, ...changes } : key));
  }
}

/** As it is typed: the addresses in one text, the expiry as a day. */
type KeyForm = Pick<ApiKey, 'name' | 'permissions'> & {
  rate_limit: string;
  expires_at: string;
  ip_allowlist: string;
};
export const emptyKey: KeyForm = {
  name: '',
  permissions: [],
  rate_limit: '60',
  expires_at: '',
  ip_allowlist: ''
};

const mostCalls = 6000;
/**
 * Digits only, so "1.5", "-1" and "1e3" are refused; then the range: "0" and "6001" fail, " 60 "
 * passes.
 */
const isRate = (text: string) => /^\d+$/.test(text.trim()) && Number(text) >= 1 && Number(text) <= mostCalls;

export function keyForm(apiKeys: ApiKeys, oncreated: (secret: string) => void) {
  // Carries the secret from `send` to `done`, outside the form's own fields.
  let secret = '';
  return new DialogForm<KeyForm>(emptyKey, {
    findFault: ({ name, permissions, rate_limit: rate }) => {
      if (!name.trim()) return { field: 'name', text: 'api.nameRequired' };
      if (permissions.length === 0) return { field: 'permissions', text: 'api.permissionRequired' };
      if (!isRate(rate)) return { field: 'rate_limit', text: 'api.rateLimitWrong' };
    },
    // Turns typed text into what the service takes: "60" becomes a number, and the day 2030-01-31
    // the midnight in UTC with which it begins. An empty day goes as null.
    send: async ({ name, permissions, rate_limit: rate, expires_at: day, ip_allowlist: addresses }) => {
      try {
        secret = await apiKeys.create({
          name: name.trim(),
          permissions,
          rate_limit: Number(rate),
          ip_allowlist: readAddresses(addresses),
          expires_at: day ? `${day}T00:00:00Z` : null
        });
      } catch (error) {
        // It may exist, and nobody knows its secret: the user must see it to delete it. Were he to try again before the
        // list has come, that would come without the next key.
        if (isUnanswered(error)) await apiKeys.load().catch(() => {});
        // Must go on: otherwise the form would count as sent, and `done` would hand over a secret
        // that never came.
        throw error;
      }
    },
    // Without an answer nobody can say whether the key exists, so this case has a text of its own
    // instead of a failure reason.
    explain: (error) =>
      isUnanswered(error) ? translate('api.creationUnknown') : failureReason(error, apiFailures),
    done: () => oncreated(secret)
  });
}

type Review = { apiKeyId: string; isPending: boolean; roleIds: string[]; isConfirmed: boolean };

/**
 * Also used when the record is read again, so the latest state comes with `isConfirmed` false.
 */
export const startReview = ({ id, principal_status: status, service_principal_grants: grants }: ApiKey) => ({
  apiKeyId: id,
  isPending: status === 'pending_review',
  roleIds: grants.role_ids,
  isConfirmed: false
});

/** What a key may do is decided by its roles; the review leaves all else as it is. */
export const reviewForm = (apiKeys: ApiKeys) =>
  new DialogForm<Review>(
    { apiKeyId: '', isPending: false, roleIds: [], isConfirmed: false },
    {
      send: async ({ apiKeyId, roleIds }) => {
        // Taken from the list at the moment of sending, with the version that was loaded last. The
        // key must still be listed.
        const { name, permissions, rate_limit, ip_allowlist, expires_at, version, service_principal_grants } =
          apiKeys.find(apiKeyId)!;
        // The whole key goes back. The spread keeps its other grants and replaces only the roles;
        // the status is sent as active for a first review and for a later change alike.
        await apiKeys.review(apiKeyId, {
          ...{ name, permissions, rate_limit, ip_allowlist, expires_at, version },
          principal_status: 'active',
          service_principal_grants: { ...service_principal_grants, role_ids: roleIds }
        });
      },
      record: {
        read: async ({ apiKeyId }) => {
          // Loads into the shared list, so that the next `send` finds the new version there. A key
          // that is gone gives undefined.
          await apiKeys.load();
          const latest = apiKeys.find(apiKeyId);
          return latest && startReview(latest);
        },
        labels: {}
      },
      failures: apiFailures,
      // Goes by the status at the start of the review, since the key itself is active by now.
      done: ({ isPending }) =>
        reportSuccess(isPending ? 'api.principalActivated' : 'api.principalAccessSaved')
    }
  );
