/** The wording of printed documents. It follows the document's own language, not that of the person at the screen. */
export type DocumentLanguage = 'sr' | 'en' | 'de' | 'sl';

const sr = {
  invoice: 'Faktura',
  advanceInvoice: 'Avansna faktura',
  creditNote: 'Knjižno odobrenje',
  debitNote: 'Knjižno zaduženje',
  proforma: 'Predračun',
  cancelled: 'STORNIRANO',

  number: 'Broj',
  issued: 'Datum izdavanja',
  issuedAt: 'Mesto izdavanja',
  supplied: 'Datum prometa',
  due: 'Rok plaćanja',
  advancePaid: 'Datum uplate avansa',
  contract: 'Broj ugovora',
  period: 'Za period',
  corrects: 'Odnosi se na',
  despatch: 'Otpremnica',

  seller: 'Prodavac',
  buyer: 'Kupac',
  taxId: 'PIB',
  registrationId: 'Matični broj',
  personalId: 'JMBG',
  publicFundsId: 'JBKJS',

  place: 'R. br.',
  item: 'Naziv',
  code: 'Šifra',
  unit: 'JM',
  quantity: 'Količina',
  price: 'Cena',
  discount: 'Popust',
  net: 'Osnovica',
  tax: 'PDV',
  taxAmount: 'Iznos PDV',
  ordered: 'Traženo',
  delivered: 'Isporučeno',
  taxSummary: 'Rekapitulacija PDV',
  gross: 'Ukupno',

  lines: 'Zbir stavki',
  total: 'Ukupno',
  advance: 'Avans',
  remaining: 'Preostalo:',
  alreadyPaid: 'Već plaćeno',
  rounding: 'Zaokruženje',
  payable: 'Za uplatu',
  received: 'Primljen avans',
  credited: 'Iznos odobrenja',

  /** Between the seller's name and the document, in the mail that brings it. */
  sends: 'vam šalje dokument',
  payment: 'Plaćanje',
  account: 'Račun',
  bank: 'Banka',
  reference: 'Poziv na broj',
  scan: 'IPS QR – skenirajte i platite',
  exemption: 'Osnov za poresko oslobođenje',
  /** What invoices to another country say where nobody has charged tax. */
  exemptions: {
    K: 'Isporuka unutar EU – PDV obračunava kupac',
    G: 'Izvoz, PDV nije obračunat'
  },
  note: 'Napomena',

  issuedBy: 'Izdao',
  receivedBy: 'Primio',
  name: 'Ime i prezime',
  date: 'Datum',
  page: 'Strana',
  /** Units whose usual sign, which is the Serbian one, isn't that of the document's language. */
  units: {} as Partial<Record<string, string>>
};
export type DocumentWords = typeof sr;

const en: DocumentWords = {
  invoice: 'Invoice',
  advanceInvoice: 'Advance invoice',
  creditNote: 'Credit note',
  debitNote: 'Debit note',
  proforma: 'Pro forma invoice',
  cancelled: 'CANCELLED',

  number: 'Number',
  issued: 'Issue date',
  issuedAt: 'Place of issue',
  supplied: 'Date of supply',
  due: 'Due date',
  advancePaid: 'Advance paid on',
  contract: 'Contract no.',
  period: 'Period',
  corrects: 'Refers to',
  despatch: 'Delivery note',

  seller: 'Seller',
  buyer: 'Bill to',
  taxId: 'VAT ID',
  registrationId: 'Registration no.',
  personalId: 'Personal no.',
  publicFundsId: 'Public body no.',

  place: 'No.',
  item: 'Description',
  code: 'Item no.',
  unit: 'Unit',
  quantity: 'Quantity',
  price: 'Price',
  discount: 'Discount',
  net: 'Net',
  tax: 'VAT',
  taxAmount: 'VAT amount',
  ordered: 'Ordered',
  delivered: 'Delivered',
  taxSummary: 'VAT summary',
  gross: 'Total',

  lines: 'Sum of items',
  total: 'Total',
  advance: 'Advance',
  remaining: 'Remaining:',
  alreadyPaid: 'Already paid',
  rounding: 'Rounding',
  payable: 'Amount due',
  received: 'Advance received',
  credited: 'Amount credited',

  sends: 'has sent you',
  payment: 'Payment',
  account: 'Account',
  bank: 'Bank',
  reference: 'Reference',
  scan: 'IPS QR – scan to pay',
  exemption: 'Reason for VAT exemption',
  exemptions: {
    K: 'Intra-Community supply – Reverse charge',
    G: 'Export, VAT not charged'
  },
  note: 'Note',

  issuedBy: 'Issued by',
  receivedBy: 'Received by',
  name: 'Name',
  date: 'Date',
  page: 'Page',
  units: { H87: 'pcs', C62: 'pcs', HUR: 'h', DAY: 'days', MON: 'months', ANN: 'years' }
};

const de: DocumentWords = {
  invoice: 'Rechnung',
  advanceInvoice: 'Anzahlungsrechnung',
  creditNote: 'Gutschrift',
  debitNote: 'Belastungsanzeige',
  proforma: 'Proformarechnung',
  cancelled: 'STORNIERT',

  number: 'Nummer',
  issued: 'Ausstellungsdatum',
  issuedAt: 'Ausstellungsort',
  supplied: 'Leistungsdatum',
  due: 'Zahlbar bis',
  advancePaid: 'Anzahlung vom',
  contract: 'Vertragsnr.',
  period: 'Zeitraum',
  corrects: 'Bezieht sich auf',
  despatch: 'Lieferschein',

  seller: 'Verkäufer',
  buyer: 'Rechnung an',
  taxId: 'USt-IdNr.',
  registrationId: 'Registernummer',
  personalId: 'Personennr.',
  publicFundsId: 'Behördennr.',

  place: 'Nr.',
  item: 'Bezeichnung',
  code: 'Artikelnr.',
  unit: 'Einheit',
  quantity: 'Menge',
  price: 'Preis',
  discount: 'Rabatt',
  net: 'Netto',
  tax: 'USt.',
  taxAmount: 'USt.-Betrag',
  ordered: 'Bestellt',
  delivered: 'Geliefert',
  taxSummary: 'USt.-Übersicht',
  gross: 'Gesamt',

  lines: 'Summe der Positionen',
  total: 'Gesamt',
  advance: 'Anzahlung',
  remaining: 'Verbleibend:',
  alreadyPaid: 'Bereits bezahlt',
  rounding: 'Rundung',
  payable: 'Zahlbetrag',
  received: 'Erhaltene Anzahlung',
  credited: 'Gutschriftbetrag',

  sends: 'sendet Ihnen',
  payment: 'Zahlung',
  account: 'Konto',
  bank: 'Bank',
  reference: 'Verwendungszweck',
  scan: 'IPS-QR – scannen und zahlen',
  exemption: 'Grund der Steuerbefreiung',
  exemptions: {
    K: 'Innergemeinschaftliche Leistung – Steuerschuldnerschaft des Leistungsempfängers',
    G: 'Ausfuhr, keine Umsatzsteuer berechnet'
  },
  note: 'Hinweis',

  issuedBy: 'Ausgestellt von',
  receivedBy: 'Empfangen von',
  name: 'Name',
  date: 'Datum',
  page: 'Seite',
  units: { H87: 'Stk.', C62: 'Stk.', HUR: 'Std.', DAY: 'Tage', MON: 'Monate', ANN: 'Jahre' }
};

const sl: DocumentWords = {
  invoice: 'Račun',
  advanceInvoice: 'Avansni račun',
  creditNote: 'Dobropis',
  debitNote: 'Bremepis',
  proforma: 'Predračun',
  cancelled: 'STORNIRANO',

  number: 'Številka',
  issued: 'Datum izdaje',
  issuedAt: 'Kraj izdaje',
  supplied: 'Datum dobave',
  due: 'Rok plačila',
  advancePaid: 'Datum plačila avansa',
  contract: 'Št. pogodbe',
  period: 'Obdobje',
  corrects: 'Nanaša se na',
  despatch: 'Dobavnica',

  seller: 'Prodajalec',
  buyer: 'Kupec',
  taxId: 'ID za DDV',
  registrationId: 'Matična številka',
  personalId: 'Osebna številka',
  publicFundsId: 'Št. proračunskega uporabnika',

  place: 'Št.',
  item: 'Opis',
  code: 'Šifra',
  unit: 'EM',
  quantity: 'Količina',
  price: 'Cena',
  discount: 'Popust',
  net: 'Osnova',
  tax: 'DDV',
  taxAmount: 'Znesek DDV',
  ordered: 'Naročeno',
  delivered: 'Dobavljeno',
  taxSummary: 'Rekapitulacija DDV',
  gross: 'Skupaj',

  lines: 'Seštevek postavk',
  total: 'Skupaj',
  advance: 'Avans',
  remaining: 'Preostalo:',
  alreadyPaid: 'Že plačano',
  rounding: 'Zaokrožitev',
  payable: 'Za plačilo',
  received: 'Prejeti avans',
  credited: 'Znesek dobropisa',

  sends: 'vam pošilja dokument',
  payment: 'Plačilo',
  account: 'TRR',
  bank: 'Banka',
  reference: 'Sklic',
  scan: 'IPS QR – skenirajte in plačajte',
  exemption: 'Razlog oprostitve DDV',
  exemptions: {
    K: 'Dobava znotraj EU – Obrnjena davčna obveznost',
    G: 'Izvoz, DDV ni obračunan'
  },
  note: 'Opomba',

  issuedBy: 'Izdal',
  receivedBy: 'Prejel',
  name: 'Ime in priimek',
  date: 'Datum',
  page: 'Stran',
  units: { H87: 'kos', C62: 'kos', HUR: 'h', DAY: 'dni', MON: 'mes.', ANN: 'let' }
};

export const documentWords: Record<DocumentLanguage, DocumentWords> = { sr, en, de, sl };

/** Documents for buyers at home are in Serbian unless they say otherwise, those for others in English. */
export function documentLanguage(chosen: string | undefined, isDomestic: boolean): DocumentLanguage {
  const language = (chosen ?? '').trim().toLowerCase().slice(0, 2);
  return Object.hasOwn(documentWords, language) ? (language as DocumentLanguage) : isDomestic ? 'sr' : 'en';
}
