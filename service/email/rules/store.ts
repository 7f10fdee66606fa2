import type { EmailAutomationRule, EmailRuleAction, EmailRuleCondition } from '#contract/email-rules.ts';
import type { Database } from '../../core/database.ts';
import { emit } from '../../core/events.ts';
import { notifyOn } from '../../notifications/notify.ts';
import { mendersOf } from '../../notifications/receivers.ts';
import './tables.ts';

declare module '../../core/events.ts' {
  interface EventMap {
    /** The service has switched a rule off. Its maker should know, where it is for him to mend. */
    'email.rule-paused': { companyId: string; userId: string | null; ruleId: string; name: string };
  }
}

export type RuleRow = {
  id: string;
  company_id: string;
  created_by: string;
  name: string;
  description: string;
  conditions: string;
  condition_logic: 'all' | 'any';
  actions: string;
  apply_to: 'incoming' | 'outgoing' | 'all';
  inbox_ids: string;
  priority: number;
  is_active: number;
  paused_reason: EmailAutomationRule['paused_reason'];
  matches: number;
  last_run_at: string | null;
  version: number;
};

export const conditionsOf = ({ conditions }: RuleRow) => JSON.parse(conditions) as EmailRuleCondition[];
export const actionsOf = ({ actions }: RuleRow) => JSON.parse(actions) as EmailRuleAction[];
export const inboxesOf = ({ inbox_ids: ids }: RuleRow) => JSON.parse(ids) as string[];

export function pauseRule(db: Database, rule: RuleRow, reason: Exclude<RuleRow['paused_reason'], ''>) {
  const paused = db.run(
    `UPDATE email_rules SET is_active = 0, paused_reason = :reason, version = version + 1
     WHERE id = :id AND is_active = 1`,
    { id: rule.id, reason }
  );
  if (!paused) return;
  const { id, company_id: companyId, name } = rule;
  const userId = reason === 'RIGHTS_LOST' || reason === 'INBOX_GIVEN' ? null : rule.created_by;
  emit(db, 'email.rule-paused', { companyId, userId, ruleId: id, name });
}

notifyOn('email.rule-paused', {
  type: 'email_rule_paused',
  title: 'notifications.events.emailRulePaused',
  company: ({ companyId }) => companyId,
  receivers: ({ companyId, userId }, db) => mendersOf(db, companyId, userId),
  groupKey: ({ ruleId }) => `email-rule:${ruleId}`,
  content: ({ name }) => ({ subtitle: name, data: { path: '/company/smart-inbox?tab=email-rules' } })
});
