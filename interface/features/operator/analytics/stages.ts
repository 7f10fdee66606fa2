import type { GuidedOnboarding } from '#contract/admin-analytics.ts';
import type { IconName } from '#components/icons.ts';
import type { PlainMessageKey } from '#core/failures.ts';

/** How far new users come in their first steps. */
export const stages: { key: keyof GuidedOnboarding['totals']; label: PlainMessageKey; icon: IconName }[] = [
  { key: 'registered', label: 'admin.stageRegistered', icon: 'lucide:user-plus' },
  { key: 'companies', label: 'guided.company', icon: 'lucide:building-2' },
  { key: 'configured', label: 'guided.configured', icon: 'lucide:settings-2' },
  { key: 'drafts', label: 'guided.draftSaved', icon: 'lucide:file-pen-line' },
  { key: 'active', label: 'guided.activated', icon: 'lucide:rocket' }
];
