import {
  deleteDeliveryRule,
  getDeliveryDefaults,
  getDeliveryOverview,
  listDeliverySources,
  listLinkedEmails,
  switchDeliveryRule,
  type AccountantDeliveryDefaults,
  type AccountantDeliveryRule,
  type AccountantDeliverySource,
  type DeliverySourceKind
} from '#contract/accountant-delivery.ts';
import type { Answer } from '#contract/endpoint.ts';
import { Action } from '#core/action.svelte.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { Operation } from '#core/operation.ts';
import { deliveryFailures } from './failures.ts';
import { saveRule } from './forms.ts';

export const switchRule = (deliveryRuleId: string, isEnabled: boolean) =>
  apiClient.call(switchDeliveryRule, { params: { deliveryRuleId }, body: { is_enabled: isEnabled } });

/** How documents of a company reach its accountant: the rules, and the setup with which new ones begin. */
export class DeliveryCenter {
  overview = $state.raw<Answer<typeof getDeliveryOverview>['data']>();
  defaults = $state.raw<AccountantDeliveryDefaults>();
  accountant = $state.raw<Answer<typeof listLinkedEmails>['data']>({ linked: [], firm_name: '' });
  sources = $state.raw<AccountantDeliverySource[]>([]);

  readonly rules = $derived(this.overview?.rules ?? []);
  readonly #rulesById = $derived(new Map(this.rules.map((rule) => [rule.id, rule])));

  /** Of rules that begin with the common setup. */
  readonly usualRecipients = $derived([
    ...(this.defaults?.send_to_linked ? this.accountant.linked : []),
    ...(this.defaults?.extra_emails ?? [])
  ]);

  #loads = 0;

  /** Only the newest answer counts: rules can be switched faster than they are loaded. */
  load = async (_of?: unknown, signal?: AbortSignal) => {
    const number = ++this.#loads;
    const [overview, defaults, accountant, sources] = await Promise.all([
      apiClient.call(getDeliveryOverview, { signal }),
      apiClient.call(getDeliveryDefaults, { signal }),
      apiClient.call(listLinkedEmails, { signal }),
      apiClient.call(listDeliverySources, { signal })
    ]);
    if (signal?.aborted || number !== this.#loads) return;
    this.overview = overview.data;
    this.defaults = defaults.data;
    this.accountant = accountant.data;
    this.sources = sources.data.sources;
  };

  ruleOf = ({ rule_id: id }: { rule_id: string }) => this.#rulesById.get(id);

  /** For a switch, which goes back by itself when nothing has changed. */
  turn = async (rule: AccountantDeliveryRule, isEnabled: boolean) => {
    try {
      await switchRule(rule.id, isEnabled);
      await this.load();
    } catch (error) {
      reportFailedDeed('accountantCenter.notSwitched', error, deliveryFailures);
      // Only the answer may have been lost: whether documents leave is what the switch must say.
      await this.load().catch(() => {});
    }
  };

  readonly #pausing = new Operation<DeliveryRuleForm>();
  /** Before it is edited. Mail that comes meanwhile waits for it, as it doesn't for a rule that was switched off. */
  readonly pause = new Action<AccountantDeliveryRule>({
    label: 'accountantCenter.pause',
    icon: 'lucide:pause',
    question: ({ name }) => ({ title: name, message: translate('accountantCenter.pauseBeforeEdit') }),
    failures: deliveryFailures,
    run: (rule) => this.#pausing.send({ ...formOf(rule), is_enabled: false }, saveRule),
    refreshes: () => this.load()
  });

  readonly remove = new Action<AccountantDeliveryRule>({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: ({ name }) => ({
      title: translate('accountantCenter.deleteTitle', { values: { name } }),
      message: translate('accountantCenter.deleteText'),
      danger: true
    }),
    success: 'accountantCenter.deleted',
    run: ({ id }) => apiClient.call(deleteDeliveryRule, { params: { deliveryRuleId: id } }),
    refreshes: () => this.load()
  });
}

export type DeliveryRuleForm = Omit<AccountantDeliveryRule, 'version' | 'recipients' | 'paused_reason'> & {
  version?: number;
};

export function formOf({
  recipients: _recipients,
  paused_reason: _reason,
  ...rule
}: AccountantDeliveryRule): DeliveryRuleForm {
  return structuredClone(rule);
}

const docTypes = {
  email: ['drive_file'],
  business_documents: ['purchase_invoice', 'sales_invoice', 'fiscal_receipt'],
  drive_folder: ['drive_file'],
  manual: ['drive_file']
} satisfies Record<DeliverySourceKind, AccountantDeliveryRule['doc_types']>;

/** It begins with what the company's rules have in common. */
export function newDeliveryRule(
  { configured: _configured, version, ...destination }: AccountantDeliveryDefaults,
  kind: DeliverySourceKind
): DeliveryRuleForm {
  return {
    ...structuredClone(destination),
    id: '',
    // Mail is named after the message that it is learnt from.
    name: kind === 'email' ? '' : translate(`accountantCenter.${kind}`),
    source_kind: kind,
    doc_types: [...docTypes[kind]],
    folder_id: null,
    folder_name: '',
    is_enabled: true,
    preferences_version: version
  };
}
