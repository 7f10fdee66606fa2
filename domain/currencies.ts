/** Currencies in which invoices are written, in the order in which forms offer them. */
export const invoiceCurrencies = [
  'RSD',
  'EUR',
  'USD',
  'CHF',
  'GBP',
  'AUD',
  'CAD',
  'RUB',
  'HRK',
  'BAM',
  'MKD',
  'BGN',
  'RON',
  'HUF'
] as const;

export type InvoiceCurrency = (typeof invoiceCurrencies)[number];
