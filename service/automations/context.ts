import {
  isInvoiceTrigger,
  listContextAutomations,
  type AutomationContextType,
  type AutomationRecipe,
  type ContextAutomation,
  type ShareTriggerType,
  type ShareWorkflowScope
} from '#contract/share-workflows.ts';
import type { Query } from '#contract/endpoint.ts';
import { holdsAny, userIdOf } from '../core/access.ts';
import { handle } from '../core/handle.ts';
import { sourceOf } from '../accountant/mail-sources.ts';
import { docTypesOf, listRules, showRule, type RuleRow } from '../accountant/store.ts';
import { listOwnInboxes } from '../email/access.ts';
import { actionsOf, inboxesOf, type RuleRow as MailRuleRow } from '../email/rules/store.ts';
import { listRecipients, scopeOf, triggersOf } from './store.ts';
import { listWorkflows, mayDo, type Call } from './workflows.ts';

type Context = Query<typeof listContextAutomations>;
type Direction = ShareWorkflowScope['invoice_direction'];

const isAboutInvoices = ({ context_type: type }: Context) => /invoice/.test(type);

/** Which of a rule's lists names this context, and what it names there. */
function placeIn(context: Context): {
  triggers: (trigger: string) => boolean;
  key?: keyof ShareWorkflowScope;
} {
  switch (context.context_type) {
    case 'drive_folder':
      return { triggers: (trigger) => trigger === 'file_uploaded', key: 'folder_ids' };
    case 'archive_document_type':
      return { triggers: (trigger) => trigger === 'document_archived', key: 'document_type_ids' };
    case 'invoice_type':
      return { triggers: isInvoiceTrigger, key: 'invoice_types' };
    default:
      return { triggers: isAboutInvoices(context) ? isInvoiceTrigger : () => false };
  }
}

function listSharing(call: Call, context: Context): ContextAutomation[] {
  const { triggers, key } = placeIn(context);
  const wanted = context.invoice_direction;
  return listWorkflows(call).flatMap(({ row, shown }) => {
    const scope = scopeOf(row);
    const named = key ? (scope[key] as string[]) : [];
    const heard = triggersOf(row);
    const fits =
      heard.some(triggers) &&
      (!key || named.length === 0 || named.includes(context.context_id ?? '')) &&
      (!isAboutInvoices(context) ||
        !wanted ||
        !scope.invoice_direction ||
        meets(scope.invoice_direction, wanted));
    if (!fits) return [];
    return [
      {
        id: String(row.id),
        engine: 'share' as const,
        workflow_id: row.id,
        title: row.name,
        is_active: shown.is_active,
        status: shown.is_active ? ('on' as const) : ('paused' as const),
        needs_attention: shown.paused_reason !== '',
        can_manage: shown.can_manage,
        scope: shown.can_manage ? scope : null,
        recipients: shown.can_manage ? listRecipients(call.db, row.id).map(({ name }) => name) : [],
        // Whoever stops it here would stop it elsewhere, too.
        is_broader:
          !heard.every(triggers) ||
          (key !== undefined && named.length !== 1) ||
          (isAboutInvoices(context) && scope.invoice_direction === 'both' && wanted !== 'both')
      }
    ];
  });
}

const meets = (one: Direction, other: Direction) => one === 'both' || other === 'both' || one === other;

/** Of an inbox, for its owner alone. */
function listOnMail(call: Call, context: Context) {
  const inboxes = listOwnInboxes(call);
  if (!inboxes.some(({ id }) => id === context.context_id)) return [];
  return [
    ...listMailRules(call, context),
    ...listFilingRules(call, inboxes.length > 1),
    ...listDeliveries(call, context)
  ];
}

/** They act on the documents in all of their owner's inboxes. */
const listFilingRules = ({ db, company, caller }: Call, isBroader: boolean) =>
  db
    .all<{ id: string; name: string; is_active: number }>(
      `SELECT id, name, is_active FROM smart_inbox_rules
       WHERE company_id = :companyId AND user_id = :userId ORDER BY priority, id`,
      { companyId: company.id, userId: userIdOf(caller) }
    )
    .map((rule): ContextAutomation => ({
      id: rule.id,
      engine: 'smart_inbox',
      workflow_id: null,
      title: rule.name,
      is_active: Boolean(rule.is_active),
      status: rule.is_active ? 'on' : 'paused',
      needs_attention: false,
      can_manage: true,
      scope: null,
      recipients: [],
      is_broader: isBroader
    }));

function listMailRules(call: Call, { context_id: inboxId }: Context): ContextAutomation[] {
  const rules = call.db.all<MailRuleRow>(
    'SELECT * FROM email_rules WHERE company_id = :id ORDER BY priority, id',
    {
      id: call.company.id
    }
  );
  return rules
    .filter((rule) => inboxesOf(rule).length === 0 || inboxesOf(rule).includes(inboxId!))
    .map((rule) => ({
      id: rule.id,
      engine: 'email' as const,
      workflow_id: null,
      title: rule.name,
      is_active: Boolean(rule.is_active),
      status: rule.is_active ? ('on' as const) : ('paused' as const),
      needs_attention: rule.paused_reason !== '',
      can_manage: rule.created_by === userIdOf(call.caller) || call.company.permissions.includes('*'),
      scope: null,
      recipients: actionsOf(rule).flatMap(({ config }) => config.email ?? []),
      is_broader: inboxesOf(rule).length !== 1
    }));
}

const deliveredTypes: Partial<Record<AutomationContextType, string[]>> = {
  sef_invoices: ['purchase_invoice'],
  sales_invoices: ['sales_invoice'],
  despatch: ['despatch_advice'],
  receipt: ['receipt_advice'],
  fiscal_receipts: ['fiscal_receipt']
};

function listDeliveries(call: Call, { context_type: type, context_id: id }: Context): ContextAutomation[] {
  const { db, company } = call;
  const canManage = holdsAny(company.permissions, ['settings-access']);
  const takesFromHere = (rule: RuleRow) => {
    if (type === 'drive_folder') return rule.folder_id === id;
    if (type === 'email_inbox') return sourceOf(db, rule.id)?.inbox_id === id;
    return (
      rule.source_kind === 'business_documents' &&
      docTypesOf(rule).some((taken) => deliveredTypes[type]?.includes(taken))
    );
  };
  return listRules(db, company.id)
    .filter(takesFromHere)
    .map((rule) => showRule(call, rule))
    .map((rule) => ({
      id: rule.id,
      engine: 'accountant_delivery' as const,
      workflow_id: null,
      title: rule.name,
      is_active: rule.is_enabled,
      status: rule.is_enabled ? ('on' as const) : ('paused' as const),
      needs_attention: rule.paused_reason !== '',
      can_manage: canManage,
      scope: null,
      recipients: canManage ? rule.recipients : [],
      is_broader: rule.doc_types.length > 1
    }));
}

/** What could be automated here. */
function listRecipes(call: Call, context: Context): AutomationRecipe[] {
  const { context_type: type, context_id: id = '' } = context;
  const scope = (more: Partial<ShareWorkflowScope>): ShareWorkflowScope => ({
    document_type_ids: [],
    folder_ids: [],
    invoice_types: [],
    ...more
  });
  const share = (key: string, trigger: ShareTriggerType, where: ShareWorkflowScope): AutomationRecipe => ({
    id: key,
    engine: 'share',
    title_key: `contextualAutomations.recipes.${key}`,
    description_key: `contextualAutomations.recipes.${key}Description`,
    available: true,
    can_manage: mayDo(call, { trigger_types: [trigger], scope: where }),
    includes_existing: false,
    preset: { trigger_types: [trigger], scope: where }
  });
  const delivery: AutomationRecipe = {
    id: 'accountant',
    engine: 'accountant_delivery',
    title_key: 'contextualAutomations.recipes.accountant',
    description_key: 'contextualAutomations.recipes.accountantDescription',
    available: true,
    can_manage: holdsAny(call.company.permissions, ['settings-access']),
    includes_existing: false,
    preset: {}
  };
  if (isAboutInvoices(context)) {
    const direction = context.invoice_direction ?? 'both';
    const where = scope({ invoice_direction: direction, invoice_types: type === 'invoice_type' ? [id] : [] });
    const created = direction === 'purchase' ? [] : [share('invoiceCreated', 'invoice_created', where)];
    return [share('invoiceApproved', 'invoice_approved', where), ...created, delivery];
  }
  switch (type) {
    case 'archive_document_type':
      return [share('documentArchived', 'document_archived', scope({ document_type_ids: [id] }))];
    case 'drive_folder':
      return [share('fileUploaded', 'file_uploaded', scope({ folder_ids: [id] })), delivery];
    case 'email_inbox':
      return [
        {
          id: 'mailToDrive',
          engine: 'email',
          title_key: 'contextualAutomations.recipes.mailToDrive',
          description_key: 'contextualAutomations.recipes.mailToDriveDescription',
          available: true,
          can_manage: listOwnInboxes(call).some((inbox) => inbox.id === id),
          includes_existing: false,
          preset: { actions: [{ type: 'save_to_drive', config: {} }], apply_to: 'incoming', inbox_ids: [id] }
        },
        delivery
      ];
    default:
      return [delivery];
  }
}

handle(listContextAutomations, (call) => {
  const { query } = call;
  const automations =
    query.context_type === 'email_inbox'
      ? listOnMail(call, query)
      : [...listSharing(call, query), ...listDeliveries(call, query)];
  return { automations, recipes: listRecipes(call, query) };
});
