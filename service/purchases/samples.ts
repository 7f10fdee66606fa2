import type { InvoiceReading } from '#documents/invoices/read-invoice.ts';
import type { PrintedInvoice } from '#pdf-templates/printed-invoice.ts';
import type { InvoiceTemplateId } from '#domain/invoice-style.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayLength, dayOf } from '../core/days.ts';
import { pdf } from '../core/pdf.ts';
import type { Service } from '../core/service.ts';
import { addCandidate, findCandidate, type SourceFile } from './candidates.ts';
import { draftOf } from './draft.ts';
import { importCandidate } from './import.ts';

type Supplier = PrintedInvoice['seller'] & { look: InvoiceTemplateId; language: 'de' | 'en' };
const supplier = (look: InvoiceTemplateId, language: 'de' | 'en', facts: Partial<Supplier>): Supplier => ({
  ...{
    name: '',
    pib: '',
    mb: '',
    address: '',
    city: '',
    zip: '',
    country: '',
    email: '',
    account_number: ''
  },
  ...facts,
  look,
  language
});

const alpina = supplier('minimal', 'de', {
  name: 'Alpina Messtechnik GmbH',
  pib: 'ATU66120947',
  address: 'Industriestraße 5',
  city: 'Graz',
  zip: '8020',
  country: 'AT',
  account_number: 'AT611904300234573201'
});
const brenta = supplier('classic', 'en', {
  name: 'Officine Brenta S.r.l.',
  pib: 'IT04182350287',
  address: 'Via dell’Industria 24',
  city: 'Limena',
  zip: '35010',
  country: 'IT',
  account_number: 'IT60X0542811101000000123456'
});
const linework = supplier('modern', 'en', {
  name: 'Linework Software Ltd',
  pib: 'IE3668997OH',
  address: '70 Harbour Quay',
  city: 'Dublin',
  zip: 'D02',
  country: 'IE'
});

/** Days ago, supplier, number and lines; the last two still wait to be checked. */
type Sample = [
  age: number,
  from: Supplier,
  number: string,
  lines: [name: string, quantity: number, price: number][]
];
const received: Sample[] = [
  [128, brenta, '88/E', [['Gear pump 16 cc', 10, 118.5]]],
  [96, linework, 'LW-20417', [['Drawing software, 8 seats', 1, 96]]],
  [
    61,
    alpina,
    'R-60512',
    [
      ['Drucksensor DS-400', 6, 312],
      ['Kalibrierung', 6, 45]
    ]
  ],
  [
    33,
    brenta,
    '141/E',
    [
      ['Seal kit', 40, 9.2],
      ['Hydraulic valve DN12', 8, 64]
    ]
  ],
  [9, alpina, 'R-60733', [['Drucksensor DS-250', 4, 268]]],
  [4, linework, 'LW-21880', [['Drawing software, 8 seats', 1, 96]]]
];
const waiting = 2;

type Company = Pick<CompanyAccess, 'id' | 'name' | 'pib' | 'region'> & {
  address: string;
  city: string;
  zip: string;
};

/** Invoices of suppliers abroad: some are in the first company's books, and some are on their way there. */
export async function addSampleImports({ db, files }: Service, companyId: string, now: string) {
  const company = db.one<Company>(
    'SELECT id, name, pib, region, address, city, zip FROM companies WHERE id = :companyId',
    { companyId }
  )!;
  const recipient = { name: company.name, taxId: company.pib };
  // The engine that reads PDFs is large, and the service has it in threads.
  const { readInvoiceFile } = await import('#documents/invoices/read-invoice.ts');

  await files.storeDuring(async (store) => {
    for (const [index, sample] of received.entries()) {
      const at = new Date(Date.parse(now) - sample[0] * dayLength).toISOString();
      const bytes = await drawInvoice(company, sample, at);
      const name = `${sample[2].replace('/', '-')}.pdf`;
      const read = await readInvoiceFile({ file: bytes, name, recipient });
      if (!read.isRead) throw new Error(`The sample ${name} can't be read`);
      const file = { name, ...(await store(bytes)) };
      db.transaction(() => {
        const id = addRead(db, file, read.invoice, { companyId, source: 'upload', at });
        if (index >= received.length - waiting) return;
        const candidate = findCandidate(db, companyId, id);
        const invoiceId = importCandidate(db, company, candidate, { at, userName: 'Nikola Đukić' });
        db.update('incoming_invoices', id, { status: 'imported', invoice_id: invoiceId, imported_at: at });
      });
    }
  });
}

/** Puts a document into the import as it stands once a machine has read it. */
export function addRead(
  db: Database,
  file: SourceFile,
  read: InvoiceReading,
  origin: Parameters<typeof addCandidate>[2]
) {
  const company = db.one<Company>('SELECT name, region FROM companies WHERE id = :id', {
    id: origin.companyId
  })!;
  const id = addCandidate(db, file, origin);
  const invoice = JSON.stringify(draftOf(read, company));
  db.update('incoming_invoices', id, { status: 'needs_review', invoice, first_reading: invoice });
  return id;
}

function drawInvoice(company: Company, [, from, number, lines]: Sample, at: string) {
  const { look, language, ...seller } = from;
  return pdf.generateInvoice({
    invoice: {
      type: '380',
      is_foreign: true,
      invoice_number: number,
      invoice_date: dayOf(at),
      invoice_due_date: dayOf(new Date(Date.parse(at) + 30 * dayLength).toISOString()),
      currency: 'EUR',
      invoice_lang: language,
      client_firm_name: company.name,
      client_pib: company.pib,
      client_address: company.address,
      client_city: company.city,
      client_zip: company.zip,
      client_country: 'RS'
    },
    items: lines.map(([name, quantity, price]) => ({
      name,
      quantity,
      jm: language === 'de' ? 'Stk' : 'pcs',
      jm_price: price,
      tax_category: 'Z',
      tax: '0'
    })),
    seller,
    style: { template_id: look },
    isDomestic: false
  });
}
