import { regionPath } from '#core/addresses.ts';
import type { InvoiceType } from '#domain/invoice-types.ts';

export const invoiceAddresses = {
  /** The list that suits the company's region. */
  list: () => regionPath('/company/invoices'),
  foreignList: () => regionPath('/company/strane/invoices'),
  templates: (scope: 'domestic' | 'foreign') =>
    regionPath(`/company/${scope === 'foreign' ? 'strane' : 'domace'}/templates`),
  add: (type: InvoiceType) => regionPath(`/company/invoices/add/${type}`),
  addForeign: ({ kind }: { kind?: 'proforma' } = {}) =>
    regionPath(`/company/invoices/add/foreign${kind ? `?kind=${kind}` : ''}`),
  edit: (id: string) => regionPath(`/company/invoices/edit/${encodeURIComponent(id)}`),
  editForeign: (id: string) => regionPath(`/company/invoices/edit/foreign/${encodeURIComponent(id)}`)
};
