import type { CompanyData } from '#contract/company.ts';
import type { InvoiceStyle } from '#domain/invoice-style.ts';
import { companyLogo } from '#core/company-logo.ts';
import { coreApi } from '#core/core-api.ts';
import type { PaperNote } from '#pdf-templates/despatch-note.ts';
import type { PrintedInvoice, PrintedSeller } from '#pdf-templates/printed-invoice.ts';
import { pdfBuilder } from '#core/pdf-builder.ts';

const toBlob = (pdf: Uint8Array<ArrayBuffer>) => new Blob([pdf], { type: 'application/pdf' });

/** The company as its documents name it. */
export const companyAsSeller = (company: CompanyData | null): PrintedSeller => ({
  name: company?.name ?? '',
  pib: company?.pib ?? '',
  mb: company?.mb ?? '',
  address: company?.address ?? '',
  city: company?.city ?? '',
  zip: company?.zip ?? '',
  country: company?.country ?? '',
  email: company?.email ?? '',
  account_number: ''
});

/** An invoice that the service doesn't hold, in the company's style. */
export class InvoicePdfBlobBuilder {
  async createInvoiceBlob(data: Omit<PrintedInvoice, 'style'>) {
    const [company, logo] = await Promise.all([coreApi.getCompanyData(), companyLogo.get()]);
    const style = company?.invoice_style as InvoiceStyle | null;
    return toBlob(await pdfBuilder.generateInvoice({ logo: logo || undefined, ...data, style }));
  }
}

/** A dispatch note on paper, in the font of the company's invoices. */
export class PaperOtpremnica {
  async createInvoiceBlob(data: PaperNote) {
    const company = await coreApi.getCompanyData();
    const style = company?.invoice_style as InvoiceStyle | null;
    const fontFamily = style?.font_family ?? 'roboto';
    const seller = companyAsSeller(company);
    return toBlob(await pdfBuilder.generatePaperOtpremnica({ data, fontFamily, seller, style }));
  }
}
