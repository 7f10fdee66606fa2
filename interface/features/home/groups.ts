import type { IconName } from '#components/icons.ts';
import type { ActionGroup, ActionItem } from '#contract/home.ts';
import type { Region } from '#contract/shapes.ts';
import type { PlainMessageKey } from '#core/failures.ts';

type GroupKind = 'fakture' | 'otpremnice';

type GroupLook = {
  kind: GroupKind;
  label: PlainMessageKey;
  icon: IconName;
  numberColumn: PlainMessageKey;
  empty: PlainMessageKey;
  linkLabel: PlainMessageKey;
  /** Written without region. There is no link while the application lacks this page. */
  href: string;
  /** Where the page is of use; absent: everywhere. */
  regions?: Region[];
};

/** Documents that wait for the company, as the home shows them: invoices, and everything about deliveries. */
export type ControlCenterGroup = GroupLook & { count: number; items: ActionItem[] };

const looks: GroupLook[] = [
  {
    kind: 'fakture',
    label: 'dashboard.controlCenter.groups.invoices',
    icon: 'lucide:file-text',
    numberColumn: 'dashboard.controlCenter.table.invoiceNumber',
    empty: 'dashboard.controlCenter.groups.noInvoices',
    linkLabel: 'dashboard.controlCenter.groups.viewAllInvoices',
    href: '/company/invoices/purchases',
    regions: ['rs']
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
  const shown = looks.map((look): ControlCenterGroup => ({ ...look, count: 0, items: [] }));
  for (const group of groups) {
    const target = group && shown.find(({ kind }) => kind === kindOf(group));
    if (!target) continue;
    const { items = [] } = group;
    target.count += group.count || items.length;
    target.items.push(...items);
  }
  return shown;
}

function kindOf({ key = '', label = '', items = [] }: Partial<ActionGroup>): GroupKind {
  const byKey = kindsByKey[key];
  if (byKey) return byKey;
  const firstKind = items[0]?.kind;
  if (firstKind === 'invoice') return 'fakture';
  if (firstKind && deliveryKinds.includes(firstKind)) return 'otpremnice';
  return !/faktur/i.test(label) && /otpremni|prijemni/i.test(label) ? 'otpremnice' : 'fakture';
}
