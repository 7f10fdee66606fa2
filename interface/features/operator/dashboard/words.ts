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

/** What did not succeed wasn't "sent", it was "sending". Empty where the title says it. */
function eventDeed({ job, subject, action, outcome }: ActivityEvent) {
  if (job) return translate('admin.givenUp');
  if (saysDeed(subject)) return '';
  return outcome === 'success' ? translateAny(`logActions.${action}`) : translate(`admin.deeds.${action}`);
}

/** Below the title: what was done, and in which area. */
export const eventContext = (event: ActivityEvent) =>
  [eventDeed(event), translate(`admin.areas.${event.category}`)].filter(Boolean).join(' / ');

/** In one line the deed goes first: after its subject it would have to agree with that. */
export const eventLine = (event: ActivityEvent) =>
  [eventDeed(event), eventTitle(event)].filter(Boolean).join(': ');

export const groupSummary = ({ sample_summary: summary, sample_action: action }: ActivityGroup) =>
  summary || action.replaceAll('_', ' ').toLowerCase();
