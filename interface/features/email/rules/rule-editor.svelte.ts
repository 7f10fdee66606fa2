import {
  createEmailRule,
  isValidAction,
  isValidCondition,
  testEmailRule,
  updateEmailRule,
  type EmailAutomationRule,
  type EmailRuleForm
} from '#contract/email-rules.ts';
import type { Answer } from '#contract/endpoint.ts';
import { Action } from '#core/action.svelte.ts';
import { failureReason, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { RecordWriter } from '#core/record-writer.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { ruleFailures } from './email-rules.svelte.ts';
import {
  formOf,
  hasActions,
  hasConditions,
  mayWatch,
  toSent,
  type RuleForm,
  type RuleScope,
  type RuleSuggestion
} from './rule-form.ts';

export type RuleStep = 'conditions' | 'actions' | 'review';

type Start = { scope: RuleScope; rule?: EmailAutomationRule; suggestion?: RuleSuggestion };

/** A rule on its way through three steps. */
export class RuleEditor {
  form = $state() as RuleForm;
  current = $state(0);
  furthest = $state(0);
  isSaving = $state(false);
  /** What keeps the user from going on. */
  notice = $state('');
  tested = $state.raw<Answer<typeof testEmailRule>>();
  readonly scope: RuleScope;
  readonly suggestion?: RuleSuggestion;

  readonly #writer: RecordWriter<EmailRuleForm, EmailAutomationRule>;
  readonly #changes = new FormChanges(() => this.form);
  #isDone = false;

  constructor({ scope, rule, suggestion }: Start) {
    this.scope = scope;
    this.suggestion = suggestion;
    this.form = formOf(rule ?? suggestion ?? {}, scope);
    // A suggestion opens where it lacks something.
    if (suggestion && hasConditions(this.form)) this.current = hasActions(this.form) ? 2 : 1;
    this.furthest = rule ? 2 : this.current;
    this.#writer = new RecordWriter(
      {
        create: (body) => apiClient.call(createEmailRule, { body }),
        update: (emailRuleId, body) => apiClient.call(updateEmailRule, { params: { emailRuleId }, body })
      },
      rule
    );
    this.#changes.start();
  }

  isChanged = () => !this.#isDone && (Boolean(this.suggestion) || this.#changes.exist());

  /** Marked once the user has tried to go on. */
  isFaulty = (one: RuleForm['conditions'][number] | RuleForm['actions'][number]) =>
    Boolean(this.notice) && !('type' in one ? isValidAction(one) : isValidCondition(one));

  mayContinue = (step: string) => {
    const fault = step === 'conditions' ? this.#faultOfConditions() : this.#faultOfActions();
    this.notice = fault ? translate(fault) : '';
    return !fault;
  };

  #faultOfConditions(): PlainMessageKey | undefined {
    const { conditions, inbox_ids: ids } = this.form;
    if (!mayWatch(ids, this.scope)) return 'emailAutomation.notices.scope';
    if (conditions.length === 0) return 'emailAutomation.notices.conditionMissing';
    if (hasConditions(this.form)) return;
    return conditions.some(({ value }) => !value.trim())
      ? 'emailAutomation.notices.valueMissing'
      : 'emailAutomation.notices.patternInvalid';
  }

  #faultOfActions(): PlainMessageKey | undefined {
    if (this.form.actions.length === 0) return 'emailAutomation.notices.actionMissing';
    if (!hasActions(this.form)) return 'emailAutomation.notices.actionIncomplete';
  }

  readonly test = new Action({
    label: 'emailAutomation.test',
    icon: 'lucide:flask-conical',
    failed: 'emailAutomation.testFailed',
    failures: ruleFailures,
    run: async () => {
      const { conditions, condition_logic, apply_to, inbox_ids } = toSent($state.snapshot(this.form));
      const body = { conditions, condition_logic, apply_to, inbox_ids };
      this.tested = await apiClient.call(testEmailRule, { body });
    }
  });

  /** Answers whether the rule is safe. */
  save = async () => {
    const fault =
      this.#faultOfConditions() ??
      this.#faultOfActions() ??
      (this.form.name.trim() ? undefined : 'emailAutomation.nameMissing');
    this.notice = fault ? translate(fault) : '';
    if (fault || this.isSaving) return false;
    this.isSaving = true;
    try {
      await this.#writer.write(toSent($state.snapshot(this.form)));
    } catch (error) {
      this.notice = failureReason(error, ruleFailures);
      return false;
    } finally {
      this.isSaving = false;
    }
    this.#isDone = true;
    reportSuccess('emailAutomation.ruleSaved');
    return true;
  };
}
