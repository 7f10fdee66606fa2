import type { InvoiceForm } from '#contract/invoices.ts';
import { isProforma } from '#domain/invoice-types.ts';
import { currentRegion } from '#core/addresses.ts';
import { localDay } from '#core/format.ts';
import { usualDocumentLanguage } from '../document-language.ts';

export const foreignBuyerFields = {
  client_type: 'legal' as 'legal' | 'individual',
  client_firm_name: '',
  client_address: '',
  client_city: '',
  client_zip: '',
  client_country: '',
  client_pib: '',
  client_mb: '',
  client_email: ''
};

/** What the form holds beside the lines; it names its kind by the numbering. */
export type ForeignForm = ReturnType<typeof blankForm>;

const blankForm = () => ({
  type: 'f380' as 'f380' | 'fp380',
  invoice_date: '',
  promet_date: '',
  invoice_due_date: '',
  currency: '',
  bank_account_id: '',
  invoice_lang: usualDocumentLanguage(),
  /** By credit transfer. */
  payment_means_code: '30',
  /** The VAT liability arises with the delivery. The code is one of the Serbian tax law. */
  nastanak_pdv: currentRegion() === 'eu' ? '' : '35',
  tax_exemption_reason: '',
  note: '',
  /** Whether advances are deducted; only where a company abroad writes. */
  has_avans: false,
  ...foreignBuyerFields
});

const usualDaysToPay = 30;

export function newForeignForm(type: ForeignForm['type'] = 'f380'): ForeignForm {
  const now = new Date();
  const due = new Date(now.getFullYear(), now.getMonth(), now.getDate() + usualDaysToPay);
  return {
    ...blankForm(),
    type,
    invoice_date: localDay(now),
    promet_date: localDay(now),
    invoice_due_date: localDay(due)
  };
}

/** The form of a stored invoice; what it lacks gets the usual value. */
export function readForeignForm(invoice: InvoiceForm): ForeignForm {
  const form = blankForm();
  const stored = Object.entries(invoice).filter(([field, value]) => field in form && value);
  return {
    ...form,
    ...Object.fromEntries(stored),
    type: isProforma(invoice.type) ? 'fp380' : 'f380'
  };
}
