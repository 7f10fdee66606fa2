import { v7 as newId } from 'uuid';
import {
  addInvoiceTemplate,
  deleteInvoiceTemplate,
  getInvoiceTemplate,
  listInvoiceTemplates,
  renameInvoiceTemplate,
  type InvoiceTemplate
} from '#contract/invoice-templates.ts';
import type { InvoiceDraftData } from '#contract/invoices.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { findInvoice, readContents } from './store.ts';
import { previewOf } from './tables.ts';

type Row = { id: string; name: string; request_data: string };

handle(listInvoiceTemplates, ({ db, company }) =>
  db
    .all<{ id: string; name: string; preview: string }>(
      'SELECT id, name, preview FROM invoice_templates WHERE company_id = :companyId ORDER BY name, id',
      { companyId: company.id }
    )
    .map(({ id, name, preview }) => ({ id, name, ...(JSON.parse(preview) as ReturnType<typeof previewOf>) }))
);

handle(getInvoiceTemplate, ({ db, company, params }) => findTemplate(db, company.id, params.templateId));

handle(addInvoiceTemplate, ({ db, company, body }) => {
  const { id: invoiceId } = findInvoice(db, company.id, body.invoice_id);
  return findTemplate(db, company.id, keepTemplate(db, company.id, body.name.trim(), invoiceId));
});

export function keepTemplate(db: Database, companyId: string, name: string, invoiceId: string) {
  const id = newId();
  const contents = readContents(db, invoiceId);
  db.insert('invoice_templates', {
    id,
    company_id: companyId,
    name,
    preview: JSON.stringify(previewOf(contents)),
    request_data: JSON.stringify(contents)
  });
  return id;
}

handle(renameInvoiceTemplate, ({ db, company, body }) => {
  const { id } = findTemplate(db, company.id, body.id);
  db.update('invoice_templates', id, { name: body.name.trim() });
  return findTemplate(db, company.id, id);
});

handle(deleteInvoiceTemplate, ({ db, company, body }) => {
  const { id } = findTemplate(db, company.id, body.id);
  db.run('DELETE FROM invoice_templates WHERE id = :id', { id });
});

function findTemplate(db: Database, companyId: string, id: string) {
  const row = db.one<Row>(
    'SELECT id, name, request_data FROM invoice_templates WHERE id = :id AND company_id = :companyId',
    { id, companyId }
  );
  if (!row) throw notFound('This template');
  return toTemplate(row);
}

function toTemplate({ id, name, request_data: data }: Row): InvoiceTemplate {
  const { invoice, items } = JSON.parse(data) as InvoiceDraftData;
  return { id, name, is_foreign: invoice.is_foreign === true, invoice, items };
}
