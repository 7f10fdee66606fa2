import type { Invoice } from '#contract/invoices.ts';
import type { InvoiceType } from '#domain/invoice-types.ts';
import { regionPath } from '#core/addresses.ts';

export const invoiceAddresses = {
  /** The list that suits the company's region. */
  list: () => regionPath('/company/invoices'),
  foreignList: () => regionPath('/company/strane/invoices'),
  templates: (scope: 'domestic' | 'foreign') =>
    regionPath(`/company/${scope === 'foreign' ? 'strane' : 'domace'}/templates`),
  add: (type: InvoiceType) => regionPath(`/company/invoices/add/${type}`),
  addForeign: ({ kind }: { kind?: 'proforma' } = {}) =>
    regionPath(`/company/invoices/add/foreign${kind ? `?kind=${kind}` : ''}`),
  edit: ({ id, is_foreign: isForeign }: Pick<Invoice, 'id' | 'is_foreign'>) =>
    regionPath(`/company/invoices/edit/${isForeign ? 'foreign/' : ''}${encodeURIComponent(id)}`)
};
