import { regionPath } from '#core/addresses.ts';

export type InvoiceSettingsTab = 'invoice-style' | 'numbering';

export const invoiceSettingsPath = (tab: InvoiceSettingsTab) =>
  regionPath(`/company/settings?tab=invoices&subtab=${tab}`);
