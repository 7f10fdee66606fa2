/*
 * Describes the console's navigation as data and finds the entry that an address belongs to.
 * sections groups the entries for display, and entryAt searches the same list, so a new entry is
 * found without further work. The number of waiting reports comes from the shared openReports.
 */
import type { IconName } from '#components/icons.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { openReports } from '../reports/open-reports.svelte.ts';

type Entry = {
  label: PlainMessageKey;
  icon: IconName;
  path: string;
  /** How much waits there for an operator. */
  countWaiting?: () => number | undefined;
};

/** The console's navigation, by the work that operators do. A page joins it with a line here. */
export const sections: { label?: PlainMessageKey; entries: Entry[] }[] = [
  { entries: [{ label: 'admin.nav.overview', icon: 'lucide:activity', path: '/admin' }] },
  {
    label: 'admin.nav.support',
    entries: [
      { label: 'admin.nav.companies', icon: 'lucide:building-2', path: '/admin/companies' },
      { label: 'admin.nav.users', icon: 'lucide:users', path: '/admin/users' },
      { label: 'admin.nav.accountants', icon: 'lucide:book-user', path: '/admin/companies/knjigovodje' },
      {
        label: 'admin.nav.reports',
        icon: 'lucide:message-square-warning',
        path: '/admin/reports',
        // A function, since the count changes after this list is built; it is undefined until a
        // first answer has come.
        countWaiting: () => openReports.count
      }
    ]
  },
  {
    label: 'admin.nav.growth',
    entries: [
      { label: 'admin.nav.analytics', icon: 'lucide:chart-column', path: '/admin/analytics' },
      { label: 'admin.nav.devices', icon: 'lucide:monitor-smartphone', path: '/admin/analytics/devices' },
      { label: 'admin.nav.sales', icon: 'lucide:square-kanban', path: '/admin/kanban' }
    ]
  },
  {
    label: 'admin.nav.usage',
    entries: [
      { label: 'admin.nav.ai', icon: 'lucide:sparkles', path: '/admin/ai-usage' },
      { label: 'admin.nav.ocr', icon: 'lucide:scan-text', path: '/admin/ocr-usage' },
      { label: 'admin.nav.api', icon: 'lucide:code-xml', path: '/admin/analytics/api-usage' }
    ]
  },
  {
    label: 'admin.nav.system',
    entries: [
      { label: 'admin.nav.benchmarks', icon: 'lucide:badge-check', path: '/admin/document-intelligence' },
      { label: 'admin.nav.releases', icon: 'lucide:smartphone', path: '/admin/release-policies' },
      { label: 'admin.nav.search', icon: 'lucide:search', path: '/admin/settings/search' }
    ]
  }
];

/** The entry under which an address lies: "/admin/companies/019…" belongs to "/admin/companies". */
export function entryAt(address: string) {
  // The overview matches just its own address, as "/admin/" begins all the others. The added slash
  // keeps "/admin/users" from claiming "/admin/users-old".
  const isAbove = ({ path }: Entry) =>
    address === path || (path !== '/admin' && address.startsWith(`${path}/`));
  // Several entries can lie above one address: "/admin/companies/knjigovodje" fits two, and the
  // longest path wins. flatMap has made a new array, so sorting leaves sections in order. Without
  // a match the result is undefined.
  return sections
    .flatMap(({ entries }) => entries)
    .filter(isAbove)
    .sort((one, other) => other.path.length - one.path.length)[0];
}
