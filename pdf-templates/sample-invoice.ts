import type { PrintedInvoice } from './printed-invoice.ts';

type Sample = Omit<PrintedInvoice, 'style'>;

const serbian: Sample = {
  isDomestic: true,
  author: 'Jelena Marković',
  seller: {
    name: 'Vaša firma d.o.o.',
    pib: '108734526',
    mb: '21034561',
    address: 'Dunavski kej 14',
    city: 'Beograd',
    zip: '11000',
    country: 'RS',
    email: 'fakture@vasafirma.rs',
    account_number: '901-0000012450318-62'
  },
  invoice: {
    type: '380',
    invoice_number: '2026-0042',
    invoice_date: '2026-05-28',
    promet_date: '2026-05-27',
    invoice_due_date: '2026-06-12',
    currency: 'RSD',
    client_type: 'legal',
    client_firm_name: 'Građevinar Čačak d.o.o.',
    client_address: 'Župana Stracimira 8',
    client_city: 'Čačak',
    client_zip: '32000',
    client_country: 'RS',
    client_pib: '100948572',
    client_mb: '07654326'
  },
  items: [
    { name: 'Čelični lim 2 mm', jm: 'kom', jm_price: 1240, quantity: 12, tax_category: 'S20', tax: '20' },
    {
      name: 'Sečenje i savijanje po meri',
      jm: 'h',
      jm_price: 2400,
      quantity: 3.5,
      tax_category: 'S20',
      tax: '20',
      discount_pct: 10
    },
    { name: 'Prevoz do gradilišta', jm: 'km', jm_price: 95, quantity: 148, tax_category: 'S20', tax: '20' }
  ]
};

const european: Sample = {
  isDomestic: false,
  author: 'Maja Kovač',
  seller: {
    name: 'Your Company d.o.o.',
    pib: 'SI81234567',
    mb: '6123456000',
    address: 'Slovenska cesta 55',
    city: 'Ljubljana',
    zip: '1000',
    country: 'SI',
    email: 'invoices@yourcompany.eu',
    account_number: 'SI56191000000123438'
  },
  account: { iban: 'SI56191000000123438', swift: 'DBSISI2X', bank_name: 'Deželna banka' },
  invoice: {
    type: 'f380',
    is_foreign: true,
    invoice_lang: 'en',
    invoice_number: 'F-2026-0042',
    invoice_date: '2026-05-28',
    promet_date: '2026-05-27',
    invoice_due_date: '2026-06-12',
    currency: 'EUR',
    client_type: 'legal',
    client_firm_name: 'Nordlicht Bau GmbH',
    client_address: 'Hafenstraße 22',
    client_city: 'Hamburg',
    client_zip: '20457',
    client_country: 'DE',
    client_pib: 'DE123456789'
  },
  items: [
    { name: 'Steel sheet, 2 mm', jm: 'pcs', jm_price: 14.5, quantity: 12, tax_category: 'S', tax: '22' },
    {
      name: 'Cutting and bending to size',
      jm: 'h',
      jm_price: 38,
      quantity: 3.5,
      tax_category: 'S',
      tax: '22',
      discount_pct: 10
    },
    { name: 'Delivery to site', jm: 'km', jm_price: 1.2, quantity: 148, tax_category: 'S', tax: '22' }
  ]
};

/** An invoice to look at while choosing its style. */
export const sampleInvoice = (region: 'rs' | 'eu'): Sample => (region === 'rs' ? serbian : european);
