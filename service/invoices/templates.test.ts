import { expect, test } from 'vitest';
import {
  addInvoiceTemplate,
  deleteInvoiceTemplate,
  getInvoiceTemplate,
  listInvoiceTemplates,
  renameInvoiceTemplate
} from '#contract/invoice-templates.ts';
import { searchInvoices } from '#contract/invoices.ts';
import { useService } from '../core/service.double.ts';

const { person } = useService();

test('a template keeps buyer and lines of an invoice under a name', async () => {
  const { call, companyId: company_id } = await person('milica.saric', 'Sava');
  const { data } = await call(searchInvoices, { query: { sales_type: 'sales', type: '380' } });
  const body = { operation_id: 'the same', company_id, name: ' Mesečni servis ', invoice_id: data[0]!.id };
  const template = await call(addInvoiceTemplate, { body });
  expect(template).toMatchObject({
    name: 'Mesečni servis',
    is_foreign: false,
    invoice: { client_firm_name: data[0]!.client_firm_name }
  });
  expect(await call(addInvoiceTemplate, { body })).toEqual(template);
  await call(renameInvoiceTemplate, { body: { company_id, id: template.id, name: 'Servis' } });
  const listed = (await call(listInvoiceTemplates)).find(({ id }) => id === template.id);
  expect(listed).toEqual({
    id: template.id,
    name: 'Servis',
    is_foreign: false,
    client_firm_name: data[0]!.client_firm_name,
    items: template.items.slice(0, 3).map(({ name, quantity }) => ({ name, quantity })),
    item_count: template.items.length
  });
  const params = { templateId: template.id };
  expect(await call(getInvoiceTemplate, { params })).toEqual({ ...template, name: 'Servis' });
  const namesOf = async () => (await call(listInvoiceTemplates)).map(({ name }) => name);
  expect(await namesOf()).toContain('Servis');
  await call(deleteInvoiceTemplate, { body: { company_id, id: template.id } });
  expect(await namesOf()).not.toContain('Servis');
});
