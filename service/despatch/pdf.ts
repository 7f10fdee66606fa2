import { unitSymbol } from '#domain/exchange-units.ts';
import type { InvoiceStyle } from '#domain/invoice-style.ts';
import type { Database } from '../core/database.ts';
import { pdf } from '../core/pdf.ts';
import { findSeller } from '../invoices/seller.ts';
import { findAdvice, readContent, type AdviceRow } from './store.ts';

/** The document on paper, the same for both companies. */
export function drawDespatchPdf(db: Database, row: AdviceRow) {
  const { form, paper, items, note, delivered_on } = readContent(row);
  const seller = findSeller(db, row.company_id);
  if (paper) {
    const company = db.one<{ invoice_style: string | null }>(
      'SELECT invoice_style FROM companies WHERE id = :id',
      {
        id: row.company_id
      }
    );
    const style = company?.invoice_style ? (JSON.parse(company.invoice_style) as InvoiceStyle) : null;
    return pdf.generatePaperOtpremnica({
      data: paper,
      fontFamily: style?.font_family ?? 'roboto',
      seller,
      style
    });
  }
  const own = {
    naziv_firme: seller.name,
    pib: seller.pib,
    maticni_broj: seller.mb,
    adresa: seller.address,
    grad: seller.city,
    postanski_broj: seller.zip
  };
  const partner = { naziv_firme: row.partner_name, pib: row.partner_pib };
  const [issuer, receiver] = row.direction === 'OUT' ? [own, partner] : [partner, own];
  const answered =
    row.doc_kind === 'RECEIPT' && row.answer_id ? findAdvice(db, row.company_id, row.answer_id) : null;
  return pdf.generateDelivery({
    kind: row.doc_kind,
    number: row.number,
    issue_date: row.issue_date,
    issuer: form?.posiljalac ?? issuer,
    partner: form?.primalac ?? receiver,
    items: items.map((item) => ({ ...item, unit: unitSymbol(item.unit) })),
    note,
    answers: answered?.number,
    delivered_on,
    form
  });
}
