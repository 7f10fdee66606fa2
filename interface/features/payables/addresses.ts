import type { PermissionKey } from '#contract/permissions.ts';
import type { IconName } from '#components/icons.ts';
import { regionPath } from '#core/addresses.ts';

const id = encodeURIComponent;

export const payableAddresses = {
  queue: () => regionPath('/company/ap'),
  exceptions: () => regionPath('/company/ap/exceptions'),
  approvals: () => regionPath('/company/ap/approvals'),
  exception: (exceptionId: string) => regionPath(`/company/ap/exceptions/${id(exceptionId)}`),
  payable: (caseId: string) => regionPath(`/company/ap/cases/${id(caseId)}`),
  evidence: (caseId: string) => regionPath(`/company/ap/cases/${id(caseId)}/evidence`)
};

export const apTabs = [
  { key: 'queue', icon: 'lucide:inbox', permission: 'ap-cases-read' },
  { key: 'exceptions', icon: 'lucide:triangle-alert', permission: 'ap-cases-read' },
  { key: 'approvals', icon: 'lucide:badge-check', permission: 'ap-approvals-decide' }
] as const satisfies { key: keyof typeof payableAddresses; icon: IconName; permission: PermissionKey }[];
export type ApTab = (typeof apTabs)[number]['key'];
