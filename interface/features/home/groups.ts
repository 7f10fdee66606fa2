import type { IconName } from '#components/icons.ts';
import type { ActionGroup } from '#contract/home.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';

type GroupKind = 'fakture' | 'otpremnice';

type GroupLook = {
  kind: GroupKind;
  label: PlainMessageKey;
  icon: IconName;
  numberColumn: PlainMessageKey;
  empty: PlainMessageKey;
  linkLabel: PlainMessageKey;
  /** Written without region. */
  href: string;
};

/** Documents that wait for the company, as the home shows them: invoices, and everything about deliveries. */
export type ControlCenterGroup = GroupLook & Pick<ActionGroup, 'count' | 'items' | 'others'>;

const looks: GroupLook[] = [
  {
    kind: 'fakture',
    label: 'dashboard.controlCenter.groups.invoices',
    icon: 'lucide:file-text',
    numberColumn: 'dashboard.controlCenter.table.invoiceNumber',
    empty: 'dashboard.controlCenter.groups.noInvoices',
    linkLabel: 'dashboard.controlCenter.groups.viewAllInvoices',
    href: '/company/invoices/purchases'
  },
  {
    kind: 'otpremnice',
    label: 'dashboard.controlCenter.groups.deliveryDocuments',
    icon: 'lucide:truck',
    numberColumn: 'dashboard.controlCenter.table.document',
    empty: 'dashboard.controlCenter.groups.noDeliveryDocuments',
    linkLabel: 'dashboard.controlCenter.groups.viewAll',
    href: '/company/otpremnice/OUT'
  }
];

const kindsByKey: Partial<Record<string, GroupKind>> = {
  invoices: 'fakture',
  otpremnice: 'otpremnice',
  prijemnice: 'otpremnice'
};
const deliveryKinds = ['prijemnica', 'eotpremnica', 'despatch', 'receipt', 'DESPATCH', 'RECEIPT'];

/** Both groups are always there, in this order, also with nothing in them. */
export function buildGroups(groups: (Partial<ActionGroup> | null)[]): ControlCenterGroup[] {
  const shown = looks.map((look): ControlCenterGroup => ({ ...look, count: 0, items: [], others: [] }));
  for (const group of groups) {
    const target = group && shown.find(({ kind }) => kind === kindOf(group));
    if (!target) continue;
    const { items = [], others = [] } = group;
    target.count += group.count || items.length;
    target.items.push(...items);
    target.others.push(...others);
  }
  return shown;
}

type Others = ActionGroup['others'][number];

const lists: Record<Others['list'], string> = {
  sales: '/company/invoices',
  sales_abroad: '/company/strane/invoices',
  purchases: '/company/invoices/purchases',
  purchases_abroad: '/company/strane/purchases',
  despatch_out: '/company/otpremnice/OUT',
  despatch_in: '/company/otpremnice/IN',
  receipt_out: '/company/prijemnice/OUT',
  receipt_in: '/company/prijemnice/IN'
};
/** In which they wait for this step. */
const statuses = {
  send: 'draft',
  decide: 'New,Sent,Seen',
  storno: 'Rejected'
} as const;

/** The list that shows what the home has no room for; written without region. */
export const listOfOthers = (others: Others) =>
  'next_action' in others
    ? `${lists[others.list]}?status=${statuses[others.next_action]}`
    : lists[others.list];

export function nameOfOthers(others: Others) {
  const kind = 'next_action' in others ? others.next_action : others.list;
  const name = translate(`dashboard.controlCenter.others.${kind}`);
  return others.list.endsWith('_abroad')
    ? `${name} (${translate('dashboard.controlCenter.others.abroad')})`
    : name;
}

function kindOf({ key = '', label = '', items = [] }: Partial<ActionGroup>): GroupKind {
  const byKey = kindsByKey[key];
  if (byKey) return byKey;
  const firstKind = items[0]?.kind;
  if (firstKind === 'invoice') return 'fakture';
  if (firstKind && deliveryKinds.includes(firstKind)) return 'otpremnice';
  return !/faktur/i.test(label) && /otpremni|prijemni/i.test(label) ? 'otpremnice' : 'fakture';
}
