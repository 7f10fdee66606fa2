import type { Body } from '#contract/endpoint.ts';
import {
  isInvoiceTrigger,
  type createShareWorkflow,
  type ShareTriggerType,
  type ShareWorkflow,
  type ShareWorkflowScope
} from '#contract/share-workflows.ts';
import type { PlainMessageKey } from '#core/failures.ts';

export type ScopeList = 'document_type_ids' | 'folder_ids' | 'invoice_types';
export type Direction = NonNullable<ShareWorkflowScope['invoice_direction']>;

/** The list of a scope that a trigger looks at. */
export function scopeListOf(trigger: ShareTriggerType): ScopeList {
  if (trigger === 'document_archived') return 'document_type_ids';
  return trigger === 'file_uploaded' ? 'folder_ids' : 'invoice_types';
}

type Kept =
  'name' | 'trigger_types' | 'contact_ids' | 'group_ids' | 'expires_in' | 'notify_internally' | 'is_active';

/** A rule as it is edited. For the service an empty list means everything; here that has to be chosen. */
export type RuleForm = Pick<ShareWorkflow, Kept | 'scope' | 'folders'> & {
  narrowed: Record<ScopeList, boolean>;
  password: string;
  clear_password: boolean;
};

/** `narrowed` names lists that the user still has to fill. */
export function startForm(rule: Partial<ShareWorkflow> = {}, narrowed: ScopeList[] = []): RuleForm {
  const { trigger_types = [], scope } = rule;
  const lists = { document_type_ids: [], folder_ids: [], invoice_types: [], ...scope };
  const isNarrowed = (list: ScopeList) => lists[list].length > 0 || narrowed.includes(list);
  return {
    name: rule.name ?? '',
    trigger_types: [...trigger_types],
    scope: lists,
    folders: rule.folders ?? [],
    contact_ids: rule.contact_ids ?? [],
    group_ids: rule.group_ids ?? [],
    expires_in: rule.expires_in ?? null,
    notify_internally: rule.notify_internally ?? false,
    is_active: rule.is_active ?? true,
    narrowed: {
      document_type_ids: isNarrowed('document_type_ids'),
      folder_ids: isNarrowed('folder_ids'),
      invoice_types: isNarrowed('invoice_types')
    },
    password: '',
    clear_password: false
  };
}

/** Received invoices are issued by others: there is nothing of one's own to wait for. */
const isImpossible = (triggers: ShareTriggerType[], direction?: Direction) =>
  triggers.includes('invoice_created') && direction === 'purchase';

export const directionsFor = (triggers: ShareTriggerType[]) =>
  (['purchase', 'sales', 'both'] as const).filter((direction) => !isImpossible(triggers, direction));

export function addTrigger(form: RuleForm, trigger: ShareTriggerType) {
  if (form.trigger_types.includes(trigger)) return;
  // All that a company uploads or archives goes to others only where somebody has said so.
  if (!isInvoiceTrigger(trigger)) form.narrowed[scopeListOf(trigger)] = true;
  form.trigger_types = [...form.trigger_types, trigger];
  const { invoice_direction: direction } = form.scope;
  if (isInvoiceTrigger(trigger) && (!direction || isImpossible(form.trigger_types, direction)))
    form.scope.invoice_direction = 'both';
}

/** What only this trigger has looked at goes with it. */
export function removeTrigger(form: RuleForm, trigger: ShareTriggerType) {
  form.trigger_types = form.trigger_types.filter((other) => other !== trigger);
  const list = scopeListOf(trigger);
  if (form.trigger_types.some((other) => scopeListOf(other) === list)) return;
  form.scope[list] = [];
  form.narrowed[list] = false;
  if (list === 'invoice_types') delete form.scope.invoice_direction;
}

export type RuleFault = {
  at: ShareTriggerType | 'triggers' | 'recipients' | 'password';
  text: PlainMessageKey;
};

const emptyListTexts: Record<ScopeList, PlainMessageKey> = {
  document_type_ids: 'automations.faults.types',
  folder_ids: 'automations.faults.folders',
  invoice_types: 'automations.faults.types'
};

/** What keeps the scope from being what the user means: an empty list would share everything. */
export function findScopeFault({
  trigger_types: triggers,
  scope,
  narrowed
}: RuleForm): RuleFault | undefined {
  if (triggers.length === 0) return { at: 'triggers', text: 'automations.faults.trigger' };
  for (const at of triggers) {
    if (isInvoiceTrigger(at) && !scope.invoice_direction) return { at, text: 'automations.faults.direction' };
    const list = scopeListOf(at);
    if (narrowed[list] && scope[list].length === 0) return { at, text: emptyListTexts[list] };
  }
}

export const findRecipientFault = (
  form: Pick<RuleForm, 'contact_ids' | 'group_ids'>
): RuleFault | undefined =>
  form.contact_ids.length + form.group_ids.length === 0
    ? { at: 'recipients', text: 'automations.faults.recipients' }
    : undefined;

/** None, or one that can't be guessed at once. */
export function findPasswordFault({ password }: Pick<RuleForm, 'password'>): RuleFault | undefined {
  const { length } = password.trim();
  return length > 0 && length < 4 ? { at: 'password', text: 'share.passwordShort' } : undefined;
}

/** The scope as the service reads it: what isn't narrowed is everything, whatever was ticked before. */
export function writeScope({ scope, narrowed }: RuleForm): ShareWorkflowScope {
  const listed = (list: ScopeList) => (narrowed[list] ? [...scope[list]] : []);
  return {
    document_type_ids: listed('document_type_ids'),
    folder_ids: listed('folder_ids'),
    invoice_types: listed('invoice_types'),
    ...(scope.invoice_direction && { invoice_direction: scope.invoice_direction })
  };
}

const longestName = 120;

export function buildShareWorkflowPayload(
  form: RuleForm
): Omit<Body<typeof createShareWorkflow>, 'operation_id'> {
  const password = form.password.trim();
  return {
    name: form.name.trim().slice(0, longestName),
    trigger_types: [...form.trigger_types],
    scope: writeScope(form),
    contact_ids: [...form.contact_ids],
    group_ids: [...form.group_ids],
    allow_download: true,
    watermark: false,
    expires_in: form.expires_in,
    notify_internally: form.notify_internally,
    is_active: form.is_active,
    ...(password ? { password } : form.clear_password && { clear_password: true })
  };
}
