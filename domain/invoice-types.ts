/** Kinds of invoices: invoice, advance invoice, credit note, debit note and proforma. */
export const invoiceTypes = ['380', '386', '381', '383', 'p380'] as const;
export type InvoiceType = (typeof invoiceTypes)[number];

/** Kinds that are numbered on their own: those above and, for buyers abroad, invoice and proforma. */
export const numberingTypes = [...invoiceTypes, 'f380', 'fp380'] as const;
export type NumberingType = (typeof numberingTypes)[number];

export function numberingTypeOf(type: InvoiceType, isForeign: boolean): NumberingType {
  if (!isForeign) return type;
  return type === 'p380' ? 'fp380' : 'f380';
}

/** The forms for buyers abroad may name the kind by its numbering. */
export const invoiceTypeOf = (type: NumberingType): InvoiceType =>
  type === 'f380' ? '380' : type === 'fp380' ? 'p380' : type;

export const isProforma = (type: string) => type === 'p380' || type === 'fp380';

/** An advance is paid before its invoice is written, and a credit note gives money back. */
export const asksForPayment = (type: string) => !type.endsWith('386') && !type.endsWith('381');

/** Credit and debit notes say what they correct. */
export const isCorrectionNote = (type: string) => type === '381' || type === '383';

export const takesAdvances = (type: string) => type === '380' || type === 'f380';
