import {
  emailRuleActionTypes,
  emailRuleFields,
  isValidAction,
  isValidCondition,
  longestPattern,
  longestRuleValue,
  operatorsOf,
  type EmailAutomationRule,
  type EmailRuleAction,
  type EmailRuleCondition,
  type EmailRuleField,
  type EmailRuleForm
} from '#contract/email-rules.ts';

/** As it is typed. */
export type RuleForm = Omit<EmailRuleForm, 'priority'> & { priority: string };
/** For which inboxes the user may set rules. */
export type RuleScope = { manageable_inbox_ids: string[]; may_manage_company: boolean };

export const valueLimit = ({ operator }: EmailRuleCondition) =>
  operator === 'matches_regex' ? longestPattern : longestRuleValue;

/** A condition on another field keeps what fits there. */
export function changeField(condition: EmailRuleCondition, field: EmailRuleField): EmailRuleCondition {
  const operators = operatorsOf(field);
  const operator = operators.includes(condition.operator) ? condition.operator : operators[0]!;
  const isChoice = (one: EmailRuleField) => one === 'has_attachment' || one === 'document_type';
  const first = { has_attachment: 'true', document_type: 'invoice' } as Partial<
    Record<EmailRuleField, string>
  >;
  const value = first[field] ?? (isChoice(condition.field) ? '' : condition.value);
  return { field, operator, value };
}

export const newCondition = (): EmailRuleCondition => ({ field: 'from', operator: 'contains', value: '' });

/** Which messages and what happens: the two steps before the rule gets its name. */
export const hasConditions = ({ conditions }: Pick<RuleForm, 'conditions'>) =>
  conditions.length > 0 && conditions.every(isValidCondition);
export const hasActions = ({ actions }: Pick<RuleForm, 'actions'>) =>
  actions.length > 0 && actions.every(isValidAction);

export const mayWatch = (ids: string[], scope: RuleScope) =>
  scope.may_manage_company || (ids.length > 0 && ids.every((id) => scope.manageable_inbox_ids.includes(id)));

/** A new rule watches all that its maker may: the whole company, or his own inboxes. */
export function formOf(rule: Partial<EmailAutomationRule>, scope: RuleScope): RuleForm {
  const own = scope.may_manage_company ? [] : scope.manageable_inbox_ids;
  return {
    name: rule.name ?? '',
    description: rule.description ?? '',
    conditions: rule.conditions ?? [newCondition()],
    condition_logic: rule.condition_logic === 'any' ? 'any' : 'all',
    actions: rule.actions ?? [],
    apply_to: rule.apply_to === 'outgoing' || rule.apply_to === 'all' ? rule.apply_to : 'incoming',
    inbox_ids: rule.inbox_ids?.length ? rule.inbox_ids : own,
    priority: String(rule.priority || 10),
    // Whoever mends a rule that has stopped by itself wants it to run.
    is_active: Boolean(rule.paused_reason) || (rule.is_active ?? true)
  };
}

export const toSent = (form: RuleForm): EmailRuleForm => ({
  ...form,
  name: form.name.trim(),
  description: form.description.trim(),
  priority: Math.min(1000, Math.max(1, Math.trunc(Number(form.priority)) || 10)),
  actions: form.actions.map(({ type, config }) => ({
    type,
    config: {
      ...config,
      ...(config.email !== undefined && { email: config.email.trim() }),
      ...(config.label !== undefined && { label: config.label.trim() })
    }
  }))
});

// ---- Suggestions of other pages

const draftKey = 'velmora.emailAutomationDraft';

export type RuleSuggestion = Partial<EmailRuleForm> & {
  conditions: EmailRuleCondition[];
  actions: EmailRuleAction[];
  rationale?: string;
  warning?: string;
};

/** Takes a suggestion over from the page that has left it; it is there once. */
export function takeSuggestion(): RuleSuggestion | undefined {
  const text = sessionStorage.getItem(draftKey);
  sessionStorage.removeItem(draftKey);
  return text ? readSuggestion(text) : undefined;
}

type Unknown = Record<string, unknown>;
const isRecord = (value: unknown): value is Unknown => typeof value === 'object' && value !== null;

/** Without lists of conditions and actions it is no rule. What this version doesn't know is left out. */
export function readSuggestion(text: string): RuleSuggestion | undefined {
  let draft: unknown;
  try {
    draft = JSON.parse(text);
  } catch {
    return;
  }
  const suggestion = isRecord(draft) && isRecord(draft.suggestion) ? draft.suggestion : draft;
  if (!isRecord(suggestion)) return;
  const { conditions, actions } = suggestion;
  if (!Array.isArray(conditions) || !Array.isArray(actions)) return;
  return {
    ...suggestion,
    conditions: (conditions as EmailRuleCondition[]).filter(
      (one) => emailRuleFields.includes(one?.field) && operatorsOf(one.field).includes(one.operator)
    ),
    actions: (actions as EmailRuleAction[])
      .filter((one) => emailRuleActionTypes.includes(one?.type))
      .map(({ type, config }) => ({ type, config: isRecord(config) ? config : {} }))
  };
}
