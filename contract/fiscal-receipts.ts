import Type, { type Static } from 'typebox';
import { Bytes, company, endpoint } from './endpoint.ts';
import { Day, Id, Instant, Money, nullable, seen } from './shapes.ts';

const Currency = Type.String({ minLength: 3, maxLength: 3 });

export const longestWarranty = 30;

/** Whether what was bought is for the business; "" as long as nobody has said so. */
export const receiptPurposes = ['business', 'mixed', 'personal', ''] as const;
const ReceiptPurpose = Type.Enum([...receiptPurposes]);
export type ReceiptPurpose = Static<typeof ReceiptPurpose>;

export const ReceiptPayment = Type.Object({
  /** As the receipt prints it. */
  paymentType: Type.String(),
  amount: Money
});

export const ReceiptItem = Type.Object({
  name: Type.String(),
  vat_label: Type.String(),
  quantity: Type.Number(),
  unit_price: Type.Number(),
  total: Type.Number()
});

/** A receipt as lists show it. */
export const FiscalReceipt = Type.Object({
  id: Id,
  issued_at: Instant,
  vendor_name: Type.String(),
  vendor_tin: Type.String(),
  /** Empty where the receipt names no buyer. */
  buyer_tin: Type.String(),
  /** The buyer exactly as printed. */
  buyer_raw: Type.String(),
  /** The receipt names this company as its buyer. */
  is_valid: Type.Boolean(),
  invoice_number: Type.String(),
  pfr_number: Type.String(),
  cashier: Type.String(),
  location_name: Type.String(),
  address: Type.String(),
  /** What was bought, in the order of the receipt. */
  item_names: Type.Array(Type.String()),
  /** A key of "aiCategories"; empty where nothing tells it. */
  ai_category: Type.String(),
  purpose: ReceiptPurpose,
  note: Type.String(),
  is_warranty: Type.Boolean(),
  warranty_years: nullable(Type.Integer()),
  /** The last day of the warranty; null without its years. */
  warranty_until: nullable(Day),
  /** Negative where money came back. */
  total_amount: Money,
  currency: Currency,
  /** Its text is still being read. */
  is_pending: Type.Boolean()
});
export type FiscalReceipt = Static<typeof FiscalReceipt>;

export const FiscalReceiptDetail = Type.Object({
  ...FiscalReceipt.properties,
  /** Counts the changes of its note. The other marks are set anew with each click. */
  version: Type.Integer(),
  /** The whole receipt as printed; empty where only its code could be read. */
  journal: Type.String(),
  items: Type.Array(ReceiptItem),
  /** False where the items come to another amount than the receipt. */
  adds_up: Type.Boolean(),
  payments: Type.Array(ReceiptPayment),
  /** What the receipt's QR code says; empty where it has none. */
  verification_url: Type.String(),
  /** There is a picture of the receipt. */
  has_picture: Type.Boolean()
});
export type FiscalReceiptDetail = Static<typeof FiscalReceiptDetail>;

export const receiptSorts = ['issued_at', 'vendor_name', 'ai_category', 'total_amount'] as const;

const Period = {
  date_from: Type.Optional(Day),
  /** The first day after the period. */
  date_to: Type.Optional(Day)
};

export const FiscalReceiptListQuery = Type.Object({
  vendor_tin: Type.Optional(Type.String({ maxLength: 40 })),
  category: Type.Optional(Type.String({ maxLength: 60 })),
  warranty_only: Type.Optional(Type.Boolean()),
  /** Only those on which the company is the buyer. */
  valid_only: Type.Optional(Type.Boolean()),
  ...Period,
  /** Words of the seller, the items, the note or the receipt's number. */
  q: Type.Optional(Type.String({ maxLength: 200 })),
  /** One of `receiptSorts`, with "-" before it for the other direction. */
  sort: Type.Optional(Type.String({ pattern: `^-?(${receiptSorts.join('|')})$` })),
  limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 200 })),
  offset: Type.Optional(Type.Integer({ minimum: 0, maximum: 1_000_000_000 }))
});
export type FiscalReceiptListQuery = Static<typeof FiscalReceiptListQuery>;

const Sum = Type.Object({ currency: Currency, amount: Money });

export const listFiscalReceipts = endpoint('GET', '/fiscal-receipts', {
  access: company.invoices(),
  query: FiscalReceiptListQuery,
  answer: Type.Object({
    data: Type.Object({
      receipts: Type.Array(FiscalReceipt),
      total: Type.Integer(),
      /** Of all that match. */
      sums: Type.Array(Sum)
    })
  })
});

export const FiscalVendorOption = Type.Object({
  vendor_name: Type.String(),
  vendor_tin: Type.String(),
  count: Type.Integer()
});
export type FiscalVendorOption = Static<typeof FiscalVendorOption>;

/** What the filters can choose from: the sellers of all receipts, and the categories that receipts have. */
export const listFiscalVendors = endpoint('GET', '/fiscal-receipts/vendors', {
  access: company.invoices(),
  answer: Type.Object({ vendors: Type.Array(FiscalVendorOption), categories: Type.Array(Type.String()) })
});

export const WarrantySummary = Type.Object({
  active: Type.Integer(),
  expiring_7: Type.Integer(),
  /** Those within 7 days included. */
  expiring_30: Type.Integer()
});
export type WarrantySummary = Static<typeof WarrantySummary>;

export const warrantyGroups = ['expiring_7', 'expiring_30', 'active', 'recently_expired'] as const;
export type WarrantyGroup = (typeof warrantyGroups)[number];
const WarrantyGroup = Type.Enum([...warrantyGroups]);
/** The first of a group, and how many it has altogether. */
const Warranties = Type.Object({ count: Type.Integer(), receipts: Type.Array(FiscalReceipt) });

/** Receipts that are marked and have their years, by how soon the warranty ends. */
export const listWarranties = endpoint('GET', '/fiscal-receipts/warranties', {
  access: company.invoices(),
  answer: Type.Object({
    summary: WarrantySummary,
    groups: Type.Object({
      expiring_7: Warranties,
      expiring_30: Warranties,
      active: Warranties,
      recently_expired: Warranties
    })
  })
});

/** More of one group, after as many as are known already. */
export const listMoreWarranties = endpoint('GET', '/fiscal-receipts/warranties/more', {
  access: company.invoices(),
  query: Type.Object({ group: WarrantyGroup, offset: Type.Integer({ minimum: 0, maximum: 1_000_000_000 }) }),
  answer: Warranties
});

export const DeductibleSplit = Type.Object({
  business: Money,
  personal: Money,
  mixed: Money,
  unclassified: Money
});

/** What receipts of one currency come to. */
export const FiscalSpendingSummary = Type.Object({
  currency: Currency,
  count: Type.Integer(),
  by_deductible: DeductibleSplit,
  /** The most expensive ones first, also below. */
  by_vendor: Type.Array(Type.Object({ vendor_name: Type.String(), gross: Money })),
  by_category: Type.Array(Type.Object({ category: Type.String(), gross: Money }))
});
export type FiscalSpendingSummary = Static<typeof FiscalSpendingSummary>;

export const summariseFiscalReceipts = endpoint('GET', '/fiscal-receipts/summary', {
  access: company.invoices(),
  query: Type.Object({ ...Period, currency: Type.Optional(Currency) }),
  answer: FiscalSpendingSummary
});

export const getFiscalReceipt = endpoint('GET', '/fiscal-receipts/:receiptId', {
  access: company.invoices(),
  answer: FiscalReceiptDetail
});

/** The photo or scan that was added, as JPEG. */
export const getReceiptPicture = endpoint('GET', '/fiscal-receipts/:receiptId/picture', {
  access: company.invoices(),
  answer: Bytes
});

/** Without years the receipt is marked, but has no day on which its warranty ends. */
export const setFiscalReceiptWarranty = endpoint('PUT', '/fiscal-receipts/:receiptId/warranty', {
  access: company.invoices(),
  body: Type.Object({
    is_warranty: Type.Boolean(),
    warranty_years: nullable(Type.Integer({ minimum: 1, maximum: longestWarranty }))
  }),
  answer: FiscalReceiptDetail
});

export const setFiscalReceiptNote = endpoint('PUT', '/fiscal-receipts/:receiptId/note', {
  access: company.invoices(),
  body: Type.Object({ note: Type.String({ maxLength: 2000 }), ...seen }),
  answer: FiscalReceiptDetail
});

export const setFiscalReceiptPurpose = endpoint('PUT', '/fiscal-receipts/:receiptId/purpose', {
  access: company.invoices(),
  body: Type.Object({ purpose: ReceiptPurpose }),
  answer: FiscalReceiptDetail
});

/** What a receipt can come as; the service looks at the content, not at the name. */
export const receiptFileTypes = '.pdf,.jpg,.jpeg,.png,.webp,.heic,.heif,.txt,.json';
export const largestReceiptFile = 25 * 1024 * 1024;

/**
 * One file in the field "file". A receipt that is known already stays as it is. Refused with RECEIPT_UNREADABLE,
 * FILE_TOO_LARGE, FILE_ENCRYPTED or NOT_FISCAL, such as a proforma.
 */
export const uploadFiscalReceipt = endpoint('POST', '/fiscal-receipts/upload', {
  access: company.invoices('archive-document'),
  isRepeatable: true,
  files: 1,
  answer: Type.Object({ receipt: FiscalReceiptDetail, is_new: Type.Boolean() })
});
