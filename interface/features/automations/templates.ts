/*
 * Holds a table of ready-made starting points for automations, each tagged by the engine that will
 * carry it out. listTemplates turns the table into a list that keeps its order and drops sharing
 * entries that don't fit the current region. A chosen sharing entry goes through startFrom, which
 * turns it into a prefilled form. isMadeFrom works the other way and tells whether an existing
 * rule already covers an entry. Both read the same trigger, scope and narrowed fields, so a change
 * to an entry alters what it creates and what it recognises.
 */
import type { EmailRuleAction, EmailRuleCondition } from '#contract/email-rules.ts';
import {
  isInvoiceTrigger,
  type ShareTriggerType,
  type ShareWorkflow,
  type ShareWorkflowScope
} from '#contract/share-workflows.ts';
import type { IconName } from '#components/icons.ts';
import { currentRegion } from '#core/addresses.ts';
import { isExchangeTrigger } from './words.ts';
import { scopeListOf, startForm, type ScopeList } from './rule-form.ts';

type Common = { icon: IconName };
/** A rule that shares, with what has to be chosen in it. */
type Sharing = Common & {
  /**
   * The tag that tells the union apart: listTemplates must check it before it may read region or
   * trigger.
   */
  engine: 'share';
  trigger: ShareTriggerType;
  /** Only there: elsewhere nobody approves what others issue. */
  region?: 'rs' | 'eu';
  /**
   * Only what differs from an unrestricted scope; startFrom supplies empty lists for the rest.
   */
  scope?: Partial<ShareWorkflowScope>;
  /**
   * The list that has to be narrowed. It also tells apart entries with the same trigger: contracts
   * and auditor both wait for document_archived, but only contracts names a list.
   */
  narrowed?: ScopeList;
};
/** A rule for messages, which the mail's own page completes. */
type Mail = Common & { engine: 'email'; conditions: EmailRuleCondition[]; actions: EmailRuleAction[] };
type Delivery = Common & { engine: 'accountant_delivery' };

const attached = (value: string): EmailRuleCondition[] => [
  { field: 'document_type', operator: 'equals', value }
];

/** The most useful first: the hub shows only these. */
const templates = {
  accountant: { engine: 'accountant_delivery', icon: 'lucide:calculator' },
  folder: {
    engine: 'share',
    icon: 'lucide:folder-sync',
    trigger: 'file_uploaded',
    narrowed: 'folder_ids'
  },
  mailInvoices: {
    engine: 'email',
    icon: 'lucide:mail-check',
    conditions: attached('invoice'),
    actions: [{ type: 'save_to_drive', config: {} }]
  },
  contracts: {
    engine: 'share',
    icon: 'lucide:scale',
    trigger: 'document_archived',
    narrowed: 'document_type_ids'
  },
  rejected: {
    engine: 'share',
    icon: 'lucide:bell-ring',
    trigger: 'sef_rejected',
    scope: { invoice_direction: 'sales' }
  },
  approvedPurchases: {
    engine: 'share',
    icon: 'lucide:banknote',
    trigger: 'invoice_approved',
    region: 'rs',
    scope: { invoice_direction: 'purchase' }
  },
  received: {
    engine: 'share',
    icon: 'lucide:file-input',
    trigger: 'sef_sent',
    scope: { invoice_direction: 'purchase' }
  },
  approvedSales: {
    engine: 'share',
    icon: 'lucide:landmark',
    trigger: 'invoice_approved',
    region: 'rs',
    scope: { invoice_direction: 'sales' }
  },
  issuedSales: {
    engine: 'share',
    icon: 'lucide:landmark',
    trigger: 'invoice_created',
    region: 'eu',
    scope: { invoice_direction: 'sales' }
  },
  proformas: {
    engine: 'share',
    icon: 'lucide:file-clock',
    trigger: 'invoice_created',
    scope: { invoice_direction: 'sales', invoice_types: ['p380'] }
  },
  foreign: {
    engine: 'share',
    icon: 'lucide:globe',
    trigger: 'invoice_created',
    scope: { invoice_direction: 'sales', invoice_types: ['foreign'] }
  },
  creditNotes: {
    engine: 'share',
    icon: 'lucide:undo-2',
    trigger: 'sef_sent',
    scope: { invoice_direction: 'purchase', invoice_types: ['381'] }
  },
  auditor: { engine: 'share', icon: 'lucide:archive', trigger: 'document_archived' },
  statements: {
    engine: 'email',
    icon: 'lucide:piggy-bank',
    conditions: attached('bank_statement'),
    actions: [{ type: 'save_to_drive', config: {} }]
  },
  offers: {
    engine: 'email',
    icon: 'lucide:mail-search',
    conditions: attached('offer'),
    actions: [{ type: 'notify', config: {} }]
  }
} satisfies Record<string, Sharing | Mail | Delivery>;

/**
 * The table is checked with satisfies and not annotated, so its literal keys survive here; an
 * annotation as Record<string, …> would widen this to string.
 */
export type TemplateKey = keyof typeof templates;
export type Template = { key: TemplateKey } & (Sharing | Mail | Delivery);
export type SharingTemplate = Extract<Template, Sharing>;

/** Without an exchange nothing of it can be waited for. */
export const listTemplates = (): Template[] =>
  Object.entries(templates as Record<TemplateKey, Sharing | Mail | Delivery>)
    .map(([key, template]) => ({ key: key as TemplateKey, ...template }))
    .filter(
      (template) =>
        template.engine !== 'share' ||
        ((template.region ?? currentRegion()) === currentRegion() &&
          (currentRegion() === 'rs' || !isExchangeTrigger(template.trigger)))
    );

/**
 * The entry's scope is spread last so that it wins over the empty lists: creditNotes ends with
 * invoice_types ['381'] while its other two lists stay empty. The lists are new on each call,
 * except those taken from the table itself.
 */
export const startFrom = ({ trigger, scope, narrowed }: SharingTemplate, name: string) =>
  startForm(
    {
      name,
      trigger_types: [trigger],
      scope: { document_type_ids: [], folder_ids: [], invoice_types: [], ...scope }
    },
    narrowed && [narrowed]
  );

/** Whether the company has such a rule already. */
export function isMadeFrom({ trigger, scope = {}, narrowed }: SharingTemplate, rule: ShareWorkflow) {
  // Rules the user can't manage don't count, so their entry still appears as not made.
  if (!rule.can_manage || !rule.trigger_types.includes(trigger)) return false;
  const { invoice_direction: direction, invoice_types: types } = rule.scope;
  // Other triggers are compared by whether their list is filled, not by its contents. A
  // document_archived rule with two document types matches contracts, and one with none matches
  // auditor.
  if (!isInvoiceTrigger(trigger)) return rule.scope[scopeListOf(trigger)].length > 0 === Boolean(narrowed);
  // A rule for both sides covers either one; otherwise the sides must be equal.
  const isOtherSide = direction !== 'both' && direction !== scope.invoice_direction;
  // Each type of the entry must be named in the rule. An entry without types passes whatever the
  // rule lists, while proformas needs 'p380' there, so a rule with an empty list doesn't match it.
  return !isOtherSide && (scope.invoice_types ?? []).every((type) => types.includes(type));
}
