import type { LineAmounts, LineInput, StatedTotals } from '#domain/invoice-lines.ts';
import type { Amount } from '#domain/money.ts';
import type { InvoiceStyle } from '#domain/invoice-style.ts';

type Party = { name: string; pib: string; mb: string; address: string; city: string; zip: string };

/** Who issued the document, and where he wants to be paid. */
export type PrintedSeller = Party & { country: string; email: string; account_number: string };

/** What is known of the seller's account beside its number. */
export type PrintedAccount = { iban: string; swift: string; bank_name: string };

export type PrintedItem = LineInput &
  Partial<LineAmounts> & {
    name: string;
    jm: string;
    buyers_item_id?: string;
    description?: string;
  };

/** The form record of an invoice, as far as it is printed. */
type PrintedForm = {
  type: string;
  is_foreign?: boolean;
  invoice_number?: string;
  invoice_date: string;
  promet_date?: string;
  invoice_due_date?: string;
  avans_payment_date?: string;
  currency: string;
  invoice_lang?: string;
  note?: string;
  client_type?: string;
  client_firm_name: string;
  client_address?: string;
  client_city?: string;
  client_zip?: string;
  client_country?: string;
  client_pib?: string;
  client_mb?: string;
  client_jmbg?: string;
  client_jbkjs?: string;
  broj_ugovora?: string;
  applied_advances?: {
    invoice_number?: string;
    total: Amount;
    price?: Amount;
    tax_category?: string;
    tax?: Amount;
  }[];
  source_invoices?: { invoice_number: string; invoice_date?: string }[];
  period_from?: string;
  period_to?: string;
  despatch_advices?: { number?: string }[];
  average_discount?: Amount;
};

export type PrintedInvoice = {
  invoice: PrintedForm;
  items: readonly PrintedItem[];
  /** Then the items have their amounts, too. */
  stated?: StatedTotals;
  seller: PrintedSeller;
  account?: PrintedAccount;
  style?: InvoiceStyle | null;
  /** The seller's logo as a data address. */
  logo?: string;
  /** Whether it follows the rules of the national e-invoice exchange. */
  isDomestic: boolean;
  /** The article of the law that frees it from tax, in words. */
  exemptionReason?: string;
  /** The person who wrote it. */
  author?: string;
  /** It says so, and asks for no money. */
  isCancelled?: boolean;
};
