/*
 * Holds the loaded mail rules and offers to switch or delete one. `load` fills `known`; `toggle`
 * then puts the answered rule in its place there, while `remove` loads the list anew. The failure
 * texts are shared with the rule editor.
 */
import {
  deleteEmailRule,
  listEmailRules,
  toggleEmailRule,
  type EmailAutomationRule
} from '#contract/email-rules.ts';
import type { Answer } from '#contract/endpoint.ts';
import { Action } from '#core/action.svelte.ts';
import type { FailureTexts } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';

export const ruleFailures = {
  ACTION_INVALID: 'emailAutomation.notices.actionIncomplete',
  NOT_FOUND: 'emailAutomation.gone',
  PATTERN_INVALID: 'emailAutomation.notices.patternInvalid',
  RULE_SCOPE: 'emailAutomation.notices.scope',
  TARGET_NOT_FOUND: 'emailAutomation.notices.targetGone',
  VERSION_CONFLICT: 'errors.recordChangedMeanwhile'
} satisfies FailureTexts;

/** The rules that act on mail, and for which inboxes the user may set them. */
export class EmailRules {
  /**
   * Raw state notices only a new value, so changes must replace the whole object. It is undefined
   * until the first load has ended.
   */
  known = $state.raw<Answer<typeof listEmailRules>>();

  load = async (signal?: AbortSignal) => {
    const known = await apiClient.call(listEmailRules, { signal });
    // A load that was called off while it ran must not overwrite what is known by now.
    if (!signal?.aborted) this.known = known;
  };

  readonly toggle = new Action<EmailAutomationRule, EmailAutomationRule>({
    label: 'emailAutomation.active',
    icon: 'lucide:zap',
    failed: 'emailAutomation.notChanged',
    failures: ruleFailures,
    success: ({ is_active: isOn }) =>
      translate(isOn ? 'emailAutomation.enabled' : 'emailAutomation.disabled'),
    run: async ({ id, is_active: isOn, version }) => {
      // The version goes along with the change; a `VERSION_CONFLICT` in return has its own text in
      // `ruleFailures`.
      const changed = await apiClient.call(toggleEmailRule, {
        params: { emailRuleId: id },
        body: { is_active: !isOn, version }
      });
      // Read after the answer, so that a list loaded during the request is the one that gets
      // changed.
      const { known } = this;
      if (known) {
        // The answered rule replaces the old one whole, version included, and the next toggle
        // sends that version.
        const rules = known.rules.map((rule) => (rule.id === id ? changed : rule));
        this.known = { ...known, rules };
      }
      return changed;
    }
  });

  readonly remove = new Action<EmailAutomationRule>({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: ({ name }) => ({
      title: translate('emailAutomation.deleteQuestion', { values: { name } }),
      message: translate('emailAutomation.deleteHint'),
      danger: true
    }),
    success: 'emailAutomation.ruleDeleted',
    run: ({ id }) => apiClient.call(deleteEmailRule, { params: { emailRuleId: id } }),
    // Called without a signal, so the answer to this load is taken once it comes.
    refreshes: () => this.load()
  });
}
