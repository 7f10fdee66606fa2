import type { ActivityEvent, ActivityGroup, AuditCategory } from '#contract/admin-activity.ts';
import type { IconName } from '#components/icons.ts';
import { translate, translateAny } from '#core/language.svelte.ts';
import { saysDeed } from '#domain/audit-deed.ts';

const icons: Partial<Record<AuditCategory, IconName>> = {
  AUTH: 'lucide:log-in',
  DOCUMENT: 'lucide:file-text',
  DRIVE: 'lucide:folder',
  INVOICE: 'lucide:receipt',
  PARTNER: 'lucide:users',
  ARHIVA: 'lucide:archive',
  SELLABLE: 'lucide:package',
  LOCATION: 'lucide:map-pin',
  STORAGE: 'lucide:warehouse',
  COMPANY: 'lucide:building-2',
  USER: 'lucide:user',
  ADMIN: 'lucide:shield',
  SECURITY: 'lucide:lock'
};

export const categoryIcon = (category: AuditCategory): IconName => icons[category] ?? 'lucide:activity';

/** On what something was done, in the words of the company's log: "Faktura 2026-0318". */
export function eventTitle({ job, subject, category, entity_label: name }: ActivityEvent) {
  if (job) return translateAny(job);
  const what = subject ? translateAny(`auditLogs.subjects.${subject}`) : translate(`admin.areas.${category}`);
  return [what, name].filter(Boolean).join(' ');
}

/** What was done, and in which area. What did not succeed wasn't "sent", it was "sending". */
export function eventContext({ job, subject, action, category, outcome }: ActivityEvent) {
  const deed = job
    ? translate('admin.givenUp')
    : outcome === 'success'
      ? translateAny(`logActions.${action}`)
      : translate(`admin.deeds.${action}`);
  return [saysDeed(subject) ? '' : deed, translate(`admin.areas.${category}`)].filter(Boolean).join(' / ');
}

export const groupSummary = ({ sample_summary: summary, sample_action: action }: ActivityGroup) =>
  summary || action.replaceAll('_', ' ').toLowerCase();
