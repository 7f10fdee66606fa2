import Type, { type Static } from 'typebox';
import { expenseCategories } from '#domain/expense-categories.ts';
import { DocumentInsights } from './drive-search.ts';
import { Bytes, company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, Money, nullable } from './shapes.ts';

/** What a supplier abroad sends: invoices, credit and debit notes, and advance invoices. */
export const incomingTypes = ['380', '381', '383', '386'] as const;

/** Where something stands in the source; shares of its page, from 0 to 1. */
const SourcePlace = Type.Object({
  page: Type.Integer({ minimum: 1 }),
  x: Type.Number(),
  y: Type.Number(),
  w: Type.Number(),
  h: Type.Number()
});
export type SourcePlace = Static<typeof SourcePlace>;

const Share = Type.Number({ minimum: 0, maximum: 1 });

/** How a field was read. Once somebody has looked at it, the machine is no longer in doubt: its confidence is 1. */
const FieldReading = Type.Object({
  confidence: Share,
  /** What it could be instead; empty for nothing. */
  other: Type.String({ maxLength: 300 }),
  place: nullable(SourcePlace)
});
export type FieldReading = Static<typeof FieldReading>;

const Text = Type.String({ maxLength: 500 });
/** Numbers of a line as a form holds them. */
const Typed = Type.Union([Type.Number(), Type.String({ maxLength: 40 })]);

export const IncomingItem = Type.Object(
  {
    name: Text,
    quantity: Typed,
    /** The unit as the supplier writes it. */
    jm: Type.String({ maxLength: 40 }),
    jm_price: Typed,
    /** In percent. */
    discount: Typed,
    tax: Type.String({ maxLength: 40 }),
    tax_category: Type.String({ maxLength: 10 }),
    /** Computed from the rest, without tax, and the tax. */
    total: Type.Number(),
    pdv: Type.Number(),
    reading: Type.Optional(nullable(FieldReading))
  },
  { additionalProperties: true }
);
export type IncomingItem = Static<typeof IncomingItem>;

/** The fields that a machine reads from the source, by which `readings` tells how. */
export const readFields = [
  'type',
  'client_firm_name',
  'client_pib',
  'invoice_number',
  'invoice_date',
  'invoice_due_date',
  'currency',
  'account_number',
  'total_read'
] as const;
export type ReadField = (typeof readFields)[number];

const TaxGroup = Type.Object({
  category: Type.String({ maxLength: 10 }),
  rate: Type.Number(),
  base: Type.Number(),
  tax: Type.Number()
});

const TaxGroups = Type.Array(TaxGroup, { maxItems: 100 });
const SourceTotals = Type.Object({
  groups: TaxGroups,
  total: Type.Number(),
  pdv: Type.Number(),
  total_to_pay: Type.Number(),
  prepaid: Type.Number(),
  payable: Type.Number(),
  /** What the lines came to when they were read. */
  lines: Type.Object({ groups: Type.Optional(TaxGroups), total: Type.Number(), pdv: Type.Number() })
});

/** An invoice as it was read and is reviewed. Texts are empty where nothing was found. */
export const IncomingInvoiceDraft = Type.Object(
  {
    type: Type.Enum([...incomingTypes]),
    client_firm_name: Text,
    /** The supplier's tax number. */
    client_pib: Type.String({ maxLength: 40 }),
    invoice_number: Type.String({ maxLength: 100 }),
    invoice_date: Type.String({ maxLength: 10 }),
    invoice_due_date: Type.String({ maxLength: 10 }),
    currency: Type.String({ maxLength: 10 }),
    /** Where the supplier wants to be paid. */
    account_number: Type.String({ maxLength: 60 }),
    /** What the source itself comes to, with tax. */
    total_read: Type.Union([Money, Type.Literal('')]),
    /** An e-invoice tells its sums itself: see `totalsOfReviewed`. */
    stated: Type.Optional(SourceTotals),
    /** The earlier invoices that it names, and how it is paid, by the codes of the standards. */
    source_invoices: Type.Optional(
      Type.Array(Type.Object({ invoice_number: Type.String({ maxLength: 100 }) }), { maxItems: 500 })
    ),
    payment_means_code: Type.Optional(Type.String({ maxLength: 10 })),
    /** What it has taken of advances, where it tells that by their tax. */
    advances: Type.Optional(
      Type.Array(Type.Object({ number: Type.String({ maxLength: 100 }), ...TaxGroup.properties }), {
        maxItems: 500
      })
    ),
    confidence: Share,
    /** `CandidateWarningCode` values, or words. */
    warnings: Type.Array(Text, { maxItems: 1000 }),
    expense_category: Type.Enum(['', ...expenseCategories]),
    expense_category_confidence: Share,
    expense_category_source: Type.String({ maxLength: 40 }),
    readings: Type.Partial(Type.Record(Type.Enum([...readFields]), FieldReading)),
    items: Type.Array(IncomingItem, { maxItems: 1000 })
  },
  { additionalProperties: true }
);
export type IncomingInvoiceDraft = Static<typeof IncomingInvoiceDraft>;

/** "imported" ones are remembered, so that the same file doesn't come again. */
export const candidateStatuses = ['processing', 'needs_review', 'failed', 'imported'] as const;
export type CandidateStatus = (typeof candidateStatuses)[number];
export const candidateSources = ['upload', 'email', 'peppol'] as const;

/** An invoice on its way from a supplier's document into the books. */
export const IncomingInvoiceCandidate = Type.Object({
  id: Id,
  version: Type.Integer(),
  status: Type.Enum([...candidateStatuses]),
  source: Type.Enum([...candidateSources]),
  file_name: Type.String(),
  created_at: Instant,
  /** Null until it was read. */
  invoice: nullable(IncomingInvoiceDraft),
  extraction_error: Type.String()
});
export type IncomingInvoiceCandidate = Static<typeof IncomingInvoiceCandidate>;

const base = '/company/:companyId/incoming-invoices';
const Version = Type.Object({ version: Type.Integer() });

export const listIncomingCandidates = endpoint('GET', `${base}/candidates`, {
  access: company.invoices(),
  query: Type.Object({
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 200 })),
    /** Statuses divided by commas; without them, all. */
    status: Type.Optional(Type.String({ maxLength: 100 })),
    source: Type.Optional(Type.Enum([...candidateSources]))
  }),
  answer: Type.Object({ candidates: Type.Array(IncomingInvoiceCandidate), total: Type.Integer() })
});

export const getIncomingCandidate = endpoint('GET', `${base}/candidates/:candidateId`, {
  access: company.invoices(),
  answer: IncomingInvoiceCandidate
});

/** Keeps a reviewed invoice. Somebody else's change in between refuses it (409, VERSION_CONFLICT). */
export const saveIncomingCandidate = endpoint('PUT', `${base}/candidates/:candidateId`, {
  access: company.invoices(),
  body: Type.Object({ ...Version.properties, invoice: IncomingInvoiceDraft }),
  answer: IncomingInvoiceCandidate
});

/** Takes a document that is no invoice off the list. What was imported stays (409, CANDIDATE_IMPORTED). */
export const deleteIncomingCandidate = endpoint('DELETE', `${base}/candidates/:candidateId`, {
  access: company.invoices(),
  answer: Nothing
});

/**
 * Puts the invoice into the books, once: asked again, it answers the same invoice. A number that the supplier's invoice
 * has already is refused (409, ALREADY_THERE).
 */
export const importIncomingCandidate = endpoint('POST', `${base}/candidates/:candidateId/import`, {
  access: company.invoices(),
  body: Version,
  answer: Type.Object({ invoice_id: Id, candidate: IncomingInvoiceCandidate })
});

/** The document itself, as browsers can show it. */
export const getIncomingSource = endpoint('GET', `${base}/candidates/:candidateId/source`, {
  access: company.invoices(),
  answer: Bytes
});

/** What a machine reads in the document of an invoice that is in the books already, and came past the exchange. */
export const readInvoiceSource = endpoint('GET', '/company/:companyId/invoices/:invoiceId/reading', {
  access: company.invoices(),
  answer: DocumentInsights
});

const Found = {
  candidates: Type.Array(IncomingInvoiceCandidate),
  /** Documents that wait here already. */
  existing_count: Type.Integer()
};

export const uploadIncomingFiles = endpoint('POST', `${base}/upload`, {
  access: company.invoices(),
  isRepeatable: true,
  files: 100,
  answer: Type.Object({ ...Found, already_imported_count: Type.Integer() })
});

/** A connected mailbox in which invoices may arrive. */
export const InvoiceMailbox = Type.Object({ id: Id, address: Type.String() });
export type InvoiceMailbox = Static<typeof InvoiceMailbox>;

export const listInvoiceMailboxes = endpoint('GET', `${base}/mailboxes`, {
  access: company.invoices(),
  answer: Type.Array(InvoiceMailbox)
});

/** Looks for invoices among the attachments of these mailboxes. */
export const scanIncomingMailboxes = endpoint('POST', `${base}/scan`, {
  access: company.invoices(),
  isRepeatable: true,
  body: Type.Object({
    inbox_ids: Type.Array(Id, { minItems: 1, maxItems: 100 }),
    days_back: Type.Integer({ minimum: 1, maximum: 366 })
  }),
  answer: Type.Object({ ...Found, created_count: Type.Integer() })
});
