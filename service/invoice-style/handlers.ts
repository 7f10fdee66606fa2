import { changeInvoiceStyle } from '#contract/invoice-style.ts';
import { readPicture } from '../company/logo.ts';
import { findCompany } from '../company/records.ts';
import { handleSlowly } from '../core/handle.ts';

handleSlowly(changeInvoiceStyle, async ({ db, company, body, change }) => {
  const { style, version } = body;
  // One that can't be drawn would keep every document of the company from being printed.
  for (const picture of [style.header_image, style.signature_image, style.stamp_image]) {
    if (picture) await readPicture(Buffer.from(picture.slice(picture.indexOf(',') + 1), 'base64'));
  }
  return change(() => {
    db.updateVersion('companies', company.id, version, { invoice_style: JSON.stringify(style) });
    return findCompany(db, company.id);
  });
});
