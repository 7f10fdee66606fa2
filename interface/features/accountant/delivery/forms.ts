/*
 * Builds the two dialog forms of delivery, one for the common setup and one for a single rule, and
 * holds how a rule is written. Both forms look for faults in the destination with the same
 * function, and once stored they report success, load the center again and only then call the
 * caller's `done`. The center pauses rules through `saveRule` too, so a pause sends the whole rule
 * and not just a switch.
 */
import {
  getDeliveryDefaults,
  getDeliveryOverview,
  saveDeliveryDefaults,
  saveDeliveryRule,
  type AccountantDeliveryDefaults
} from '#contract/accountant-delivery.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import type { DeliveryCenter, DeliveryRuleForm } from './center.svelte.ts';
import { deliveryFailures } from './failures.ts';

type Destination = Pick<AccountantDeliveryDefaults, 'send_to_linked' | 'extra_emails' | 'schedule'>;

/**
 * Gives the first fault, or undefined. Linked addresses count only if the form sends to them and
 * the center has loaded some: with `send_to_linked` on, nobody linked and no extra address, the
 * fault stands at `extra_emails`.
 */
export function findDestinationFault(center: DeliveryCenter, form: Destination) {
  const hasLinked = form.send_to_linked && center.accountant.linked.length > 0;
  if (!hasLinked && form.extra_emails.length === 0)
    return { field: 'extra_emails', text: 'accountantCenter.recipientRequired' } as const;
  if (form.schedule.type === 'weekly' && form.schedule.weekdays.length === 0)
    return { field: 'schedule', text: 'accountantCenter.weekdayRequired' } as const;
}

const destinationLabels = {
  extra_emails: 'accountantCenter.recipients',
  schedule: 'accountantCenter.schedule.label'
} as const;

export type SetupForm = Omit<AccountantDeliveryDefaults, 'configured' | 'version'> & {
  setup_version: number;
  apply_to_rules: boolean;
};

export function setupForm(center: DeliveryCenter, done: () => unknown) {
  /** Rules that go on as they were. */
  let kept: string[] = [];
  return new DialogForm<SetupForm>({} as SetupForm, {
    findFault: (form) => findDestinationFault(center, form),
    // `kept_rules` is held outside the form because only `done` tells the user about it.
    send: async ({ setup_version: version, ...body }) => {
      const { data } = await apiClient.call(saveDeliveryDefaults, { body: { ...body, version } });
      kept = data.kept_rules;
    },
    failures: deliveryFailures,
    done: async () => {
      reportSuccess(
        kept.length > 0
          ? { text: translate('accountantCenter.setupKept', { values: { rules: kept.join(', ') } }) }
          : 'accountantCenter.setupSaved'
      );
      await center.load();
      done();
    },
    record: {
      // The stored defaults have no `apply_to_rules`, so the form's own choice is carried over
      // into what is read.
      read: async ({ apply_to_rules }) => {
        const { data } = await apiClient.call(getDeliveryDefaults);
        const { configured: _configured, version, ...destination } = data;
        return { ...destination, setup_version: version, apply_to_rules };
      },
      labels: destinationLabels
    }
  });
}

/** A rule that somebody else has changed while it was open. */
export const ruleRecord = {
  // Undefined once the overview no longer lists the rule.
  read: async (id: string) => {
    const { data } = await apiClient.call(getDeliveryOverview);
    return data.rules.find((rule) => rule.id === id);
  },
  labels: {
    ...destinationLabels,
    name: 'common.name',
    folder_id: 'accountantCenter.folder',
    doc_types: 'accountantCenter.docTypes'
  }
} as const;

/**
 * The folder's name stays here; only its id is sent. An empty id puts no `id` into the body, since
 * spreading an empty string adds no keys.
 */
export async function saveRule({ id, folder_name: _name, ...rule }: DeliveryRuleForm, operation_id: string) {
  const body = { ...rule, ...(id && { id }), operation_id };
  return (await apiClient.call(saveDeliveryRule, { body })).data;
}

export const ruleForm = (center: DeliveryCenter, done: () => unknown) =>
  new DialogForm<DeliveryRuleForm>({} as DeliveryRuleForm, {
    findFault: (form) => {
      if (!form.name.trim()) return { field: 'name', text: 'accountantCenter.nameRequired' };
      // Without a name it is gone.
      if (form.source_kind === 'drive_folder' && !form.folder_name)
        return { field: 'folder_id', text: 'accountantCenter.folderRequired' };
      if (form.doc_types.length === 0)
        return { field: 'doc_types', text: 'accountantCenter.docTypeRequired' };
      // Last, so that faults of the rule itself are told before those of its destination.
      return findDestinationFault(center, form);
    },
    send: saveRule,
    failures: deliveryFailures,
    done: async () => {
      reportSuccess('accountantCenter.ruleSaved');
      // Awaited, so that the rules are up to date when `done` runs.
      await center.load();
      done();
    },
    record: { ...ruleRecord, read: ({ id }) => ruleRecord.read(id) }
  });
