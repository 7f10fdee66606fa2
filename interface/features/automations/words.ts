/*
 * Turns triggers, scopes and recipients of sharing rules into the icons, texts and message keys
 * that are shown for them. Saved rules and forms still being filled share one path:
 * chosenScopeText first handles a choice that is still open, then converts the form and hands it
 * to scopeText. The current region decides which triggers are offered and which hint explains an
 * invoice trigger. Nothing is stored here, and texts are translated anew on each call.
 */
import {
  isInvoiceTrigger,
  sefStatusTriggers,
  type ShareTriggerType,
  type ShareWorkflow
} from '#contract/share-workflows.ts';
import type { IconName } from '#components/icons.ts';
import { currentRegion } from '#core/addresses.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { scopeListOf, writeScope, type RuleForm } from './rule-form.ts';
import type { Automations } from './store.svelte.ts';

/**
 * The Record type demands an icon for each trigger, so a new one in the contract fails type
 * checking until it is added here.
 */
export const triggerIcons: Record<ShareTriggerType, IconName> = {
  document_archived: 'lucide:archive',
  file_uploaded: 'lucide:upload',
  invoice_created: 'lucide:file-plus-2',
  invoice_approved: 'lucide:file-check-2',
  sef_sent: 'lucide:file-input',
  sef_seen: 'lucide:eye',
  sef_approved: 'lucide:file-check-2',
  sef_rejected: 'lucide:file-x-2',
  sef_cancelled: 'lucide:ban'
};

export const triggerName = (trigger: ShareTriggerType) => translate(`automations.triggers.${trigger}`);

/**
 * The cast only widens the element type; without it, includes would refuse triggers that aren't
 * exchange statuses.
 */
export const isExchangeTrigger = (trigger: ShareTriggerType) =>
  (sefStatusTriggers as readonly string[]).includes(trigger);

/** What can be waited for; outside Serbia no exchange reports anything. The exchange's approval is an approval. */
export function offeredTriggers(): ShareTriggerType[] {
  const everywhere = ['invoice_approved', 'invoice_created', 'document_archived', 'file_uploaded'] as const;
  // sef_approved is left out on purpose of both lists, though it has an icon, since
  // invoice_approved covers it.
  return currentRegion() === 'eu'
    ? [...everywhere]
    : [...everywhere, 'sef_sent', 'sef_seen', 'sef_rejected', 'sef_cancelled'];
}

export function andMore(names: string[]) {
  // An empty list gives an empty text, one name stands alone, and three names give the first with
  // a count of 2.
  const [first = '', ...others] = names;
  return others.length === 0
    ? first
    : translate('automations.andMore', { values: { first, count: others.length } });
}

type Scoped = Pick<ShareWorkflow, 'scope' | 'folders'>;

/** Which things a trigger takes. */
export function scopeText(trigger: ShareTriggerType, { scope, folders }: Scoped) {
  const list = scopeListOf(trigger);
  const count = scope[list].length;
  if (list === 'folder_ids') {
    // Yields a name only if exactly one folder is chosen and it is among the given folders. An
    // unknown folder falls through to the counted text with count 1.
    const only = count === 1 && folders.find(({ id }) => id === scope.folder_ids[0])?.name;
    if (only) return translate('automations.scope.folder', { values: { name: only } });
    return count === 0
      ? translate('automations.scope.allFolders')
      : translate('automations.scope.folders', { values: { count } });
  }
  const types =
    count === 0
      ? translate('automations.scope.allTypes')
      : translate('automations.scope.types', { values: { count } });
  const { invoice_direction: direction } = scope;
  // Rules on other triggers may carry a direction too, but it means nothing for them and is not
  // shown.
  return isInvoiceTrigger(trigger) && direction
    ? `${translate(`automations.directions.${direction}`)} · ${types}`
    : types;
}

/** The same while it is chosen. */
export function chosenScopeText(trigger: ShareTriggerType, form: RuleForm) {
  const list = scopeListOf(trigger);
  // An empty list normally reads as "all". Once the form is set to narrow it, empty means that the
  // choice is still missing, so this check must come before scopeText.
  if (form.narrowed[list] && form.scope[list].length === 0) return translate('automations.builder.notChosen');
  return scopeText(trigger, { scope: writeScope(form), folders: form.folders });
}

/**
 * Just the chosen ids, so a whole form fits as well as a bare pair of lists.
 */
type Recipients = Pick<RuleForm, 'contact_ids' | 'group_ids'>;

/** Groups first: they say most. */
export function listRecipients({ contacts, groups }: Automations, chosen: Recipients) {
  // The order is that of the store's lists, not of choosing, and ids the store doesn't hold are
  // dropped. The prefix in the key keeps group 3 and contact 3 apart, as their ids may coincide.
  return [
    ...groups
      .filter(({ id }) => chosen.group_ids.includes(id))
      .map(({ id, name, members }) => ({
        key: `group ${id}`,
        id,
        isGroup: true,
        name,
        more: translate('automations.recipients.members', { values: { count: members.length } })
      })),
    ...contacts
      .filter(({ id }) => chosen.contact_ids.includes(id))
      .map(({ id, name, email }) => ({ key: `contact ${id}`, id, isGroup: false, name, more: email }))
  ];
}

/** When exactly the trigger acts on invoices of this side. */
export function invoiceHint(trigger: ShareTriggerType, { scope }: RuleForm): PlainMessageKey {
  if (trigger === 'invoice_created') return 'automations.hints.created';
  if (trigger !== 'invoice_approved') return 'automations.hints.exchange';
  // Where no exchange decides, what is issued counts as approved, and purchases are released for payment.
  const direction = scope.invoice_direction ?? 'both';
  const { invoice_types: types } = scope;
  // The length check matters because every is true for an empty list, and an empty list means all
  // types. In 'rs', purchases of ['foreign'] are outside the exchange, while purchases with [] or
  // ['foreign', '381'] are not.
  const isOutside =
    currentRegion() === 'eu' ||
    (direction === 'purchase' && types.length > 0 && types.every((type) => type === 'foreign'));
  if (!isOutside) return `automations.hints.approved.${direction}`;
  // Reached only for invoice_approved outside the exchange: sales get the hint of created
  // invoices, purchases and both sides one about release.
  return direction === 'sales' ? 'automations.hints.created' : `automations.hints.released.${direction}`;
}
