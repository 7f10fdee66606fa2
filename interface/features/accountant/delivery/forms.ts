import {
  saveDeliveryDefaults,
  saveDeliveryRule,
  type AccountantDeliveryDefaults
} from '#contract/accountant-delivery.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { apiClient } from '#core/http.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import type { DeliveryCenter, DeliveryRuleForm } from './center.svelte.ts';
import { deliveryFailures } from './failures.ts';

type Destination = Pick<AccountantDeliveryDefaults, 'send_to_linked' | 'extra_emails' | 'schedule'>;

export function findDestinationFault(center: DeliveryCenter, form: Destination) {
  const hasLinked = form.send_to_linked && center.accountant.linked.length > 0;
  if (!hasLinked && form.extra_emails.length === 0)
    return { field: 'extra_emails', text: 'accountantCenter.recipientRequired' } as const;
  if (form.schedule.type === 'weekly' && form.schedule.weekdays.length === 0)
    return { field: 'schedule', text: 'accountantCenter.weekdayRequired' } as const;
}

export type SetupForm = Omit<AccountantDeliveryDefaults, 'configured' | 'version'> & {
  setup_version: number;
  apply_to_rules: boolean;
};

export const setupForm = (center: DeliveryCenter, done: () => unknown) =>
  new DialogForm<SetupForm>({} as SetupForm, {
    findFault: (form) => findDestinationFault(center, form),
    send: ({ setup_version: version, ...body }) =>
      apiClient.call(saveDeliveryDefaults, { body: { ...body, version } }),
    failures: deliveryFailures,
    done: async () => {
      reportSuccess('accountantCenter.setupSaved');
      await center.load();
      done();
    }
  });

export const ruleForm = (center: DeliveryCenter, done: () => unknown) =>
  new DialogForm<DeliveryRuleForm>({} as DeliveryRuleForm, {
    findFault: (form) => {
      if (!form.name.trim()) return { field: 'name', text: 'accountantCenter.nameRequired' };
      // Without a name it is gone.
      if (form.source_kind === 'drive_folder' && !form.folder_name)
        return { field: 'folder_id', text: 'accountantCenter.folderRequired' };
      if (form.doc_types.length === 0)
        return { field: 'doc_types', text: 'accountantCenter.docTypeRequired' };
      return findDestinationFault(center, form);
    },
    send: async ({ id, folder_name: _name, ...rule }, operation_id) => {
      const body = { ...rule, ...(id && { id }), operation_id };
      return (await apiClient.call(saveDeliveryRule, { body })).data;
    },
    failures: deliveryFailures,
    done: async () => {
      reportSuccess('accountantCenter.ruleSaved');
      await center.load();
      done();
    }
  });
