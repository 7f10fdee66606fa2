import { regionPath } from '#core/addresses.ts';

const hub = (query: Record<string, string> = {}) => {
  const search = new URLSearchParams(query).toString();
  return regionPath(`/company/workflows${search && `?${search}`}`);
};

/** The hub and all that opens from it are one page; its query says what is shown. */
export const automationAddresses = {
  list: () => hub(),
  rule: (id: number) => hub({ workflowId: String(id) }),
  newRule: () => hub({ view: 'new' }),
  templates: () => hub({ view: 'templates' }),
  template: (key: string) => hub({ template: key }),
  contacts: () => hub({ view: 'contacts' }),
  /** What one rule has sent, or all of them. */
  sent: (id?: number) => hub({ view: 'sent', ...(id && { rule: String(id) }) }),
  accountant: () => hub({ focus: 'accountant-delivery' }),
  mailRules: () => regionPath('/company/smart-inbox?tab=email-rules'),
  mailRule: (id: string) => regionPath(`/company/smart-inbox?tab=email-rules&rule=${encodeURIComponent(id)}`),
  filingRules: () => regionPath('/company/smart-inbox?tab=rules')
};
