import type { InvoiceForm } from '#contract/invoices.ts';
import { invoiceTypes, type InvoiceType } from '#domain/invoice-types.ts';
import { currentRegion } from '#core/addresses.ts';
import { localDay } from '#core/format.ts';
import { usualDocumentLanguage } from '../document-language.ts';

type SourceDocument = NonNullable<InvoiceForm['source_invoices']>[number];
type DespatchLink = NonNullable<InvoiceForm['despatch_advices']>[number];

/** What the form holds beside the lines. */
export type DomesticForm = {
  type: InvoiceType;
  invoice_date: string;
  promet_date: string;
  invoice_due_date: string;
  /** When the buyer paid the advance; advance invoices only. */
  avans_payment_date: string;
  currency: string;
  /** Companies abroad choose it; "" is Serbian. */
  invoice_lang: string;
  bank_account_id: string;
  /** When the VAT liability arises: with the delivery (35), the invoice (3) or the payment (432). */
  nastanak_pdv: string;
  tax_exemption_reason: string;
  note: string;

  client_type: 'legal' | 'individual';
  client_firm_name: string;
  client_address: string;
  client_city: string;
  client_zip: string;
  /** "" at home. */
  client_country: string;
  client_pib: string;
  client_mb: string;
  client_jmbg: string;
  /** The number of a buyer who lives on public funds. */
  client_jbkjs: string;
  client_email: string;
  /** Whether the invoice also goes to the central register. */
  posalji_na_crf: boolean;
  broj_ugovora: string;

  has_avans: boolean;
  /** What a credit or debit note corrects: advance invoices, invoices, or a period. */
  odobrenje_type: 'avans' | 'invoices' | 'period';
  /** Whether the company's own invoices are offered. */
  odobrenje_all: boolean;
  odobrenje_docs: SourceDocument[];
  period_from: string;
  period_to: string;
  despatch_advices: DespatchLink[];
};

export const emptyBuyer = {
  client_type: 'legal',
  client_firm_name: '',
  client_address: '',
  client_city: '',
  client_zip: '',
  client_country: '',
  client_pib: '',
  client_mb: '',
  client_jmbg: '',
  client_jbkjs: '',
  client_email: '',
  posalji_na_crf: false,
  broj_ugovora: ''
} as const satisfies Partial<DomesticForm>;

const usualDaysToPay = 15;

export function newDomesticForm(): DomesticForm {
  const now = new Date();
  const due = new Date(now.getFullYear(), now.getMonth(), now.getDate() + usualDaysToPay);
  return {
    type: '380',
    invoice_date: localDay(now),
    promet_date: localDay(now),
    invoice_due_date: localDay(due),
    avans_payment_date: localDay(now),
    currency: '',
    invoice_lang: currentRegion() === 'eu' ? usualDocumentLanguage() : '',
    bank_account_id: '',
    nastanak_pdv: '35',
    tax_exemption_reason: '',
    note: '',
    ...emptyBuyer,
    has_avans: false,
    odobrenje_type: 'invoices',
    odobrenje_all: true,
    odobrenje_docs: [],
    period_from: '',
    period_to: '',
    despatch_advices: []
  };
}

const fieldsOfType: Record<InvoiceType, Partial<DomesticForm>> = {
  '380': {},
  '386': { nastanak_pdv: '432' },
  '381': { has_avans: false },
  '383': { has_avans: false, nastanak_pdv: '3' },
  p380: {}
};

export function applyTypeCode(form: DomesticForm, type: InvoiceType) {
  Object.assign(form, fieldsOfType[type], { type });
}

/** The type that an address names; nothing for one that isn't written in this form. */
export const readInvoiceType = (code: string) => invoiceTypes.find((type) => type === code);
