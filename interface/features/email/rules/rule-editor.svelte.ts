/*
 * Keeps a mail rule while it is made or changed in three steps, numbered 0 to 2, and decides when
 * the user may go on and save. The form starts from a rule, a suggestion or defaults. Trying to
 * leave a step records it, and `notice` then tells what is wrong with it for as long as the form
 * is at fault. `save` checks the whole form before it hands a cleaned copy to the writer, and a
 * refusal shows through the same `notice`. The page has to set `inboxes`, without which a lost
 * mailbox goes unnoticed.
 */
import type { EmailInbox } from '#contract/email-inboxes.ts';
import {
  createEmailRule,
  isValidAction,
  isValidCondition,
  listEmailRules,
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
import { OwnChanges } from '#core/own-changes.ts';
import { RecordWriter } from '#core/record-writer.ts';
import { whileSaving } from '#core/savings.svelte.ts';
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

type Start = { scope: RuleScope; rule?: EmailAutomationRule; suggestion?: RuleSuggestion };

/** A rule on its way through three steps. */
export class RuleEditor {
  form = $state() as RuleForm;
  current = $state(0);
  furthest = $state(0);
  isSaving = $state(false);
  /** The step that the user has tried to leave; from then on it says what it lacks. */
  #tried = $state<string>();
  /**
   * Already translated, unlike the faults of the form, which are keys. `notice` shows it only when
   * the tried step has no fault.
   */
  #refusal = $state('');
  tested = $state.raw<Answer<typeof testEmailRule>>();
  /** Those that the rule may watch; none before they are loaded. */
  inboxes = $state.raw<EmailInbox[]>();
  readonly scope: RuleScope;
  readonly suggestion?: RuleSuggestion;

  readonly #writer: RecordWriter<EmailRuleForm, EmailAutomationRule>;
  readonly #changes = new FormChanges(() => this.form);
  /**
   * Set after a save, so that `isChanged` no longer holds the user back.
   */
  #isDone = false;

  constructor({ scope, rule, suggestion }: Start) {
    this.scope = scope;
    this.suggestion = suggestion;
    // A rule goes before a suggestion; with neither, the empty object gets the defaults of
    // `formOf`.
    this.form = formOf(rule ?? suggestion ?? {}, scope);
    // A suggestion opens where it lacks something.
    if (suggestion && hasConditions(this.form)) this.current = hasActions(this.form) ? 2 : 1;
    // An existing rule opens at step 0 with all three within reach. A suggestion without whole
    // actions opens at 1 and reaches no further yet.
    this.furthest = rule ? 2 : this.current;
    this.#writer = new RecordWriter(
      {
        create: (body) => apiClient.call(createEmailRule, { body }),
        update: (emailRuleId, body) => apiClient.call(updateEmailRule, { params: { emailRuleId }, body })
      },
      rule,
      new OwnChanges<RuleForm, EmailAutomationRule>({
        // Looks the rule up in the full list; it is undefined when the rule is no longer there.
        read: async (id) => (await apiClient.call(listEmailRules)).rules.find((known) => known.id === id),
        formOf: (latest) => formOf(latest, scope),
        labels: {
          name: 'emailAutomation.name',
          description: 'emailAutomation.description',
          priority: 'emailAutomation.priority',
          conditions: 'emailAutomation.when',
          actions: 'emailAutomation.then',
          apply_to: 'emailAutomation.applyTo',
          inbox_ids: 'emailAutomation.mailbox'
        },
        // A plain copy instead of the reactive proxy, so later typing doesn't alter it.
        written: () => $state.snapshot(this.form) as RuleForm,
        fill: (latest) => (this.form = latest),
        started: () => this.#changes.start()
      })
    );
    // Has to follow the filling of the form, which `#changes` reads.
    this.#changes.start();
  }

  /**
   * An untouched suggestion counts as a change too: `takeSuggestion` has removed it from the
   * session storage, so leaving would lose it.
   */
  isChanged = () => !this.#isDone && (Boolean(this.suggestion) || this.#changes.exist());

  /** What keeps the user from going on. */
  get notice() {
    // Worked out anew from the form, so the message goes away as soon as the fault is mended.
    const fault = this.#tried && this.#faultOf(this.#tried);
    return fault ? translate(fault) : this.#refusal;
  }

  /**
   * Only actions have a `type`, which tells the two kinds apart. Nothing is marked before the user
   * has tried to go on.
   */
  isFaulty = (one: RuleForm['conditions'][number] | RuleForm['actions'][number]) =>
    Boolean(this.#tried) && !('type' in one ? isValidAction(one) : isValidCondition(one));

  /**
   * What was said about the step before, and a test result that may no longer fit the form, go
   * away with it.
   */
  open = (step: number) => {
    this.current = step;
    this.#tried = undefined;
    this.#refusal = '';
    this.tested = undefined;
  };

  /**
   * Not a mere question: it also records the try, which makes `notice` and `isFaulty` speak up.
   */
  mayContinue = (step: string) => {
    this.#tried = step;
    return !this.#faultOf(step);
  };

  #faultOf(step: string): PlainMessageKey | undefined {
    if (step === 'conditions') return this.#faultOfConditions();
    if (step === 'actions') return this.#faultOfActions();
    // Every other step, such as `review` in `save`, checks the whole rule: conditions first, then
    // actions, and the name last.
    const fault = this.#faultOfConditions() ?? this.#faultOfActions();
    return fault ?? (this.form.name.trim() ? undefined : 'emailAutomation.nameMissing');
  }

  #faultOfConditions(): PlainMessageKey | undefined {
    const { conditions, inbox_ids: ids } = this.form;
    // A rule that was made for a mailbox that is gone must not turn to all others by itself.
    const isLost = ids.length > 0 && this.inboxes?.every(({ id }) => !ids.includes(id));
    // A rule for `gone` is at fault when only `other` is loaded, even for someone who may manage
    // the company. While `inboxes` is undefined, only the scope counts.
    if (isLost || !mayWatch(ids, this.scope)) return 'emailAutomation.notices.scope';
    if (conditions.length === 0) return 'emailAutomation.notices.conditionMissing';
    if (hasConditions(this.form)) return;
    // From here on at least one condition is invalid. An empty value is named first; otherwise the
    // pattern gets the blame.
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
      // Only what picks the messages is sent, so a rule can be tested before it has a name or
      // actions.
      const body = { conditions, condition_logic, apply_to, inbox_ids };
      this.tested = await apiClient.call(testEmailRule, { body });
    }
  });

  /** Answers whether the rule is safe. */
  save = async () => {
    this.#refusal = '';
    // A second call during a save is turned away without another request. A fault in the form also
    // ends here, with `notice` telling which.
    if (this.isSaving || !this.mayContinue('review')) return false;
    this.isSaving = true;
    try {
      await whileSaving(this.#writer.write(toSent($state.snapshot(this.form))));
    } catch (error) {
      // The error goes no further than this: the caller gets `false`, and the form stays as typed
      // for another try.
      this.#refusal = failureReason(error, ruleFailures);
      return false;
    } finally {
      this.isSaving = false;
    }
    // Comes before the return, so that a caller who leaves the page on `true` isn't asked about
    // unsaved changes.
    this.#isDone = true;
    reportSuccess('emailAutomation.ruleSaved');
    return true;
  };
}
