import Type, { type Static, type TSchema } from 'typebox';
import type { StatedTotals } from '#domain/invoice-lines.ts';
import { exchangeStatuses, invoiceStatuses } from '#domain/invoice-status.ts';
import { invoiceTypes, numberingTypes } from '#domain/invoice-types.ts';
import { Bytes, company, endpoint } from './endpoint.ts';
import {
  Day,
  Id,
  Instant,
  LanguageName,
  MailResults,
  MailStatus,
  Money,
  Name,
  nullable,
  OperationId,
  PageNumber
} from './shapes.ts';

/** A text of the form; forms of other kinds leave it out. */
const Text = Type.Optional(Type.String({ maxLength: 2000 }));
const OptionalDay = Type.Optional(Type.Union([Day, Type.Literal('')]));
/** Numbers of lines as a form holds them, typed or computed. */
const Typed = Type.Union([Type.Number(), Type.String({ maxLength: 40 })]);

/** A line as it is written; its amounts follow from it, by `computeLine` of the domain. */
export const NewInvoiceItem = Type.Object({
  sellable_id: Text,
  sifra: Text,
  buyers_item_id: Text,
  name: Type.String({ maxLength: 500 }),
  jm_price: Type.Number(),
  quantity: Type.Number(),
  jm: Type.String({ maxLength: 40 }),
  tax_category: Type.String({ maxLength: 10 }),
  tax: Typed,
  description: Text,
  discount_pct: Type.Optional(Typed),
  allowance_charge_amount: Type.Optional(Typed)
});
export type NewInvoiceItem = Static<typeof NewInvoiceItem>;

export const InvoiceItem = Type.Object({
  ...NewInvoiceItem.properties,
  /** The allowance that was applied, whether it was given as an amount or in percent. */
  discount: Type.Number(),
  total: Type.Number(),
  pdv: Type.Number(),
  total_with_pdv: Type.Number()
});
export type InvoiceItem = Static<typeof InvoiceItem>;

/** What an invoice takes of an advance. Only `id` and `total` are the user's; the service fills in the rest. */
export const AppliedAdvance = Type.Object({
  id: Id,
  total: Typed,
  invoice_number: Text,
  price: Type.Optional(Type.Number()),
  tax_category: Text,
  tax: Type.Optional(Typed),
  /** By the word of an invoice that another program has written. */
  is_told: Type.Optional(Type.Boolean())
});

/** An invoice that a credit or debit note corrects; without id when its number was typed by hand. */
const SourceInvoice = Type.Object({
  id: Type.Optional(Id),
  invoice_number: Type.String({ maxLength: 100 }),
  invoice_date: OptionalDay
});

const SellerText = Name({ maxLength: 1000 });
/** Who issued an invoice, and where he wants to be paid. */
export const Seller = Type.Object({
  name: SellerText,
  pib: SellerText,
  mb: SellerText,
  address: SellerText,
  city: SellerText,
  zip: SellerText,
  country: SellerText,
  email: SellerText,
  account_number: SellerText
});
export type Seller = Static<typeof Seller>;

/**
 * The invoice form's record, domestic and foreign. It is kept as it was sent, fields included that only the form
 * knows, so that the edit forms find everything again.
 */
export const InvoiceForm = Type.Object(
  {
    type: Type.Enum([...numberingTypes]),
    is_foreign: Type.Optional(Type.Boolean()),
    /** A preview while the form is open; the service gives the final number. */
    invoice_number: Text,
    invoice_date: Day,
    promet_date: OptionalDay,
    invoice_due_date: OptionalDay,
    avans_payment_date: OptionalDay,
    currency: Type.String({ pattern: '^[A-Z]{3}$' }),
    bank_account_id: Text,
    invoice_lang: Text,
    payment_means_code: Text,
    nastanak_pdv: Text,
    tax_category: Text,
    tax_exemption_reason: Text,
    /** The article behind the reason in words; foreign invoices only. */
    tax_exemption_basis: Text,
    note: Text,
    client_type: Type.Optional(Type.Enum(['legal', 'individual'])),
    client_firm_name: Type.String({ maxLength: 300 }),
    client_address: Text,
    client_city: Text,
    client_zip: Text,
    client_country: Text,
    client_pib: Text,
    client_mb: Text,
    client_jmbg: Text,
    client_jbkjs: Text,
    client_email: Text,
    posalji_na_crf: Type.Optional(Type.Boolean()),
    broj_ugovora: Text,
    has_avans: Type.Optional(Type.Boolean()),
    applied_advances: Type.Optional(Type.Array(AppliedAdvance, { maxItems: 100 })),
    odobrenje_type: Text,
    source_invoices: Type.Optional(Type.Array(SourceInvoice, { maxItems: 500 })),
    /** The corrected period of a credit or debit note that names no single invoice. */
    period_from: OptionalDay,
    period_to: OptionalDay,
    despatch_advices: Type.Optional(
      Type.Array(Type.Object({ id: Id, number: Text, doc_kind: Type.Enum(['DESPATCH', 'RECEIPT']) }), {
        maxItems: 100
      })
    ),
    /** Percent off the whole invoice; foreign invoices only. */
    average_discount: Type.Optional(Typed),
    /** Computed by the service: with tax, before any advance. */
    total_to_pay: Type.Optional(Typed),
    /** Filled in by the service: as he was when he issued it. */
    seller: Type.Optional(Seller)
  },
  { additionalProperties: true }
);
export type InvoiceForm = Static<typeof InvoiceForm>;

/** What `request_data` holds: the form record and the lines, as the edit forms, the preview and the PDF read them. */
export type InvoiceDraftData = {
  invoice: InvoiceForm;
  items: InvoiceItem[];
  /** Only where another program has written the invoice. */
  stated?: StatedTotals;
};

const InvoiceReference = Type.Object({
  id: Id,
  invoice_number: Type.String(),
  invoice_date: Type.String(),
  amount: Money,
  currency: Type.String(),
  /** The exchange has not yet confirmed the invoice that makes this relation. */
  pending: Type.Boolean()
});

export const AdvanceSummary = Type.Object({
  is_advance: Type.Boolean(),
  /** The advances that this invoice applies, or the invoices that use this advance. */
  references: Type.Array(InvoiceReference),
  applied_count: Type.Integer(),
  /** What the invoice takes of advances; on an advance, the amount that was received. */
  applied_amount: Money,
  used_on_count: Type.Integer(),
  remaining_amount: Money,
  currency: Type.String()
});
export type AdvanceSummary = Static<typeof AdvanceSummary>;

export const InvoiceLink = Type.Object({
  /** Both ends of a relation carry the same word, but for "corrects" and "corrected_by". */
  link_type: Type.Enum(['advance_applied', 'corrects', 'corrected_by', 'despatch_advice']),
  /** "invoice", or the kind of a dispatch advice. */
  doc_kind: Type.Enum(['invoice', 'DESPATCH', 'RECEIPT']),
  id: Id,
  number: Type.String(),
  /** What an advance pays, or a note adds to the invoice that it corrects; a credit note takes off. */
  amount: nullable(Money),
  currency: Type.String(),
  /** Of a note that corrects this invoice: whether it was neither cancelled nor refused. */
  is_valid: Type.Optional(Type.Boolean())
});
export type InvoiceLink = Static<typeof InvoiceLink>;

export const StatusEvent = Type.Object({
  previous_status: Type.String(),
  new_status: Type.String(),
  event_at: Instant,
  created_at: Instant,
  /** Who did it; empty for the exchange and the other company. */
  user_name: Type.String(),
  reason: Type.String()
});
export type StatusEvent = Static<typeof StatusEvent>;

export const DocumentLifecycle = Type.Object({
  status_group: Type.Enum(['draft', 'in_progress', 'needs_action', 'done', 'cancelled']),
  /** What the user should do next: "send" a draft, "decide" on a received invoice, "storno" a rejected one. */
  next_action: Type.Enum(['', 'send', 'decide', 'storno']),
  /** Why the other side refused, in its own words. */
  blocking_reason: Type.String(),
  /** Troubles at the exchange, in its own words. */
  warnings: Type.Array(Type.String()),
  /** Only in the single record; lists leave it empty. */
  events: Type.Array(StatusEvent)
});
export type DocumentLifecycle = Static<typeof DocumentLifecycle>;

export const Invoice = Type.Object({
  id: Id,
  type: Type.Enum([...invoiceTypes]),
  is_foreign: Type.Boolean(),
  sales_type: Type.Enum(['sales', 'purchase']),
  status: Type.Enum([...invoiceStatuses]),
  /** Digits; empty for what the exchange doesn't hold. */
  e_invoice_id: Type.String(),
  e_invoice_status: Type.Enum([...exchangeStatuses]),
  /** Empty while the invoice is a draft. */
  invoice_number: Type.String(),
  invoice_date: Type.String(),
  promet_date: Type.String(),
  invoice_due_date: Type.String(),
  /** The other company: the buyer of a sales invoice, the supplier of a purchase invoice. */
  client_firm_name: Type.String(),
  client_pib: Type.String(),
  client_mb: Type.String(),
  client_country: Type.String(),
  /** What stays to pay after advances, without tax and with it. */
  total_amount: Money,
  total_to_pay: Money,
  currency: Type.String(),
  storno_number: Type.String(),
  expense_category: Type.String(),
  /** Who wrote a sales invoice; who accepted or rejected a purchase invoice. */
  created_by: Type.String(),
  created_at: Instant,
  avans_summary: nullable(AdvanceSummary),
  links: Type.Array(InvoiceLink),
  lifecycle: DocumentLifecycle,
  version: Type.Integer()
});
export type Invoice = Static<typeof Invoice>;

export const InvoiceDetail = Type.Object({
  ...Invoice.properties,
  company_id: Id,
  /** The same events as the lifecycle's. */
  status_history: Type.Array(StatusEvent),
  /** `InvoiceDraftData` as JSON in UTF-8, those bytes in base64: read it with `fromBinary`. */
  request_data: Type.String()
});
export type InvoiceDetail = Static<typeof InvoiceDetail>;

export const invoiceOrders = [
  'invoice_number',
  'invoice_date',
  'invoice_due_date',
  'client_firm_name',
  'client_pib',
  'expense_category',
  'total_to_pay',
  'currency',
  'status',
  'type',
  'created_at'
] as const;
/** Lists show words for what is stored there, and are sorted by them in `language`. */
export const orderedByWords = [
  'expense_category',
  'status'
] as const satisfies (typeof invoiceOrders)[number][];

/** All conditions hold together. */
export const InvoiceSearch = Type.Object({
  sales_type: Type.Enum(['sales', 'purchase']),
  page: Type.Optional(PageNumber),
  per_page: Type.Optional(Type.Integer({ minimum: 1, maximum: 500 })),
  sort_by: Type.Optional(Type.Enum([...invoiceOrders])),
  sort_dir: Type.Optional(Type.Enum(['asc', 'desc'])),
  language: Type.Optional(LanguageName),
  /** Any part of number, name or tax number of the other company, with or without č, ć, š, ž, đ. */
  search: Type.Optional(Type.String({ maxLength: 200 })),
  /** "foreign" for everything with companies abroad, else a type code. */
  type: Type.Optional(Type.Enum(['', 'all', 'foreign', ...invoiceTypes])),
  exclude_foreign: Type.Optional(Type.Boolean()),
  /** Purchase invoices in the company's home currency, or in others. */
  currency_scope: Type.Optional(Type.Enum(['domestic', 'foreign'])),
  /** The name or tax number of the other company. */
  company: Type.Optional(Type.String({ maxLength: 300 })),
  /**
   * Words divided by commas, any of which may apply: the books' ("draft", "sent", "not_sef", "received",
   * "storno", "void") and the exchange's ("Approved"). Beside exchange words "sent" and "received" add nothing.
   */
  status: Type.Optional(Type.String({ maxLength: 300 })),
  date_from: Type.Optional(Day),
  date_to: Type.Optional(Day),
  amount_min: Type.Optional(Type.Number()),
  amount_max: Type.Optional(Type.Number()),
  expense_category: Type.Optional(Type.String({ maxLength: 60 }))
});
export type InvoiceSearch = Static<typeof InvoiceSearch>;

const pageOf = <Row extends TSchema>(row: Row) => ({
  data: Type.Array(row),
  total_items: Type.Integer(),
  page: Type.Integer(),
  total_pages: Type.Integer(),
  has_next: Type.Boolean()
});

const OtherCompany = Type.Object({ name: Type.String(), pib: Type.String() });

/** Each list of counts answers "what if I chose this instead": it leaves its own filter out. */
export const InvoiceSearchResult = Type.Object({
  ...pageOf(Invoice),
  type_counts: Type.Array(Type.Object({ type: Type.Enum([...invoiceTypes]), count: Type.Integer() })),
  /** The exchange's word where an invoice has one, else that of the books. */
  status_counts: Type.Array(Type.Object({ status: Type.String(), count: Type.Integer() })),
  /** The first 50 of the other companies; `searchInvoiceCompanies` finds the rest. */
  companies: Type.Array(OtherCompany),
  /**
   * Over all pages, one entry for each currency. Among other invoices credit notes take off and proformas don't
   * count; drafts and what was cancelled or rejected never do.
   */
  sums: Type.Array(Type.Object({ currency: Type.String(), total_amount: Money, total_to_pay: Money }))
});
export type InvoiceSearchResult = Static<typeof InvoiceSearchResult>;

export const searchInvoices = endpoint('GET', '/company/:companyId/invoices/search', {
  access: company.invoices(),
  query: InvoiceSearch,
  answer: InvoiceSearchResult
});

/** The companies, 50 at most, that a list of invoices can be narrowed to, by a part of name or tax number. */
export const searchInvoiceCompanies = endpoint('GET', '/company/:companyId/invoices/companies', {
  access: company.invoices(),
  query: Type.Pick(InvoiceSearch, ['sales_type', 'search', 'type', 'exclude_foreign', 'currency_scope']),
  answer: Type.Array(OtherCompany)
});

export const getInvoice = endpoint('GET', '/company/invoice/:invoiceId', {
  access: company.invoices(),
  answer: InvoiceDetail
});

const InvoiceToSave = {
  invoice: InvoiceForm,
  items: Type.Array(NewInvoiceItem, { maxItems: 1000 })
};

/**
 * Writes an invoice: a proforma or one for abroad stays in the books, a domestic one goes to the exchange
 * when its buyer is there. A refusal of the exchange (422, EXCHANGE_REFUSED) leaves nothing behind.
 */
export const createInvoice = endpoint('POST', '/company/:companyId/invoices', {
  access: company.invoices(),
  body: Type.Object({
    operation_id: OperationId,
    /** Keeps it as a draft for somebody else to approve; nothing is sent and no number given. */
    for_approval: Type.Optional(Type.Boolean()),
    ...InvoiceToSave
  }),
  answer: InvoiceDetail
});

/** Changes a draft or a proforma. Issued invoices refuse (409, INVOICE_ISSUED). */
export const updateInvoice = endpoint('PUT', '/company/:companyId/invoices/:invoiceId', {
  access: company.invoices(),
  body: Type.Object({ operation_id: Type.Optional(OperationId), version: Type.Integer(), ...InvoiceToSave }),
  answer: InvoiceDetail
});

/** Approves a draft: it gets its number and goes the way of a new invoice. */
export const sendInvoice = endpoint('POST', '/company/:companyId/invoices/:invoiceId/send', {
  access: company.invoices(),
  body: Type.Object({ operation_id: OperationId, version: Type.Optional(Type.Integer()) }),
  answer: InvoiceDetail
});

const Reason = Type.String({ maxLength: 1000, pattern: '\\S' });

/** Cancels an invoice that the exchange holds, and gives its advances back. */
export const stornoInvoice = endpoint('PUT', '/document/invoice/storno', {
  access: company.invoices(),
  body: Type.Object({
    operation_id: Type.Optional(OperationId),
    invoice_id: Id,
    reason: Reason,
    /** The number of the cancelling document. */
    storno_number: Type.String({ maxLength: 100, pattern: '\\S' })
  }),
  answer: InvoiceDetail
});

/** Cancels what never went to the exchange. */
export const voidInvoice = endpoint('POST', '/company/:companyId/invoices/:invoiceId/void', {
  access: company.invoices(),
  body: Type.Object({ operation_id: Type.Optional(OperationId), reason: Reason }),
  answer: InvoiceDetail
});

/** The buyer's word on a received invoice. */
export const decideInvoice = endpoint('POST', '/document/invoice/accept-reject', {
  access: company.invoices(),
  isRepeatable: true,
  body: Type.Object({
    e_invoice_id: Type.Integer(),
    decision: Type.Enum(['accept', 'reject']),
    reason: Type.Optional(Type.String({ maxLength: 1000 }))
  }),
  answer: Type.Object({ message: Type.Optional(Type.String()) })
});

export const InvoiceCertificate = Type.Object({
  subject: Type.String(),
  issuer: Type.String(),
  serial_number: Type.String(),
  valid_from: Instant,
  valid_to: Instant
});
export type InvoiceCertificate = Static<typeof InvoiceCertificate>;

/** Everything about an invoice that the viewer's tabs show, but for the PDF. */
export const InvoiceDocument = Type.Object({
  /** The e-invoice as the exchange holds it, or as it would be sent. */
  xml: Type.String(),
  /** Of the signatures in the XML. */
  certificates: Type.Array(InvoiceCertificate),
  attachments: Type.Array(
    Type.Object({
      id: Id,
      name: Type.String(),
      type: Type.String(),
      size: Type.Integer(),
      /** The PDF that was signed here; it goes when the invoice is changed. */
      is_signed_copy: Type.Boolean()
    })
  ),
  log: Type.Array(StatusEvent)
});
export type InvoiceDocument = Static<typeof InvoiceDocument>;

/** Opening a received invoice tells the sender, through the exchange, that it was seen. */
export const getInvoiceDocument = endpoint('GET', '/company/:companyId/invoices/:invoiceId/document', {
  access: company.invoices(),
  answer: InvoiceDocument
});

export const getInvoicePdf = endpoint('GET', '/company/:companyId/invoices/:invoiceId/document/pdf', {
  access: company.invoices(),
  answer: Bytes
});

/** The signed e-invoice itself, as a file. */
export const downloadInvoiceXml = endpoint('GET', '/company/:companyId/invoices/:invoiceId/document/xml', {
  access: company.invoices(),
  answer: Bytes
});

export const downloadInvoiceAttachment = endpoint(
  'GET',
  '/company/:companyId/invoices/:invoiceId/attachments/:attachmentId',
  { access: company.invoices(), answer: Bytes }
);

/** Keeps the signed PDF of an invoice among its attachments. A new one takes the place of the last. */
export const keepSignedCopy = endpoint('PUT', '/company/:companyId/invoices/:invoiceId/signed-copy', {
  access: company.invoices(),
  files: 1,
  answer: Type.Object({ id: Id })
});

export const mostImportedAtOnce = 100;

/** Brings in e-invoices that were written elsewhere, as their XML files. */
export const importInvoices = endpoint('POST', '/company/:companyId/invoices/import', {
  access: company.invoices(),
  files: mostImportedAtOnce,
  answer: Type.Object({
    imported: Type.Array(Type.Object({ id: Id, invoice_number: Type.String() })),
    refused: Type.Array(
      Type.Object({
        name: Type.String(),
        code: Type.Enum([
          'NOT_AN_INVOICE',
          'KIND_UNKNOWN',
          'OTHER_COMPANY',
          'ALREADY_THERE',
          'INVOICE_INVALID',
          'SUM_CONTRADICTORY'
        ]),
        /** By the list that e-invoices of all countries use, such as "384"; empty for what is none. */
        kind: Type.String()
      })
    )
  })
});

/** Sends an invoice or proforma to people by e-mail, as a PDF. */
export const mailInvoice = endpoint('POST', '/company/:companyId/invoices/:invoiceId/email', {
  access: company.invoices(),
  body: Type.Object({
    operation_id: OperationId,
    recipients: Type.Array(
      Type.Object({ name: Text, email: Type.String({ maxLength: 254, pattern: '^[^\\s@]+@[^\\s@]+$' }) }),
      { minItems: 1, maxItems: 20 }
    ),
    /** With the signed copy that is kept (409, SIGNED_COPY_MISSING). */
    signed_copy: Type.Optional(Type.Boolean())
  }),
  /** "sent" for all together only where each has it. */
  answer: Type.Object({ email_status: MailStatus, recipients: MailResults })
});

/** An advance that a new invoice of the same buyer can use. */
export const OpenAdvance = Type.Object({
  id: Id,
  invoice_number: Type.String(),
  invoice_date: Type.String(),
  currency: Type.String(),
  tax_category: Type.String(),
  tax: Type.String(),
  original_amount: Money,
  used_amount: Money,
  remaining_amount: Money,
  /** Of that, what is no tax. */
  remaining_net: Money
});
export type OpenAdvance = Static<typeof OpenAdvance>;

/** A buyer's advances, newest first, those with a balance before those that are used up. */
export const listBuyerAdvances = endpoint('GET', '/company/:companyId/advances/buyer', {
  access: company.invoices(),
  query: Type.Object({
    client_pib: Text,
    client_jmbg: Text,
    client_firm_name: Text,
    currency: Text
  }),
  answer: Type.Array(OpenAdvance)
});

export const advanceStates = ['open', 'partial', 'used', 'inactive'] as const;
const AdvanceState = Type.Enum([...advanceStates]);

const AdvanceUsage = Type.Object({
  ...InvoiceReference.properties,
  /** Given back, because the invoice that used it was cancelled. */
  released: Type.Boolean()
});

const AdvanceHistoryEntry = Type.Object({
  kind: Type.Enum(['linked', 'released', 'status']),
  /** "legacy_snapshot" and "backfill" are entries from before advances were followed here. */
  source: Type.Enum(['invoice', 'exchange', 'backfill', 'legacy_snapshot']),
  previous_status: Type.String(),
  status: Type.String(),
  event_at: Instant,
  invoice_id: Type.String(),
  invoice_number: Type.String(),
  amount: nullable(Money),
  currency: Type.String()
});

export const TrackedAdvance = Type.Object({
  id: Id,
  invoice_number: Type.String(),
  invoice_date: Type.String(),
  partner_name: Type.String(),
  partner_pib: Type.String(),
  currency: Type.String(),
  original_amount: Money,
  used_amount: Money,
  remaining_amount: Money,
  state: AdvanceState,
  /** Some of it came back from a cancelled invoice. */
  released: Type.Boolean(),
  /** The balance can't be used: the exchange hasn't confirmed the advance, or its buyer has rejected it. */
  restricted: Type.Boolean(),
  usages: Type.Array(AdvanceUsage),
  history: Type.Array(AdvanceHistoryEntry)
});
export type TrackedAdvance = Static<typeof TrackedAdvance>;

const Count = Type.Integer();

/** How far the links between advances and invoices are confirmed by the exchange. */
const AdvanceVerification = Type.Object({
  unresolved: Count,
  failed: Count,
  worker_checked_at: nullable(Instant),
  checked_at: nullable(Instant),
  retry_ready: Count,
  next_retry_at: nullable(Instant),
  unprocessed: Count,
  pending: Count,
  sef_unavailable: Count,
  sef_rate_limited: Count,
  sef_auth: Count,
  sef_config: Count,
  sef_timeout: Count,
  sef_not_ready: Count,
  invalid_document: Count,
  identity_mismatch: Count,
  history_pending_days: Count
});

export const trackAdvances = endpoint('GET', '/company/:companyId/advances', {
  access: company.invoices(),
  query: Type.Object({
    state: Type.Optional(AdvanceState),
    search: Type.Optional(Type.String({ maxLength: 200 })),
    date_from: Type.Optional(Day),
    date_to: Type.Optional(Day),
    page: Type.Optional(PageNumber),
    per_page: Type.Optional(Type.Integer({ minimum: 1, maximum: 200 }))
  }),
  answer: Type.Object({
    ...pageOf(TrackedAdvance),
    /** One for each currency. */
    summary: Type.Array(
      Type.Object({
        currency: Type.String(),
        count: Count,
        total_amount: Money,
        used_amount: Money,
        balance_amount: Money,
        /** Left out of the balance, since it can't be used. */
        inactive_amount: Money
      })
    ),
    state_counts: Type.Partial(Type.Record(AdvanceState, Count)),
    verification: AdvanceVerification
  })
});
