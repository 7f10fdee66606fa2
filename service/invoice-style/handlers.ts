import { changeInvoiceStyle } from '#contract/invoice-style.ts';
import { findCompany } from '../company/records.ts';
import { handle } from '../core/handle.ts';

handle(changeInvoiceStyle, ({ db, company, body }) => {
  db.updateVersion('companies', company.id, body.version, { invoice_style: JSON.stringify(body.style) });
  return findCompany(db, company.id);
});
