import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { InvoiceForm, InvoiceItem } from './invoices.ts';
import { Id, OperationId } from './shapes.ts';

/** A named copy of an issued invoice's buyer and lines, to issue the same again. */
export const InvoiceTemplate = Type.Object({
  id: Id,
  name: Type.String(),
  is_foreign: Type.Boolean(),
  /** The form record of the invoice that it was made from. */
  invoice: InvoiceForm,
  items: Type.Array(InvoiceItem)
});
export type InvoiceTemplate = Static<typeof InvoiceTemplate>;

/** As its card shows it, with its first lines. What it holds comes when an invoice is made of it. */
export const ListedInvoiceTemplate = Type.Object({
  id: Id,
  name: Type.String(),
  is_foreign: Type.Boolean(),
  client_firm_name: Type.String(),
  items: Type.Array(Type.Pick(InvoiceItem, ['name', 'quantity'])),
  item_count: Type.Integer()
});
export type ListedInvoiceTemplate = Static<typeof ListedInvoiceTemplate>;

const Name = Type.String({ maxLength: 200, pattern: '\\S' });

export const listInvoiceTemplates = endpoint('GET', '/company/:companyId/invoice-templates', {
  access: company.invoices(),
  answer: Type.Array(ListedInvoiceTemplate)
});

export const getInvoiceTemplate = endpoint('GET', '/company/:companyId/invoice-templates/:templateId', {
  access: company.invoices(),
  answer: InvoiceTemplate
});

export const addInvoiceTemplate = endpoint('POST', '/company/invoice-template', {
  access: company.invoices(),
  body: Type.Object({
    operation_id: Type.Optional(OperationId),
    company_id: Id,
    name: Name,
    invoice_id: Id
  }),
  answer: InvoiceTemplate
});

export const renameInvoiceTemplate = endpoint('PUT', '/company/invoice-template', {
  access: company.invoices(),
  body: Type.Object({ id: Id, company_id: Id, name: Name }),
  answer: InvoiceTemplate
});

export const deleteInvoiceTemplate = endpoint('POST', '/company/invoice-template/delete', {
  access: company.invoices(),
  body: Type.Object({ id: Id, company_id: Id }),
  answer: Nothing
});
