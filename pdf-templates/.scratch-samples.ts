import type { PrintedInvoice, PrintedItem } from './printed-invoice.ts';
const names = [
  'Čelični lim hladno valjani 2 mm',
  'Kutijasti profil 40 × 40 × 3 mm, dužina 6 m',
  'Usluga sečenja po meri',
  'Prevoz do gradilišta (Đurđevdanska ulica)',
  'Zavrtanj M8 × 40, pocinkovan, pakovanje od 100 komada sa podloškama i maticama',
  'Građevinska mreža Q188',
  'Ugaonik 50 × 50 × 5',
  'Žica paljena 1,2 mm'
];
export const item = (i: number, over: Partial<PrintedItem> = {}): PrintedItem => ({
  name: names[i % names.length]!,
  jm: ['kom', 'm', 'h', 'usl', 'pak', 'm²', 'm', 'kg'][i % 8]!,
  jm_price: [1240, 3890.5, 2400, 18500, 640.25, 2150, 990, 310][i % 8]!,
  quantity: [12, 4, 2.5, 1, 3, 20, 18, 45.75][i % 8]!,
  tax_category: 'S20',
  tax: '20',
  buyers_item_id: i % 3 === 0 ? `ČL-${1000 + i}` : '',
  description: '',
  ...over
});
const seller = {
  name: 'Sava Metali d.o.o.',
  pib: '108734526',
  mb: '21034567',
  address: 'Dunavski kej 14',
  city: 'Beograd',
  zip: '11000',
  country: 'RS',
  email: 'fakture@savametali.rs',
  account_number: '901-0000012450318-62'
};
const base = {
  type: '380',
  invoice_number: '2026-0012',
  invoice_date: '2026-05-28',
  promet_date: '2026-05-27',
  invoice_due_date: '2026-06-12',
  currency: 'RSD',
  client_type: 'legal',
  client_firm_name: 'Građevinsko preduzeće Timok',
  client_address: 'Bulevar kralja Aleksandra 221',
  client_city: 'Zaječar',
  client_zip: '19000',
  client_country: 'RS',
  client_pib: '100948572',
  client_mb: '07654321'
};
export const cases: Record<string, PrintedInvoice> = {
  three: {
    invoice: base,
    items: [item(0), item(1, { discount_pct: 10 }), item(3)],
    seller,
    isDomestic: true,
    author: 'Milica Šarić'
  },
  sixty: {
    invoice: {
      ...base,
      broj_ugovora: 'U-114/2026',
      note: 'Roba ostaje vlasništvo prodavca do potpune isplate. Reklamacije se primaju u roku od osam dana od prijema robe.'
    },
    items: Array.from({ length: 60 }, (_, i) => item(i)),
    seller,
    isDomestic: true,
    author: 'Milica Šarić'
  },
  long: {
    invoice: {
      ...base,
      type: '381',
      client_firm_name:
        'Akcionarsko društvo za proizvodnju, promet i održavanje građevinskih mašina, opreme i rezervnih delova „Đuro Đaković – Šumadija“ Kragujevac – u restrukturiranju',
      client_jbkjs: '10523',
      source_invoices: [{ invoice_number: '2026-0003' }, { invoice_number: '2026-0004' }],
      invoice_number: 'KO-2026-0009-IZMENA'
    },
    items: [
      item(4, {
        name: 'Veoma dugačak naziv usluge koja obuhvata projektovanje, izradu, transport i montažu čelične konstrukcije nadstrešnice, sa svim pratećim materijalom, dokumentacijom i atestima prema ugovoru',
        description: 'Radovi izvedeni u periodu od 1. do 20. maja.\nObračun prema građevinskoj knjizi.',
        jm_price: 12450318.55,
        quantity: 120.125,
        discount_pct: 12.5
      }),
      item(1)
    ],
    seller: {
      ...seller,
      name: 'Sava Metali proizvodnja i trgovina čeličnim proizvodima d.o.o. Beograd–Palilula'
    },
    isDomestic: true
  },
  rates: {
    invoice: {
      ...base,
      applied_advances: [{ invoice_number: 'A-2026-0003', total: 24000, price: 20000, tax: '20' }]
    },
    items: [
      item(0),
      item(2, { tax_category: 'S10', tax: '10' }),
      item(5, { tax_category: 'S', tax: '8' }),
      item(6, { tax_category: 'Z', tax: '0', allowance_charge_amount: 500 })
    ],
    seller,
    isDomestic: true,
    exemptionReason: 'Član 24. stav 1. tačka 2. Zakona o PDV (izvoz dobara)'
  },
  foreign: {
    invoice: {
      ...base,
      type: 'f380',
      is_foreign: true,
      invoice_lang: 'en',
      currency: 'EUR',
      client_firm_name: 'Müller & Söhne Stahlbau GmbH',
      client_address: 'Hafenstraße 22',
      client_city: 'Hamburg',
      client_zip: '20457',
      client_country: 'DE',
      client_pib: 'DE123456789',
      client_mb: '',
      average_discount: 5
    },
    items: [
      item(0, {
        name: 'Cold-rolled steel sheet 2 mm',
        jm: 'pcs',
        jm_price: 12.5,
        tax_category: 'Z',
        tax: '0'
      }),
      item(1, { name: 'Cutting to size', jm: 'hour', jm_price: 45, tax_category: 'Z', tax: '0' })
    ],
    seller,
    account: { iban: 'RS35901000001245031862', swift: 'SAVBRSBG', bank_name: 'Savska banka' },
    isDomestic: false
  },
  eu: {
    invoice: {
      ...base,
      type: 'fp380',
      is_foreign: true,
      invoice_lang: 'de',
      currency: 'EUR',
      invoice_number: 'FP-2026-0004',
      client_firm_name: 'Alpenbau AG',
      client_address: 'Seestrasse 9',
      client_city: 'Zürich',
      client_zip: '8001',
      client_country: 'CH',
      client_pib: 'CHE123456789',
      client_mb: ''
    },
    items: Array.from({ length: 9 }, (_, i) =>
      item(i, {
        tax_category: 'S',
        tax: '22',
        jm_price: 10 + i * 3.3,
        name: ['Beratung und Planung', 'Montage vor Ort', 'Lieferung frei Baustelle'][i % 3]!,
        jm: 'Std.'
      })
    ),
    seller: {
      ...seller,
      name: 'Jadran Inženiring d.o.o.',
      pib: 'SI81234567',
      city: 'Ljubljana',
      zip: '1000',
      country: 'SI',
      address: 'Slovenska cesta 55'
    },
    account: { iban: 'SI56191000000123438', swift: 'DBSISI2X', bank_name: 'Deželna banka' },
    isDomestic: false
  }
};
