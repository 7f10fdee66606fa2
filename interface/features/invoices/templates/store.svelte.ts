import {
  addInvoiceTemplate,
  deleteInvoiceTemplate,
  getInvoiceTemplate,
  listInvoiceTemplates,
  renameInvoiceTemplate,
  type ListedInvoiceTemplate
} from '#contract/invoice-templates.ts';
import { searchInvoices, type Invoice } from '#contract/invoices.ts';
import { currentRegion } from '#core/addresses.ts';
import { CompanyList } from '#core/company-list.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { apiClient } from '#core/http.ts';
import { scopeQuery } from '../list/query.ts';

export type TemplateScope = 'domestic' | 'foreign';
export type Template = ListedInvoiceTemplate & { company_id: string };

/** The invoices that the active company keeps to issue them again. */
export class InvoiceTemplates extends CompanyList<Template> {
  constructor() {
    super(async (companyId, signal) => {
      const templates = await apiClient.call(listInvoiceTemplates, { params: { companyId }, signal });
      return templates.map((template) => ({ ...template, company_id: companyId }));
    }, 'invoiceTemplates.loadingFailed');
  }

  /** A company abroad has one page for all its templates. */
  ofScope = (scope: TemplateScope) =>
    currentRegion() === 'eu'
      ? this.items
      : this.items.filter(({ is_foreign: isForeign }) => isForeign === (scope === 'foreign'));

  /** What is sent again after a lost answer is the same wish, and makes no second template. */
  #wish = { text: '', id: '' };

  async add(name: string, invoice: Invoice) {
    const template = {
      company_id: coreApi.getCompanyID() ?? '',
      name: name.trim(),
      invoice_id: invoice.id
    };
    const text = JSON.stringify(template);
    if (this.#wish.text !== text) this.#wish = { text, id: crypto.randomUUID() };
    await apiClient.call(addInvoiceTemplate, { body: { operation_id: this.#wish.id, ...template } });
    this.#wish = { text: '', id: '' };
    await this.load();
  }

  async rename({ id, company_id }: Template, name: string) {
    await apiClient.call(renameInvoiceTemplate, { body: { id, company_id, name: name.trim() } });
    await this.load();
  }

  async remove(template: Template) {
    const { id, company_id } = template;
    await apiClient.call(deleteInvoiceTemplate, { body: { id, company_id } });
    this.drop(template);
  }
}

export const readTemplate = ({ id: templateId, company_id: companyId }: Template, signal: AbortSignal) =>
  apiClient.call(getInvoiceTemplate, { params: { companyId, templateId }, signal });

/** The newest issued invoices that fit a text. */
export async function findIssuedInvoices(scope: TemplateScope, text: string, signal: AbortSignal) {
  const { data } = await apiClient.call(searchInvoices, {
    query: {
      sales_type: 'sales',
      page: 1,
      per_page: 20,
      sort_by: 'invoice_date',
      sort_dir: 'desc',
      ...(text.trim() ? { search: text.trim() } : {}),
      ...scopeQuery(scope)
    },
    signal
  });
  return data.filter(({ status }) => status !== 'draft');
}
