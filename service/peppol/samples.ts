/*
 * Gives the sample foreign company a past on the Peppol network: a connection of its own, some
 * invoices sent and two purchases received. It uses the same functions as live sending for XML,
 * document rows and delivery, but passes in earlier dates. The connection has to come first,
 * because both halves need the participant it yields. For each document the file is stored first,
 * and the rows that refer to it follow in one transaction.
 */
import type { NewInvoiceItem, Seller } from '#contract/invoices.ts';
import { toCents } from '#domain/money.ts';
import type { Participant } from '#domain/peppol.ts';
import { dayLength, dayOf } from '../core/days.ts';
import type { Service } from '../core/service.ts';
import { prepareInvoice } from '../invoices/prepare.ts';
import type { InvoiceRow } from '../invoices/store.ts';
import { writeInvoiceXml } from '../invoices/write-xml.ts';
import { addRead } from '../purchases/samples.ts';
import { sampleForeigner } from '../registers/entries.ts';
import { deliver, keepMessage } from './access-point.ts';
import { fileNameOf, holdForReview } from './arrivals.ts';
import { activate, configure, findSender, listOwn, noteReach } from './connection.ts';
import { addSent, noteDelivery, writeXml } from './sending.ts';
import { addDocument } from './store.ts';

/** In which list the numbers of the company's buyers stand. */
const buyers: Record<string, string> = {
  'Karawanken Stahlbau GmbH': '9914',
  'Učka Brodoservis d.o.o.': '9934',
  'Celovška Elektro d.o.o.': '9949'
};
/** The latest invoices are still to be sent. */
const [sentCount, unsentCount] = [5, 3];

const unknown = { mb: '', email: '' };
/**
 * `age` counts days back from `now`, and `scheme` together with the seller's `pib` makes the
 * sender's participant. At a tax of '0' the totals are 4 × 312 = 1248 and 25 × 74.2 = 1855.
 */
const purchases: { age: number; number: string; scheme: string; seller: Seller; item: NewInvoiceItem }[] = [
  {
    age: 16,
    number: '2026-1184',
    scheme: '9914',
    seller: {
      ...unknown,
      name: 'Alpina Messtechnik GmbH',
      pib: 'ATU66120947',
      address: 'Industriestraße 5',
      city: 'Graz',
      zip: '8020',
      country: 'AT',
      account_number: 'AT611904300234573201'
    },
    item: {
      name: 'Druckmessumformer DM 40',
      jm_price: 312,
      quantity: 4,
      jm: 'Stk',
      tax_category: 'Z',
      tax: '0'
    }
  },
  {
    age: 2,
    number: 'FE/2207',
    scheme: '0211',
    seller: {
      ...unknown,
      name: 'Officine Brenta S.r.l.',
      pib: 'IT04182350287',
      address: 'Via dell’Industria 24',
      city: 'Limena',
      zip: '35010',
      country: 'IT',
      account_number: 'IT60X0542811101000000123456'
    },
    item: { name: 'Corpo valvola CV-18', jm_price: 74.2, quantity: 25, jm: 'pz', tax_category: 'Z', tax: '0' }
  }
];

/** A company abroad that sends and gets its invoices over the network. */
export async function addSamplePeppol(service: Service, now: string) {
  const { db } = service;
  // The sample company must already exist, otherwise taking the id from a missing row throws.
  const { id: companyId } = db.one<{ id: string }>('SELECT id FROM companies WHERE pib = :pib', {
    pib: sampleForeigner.tax_identifier
  })!;
  // Both steps or neither. The order matters, since a company without a configured number can't be
  // activated.
  db.transaction(() => {
    configure(db, companyId, listOwn(db, companyId)[0]!);
    activate(db, companyId);
  });
  // Read only after activation, as this is the participant that the sending job asks for too.
  const own = findSender(db, companyId)!;
  await addSales(service, companyId, own);
  await addPurchases(service, companyId, own, now);
}

async function addSales({ db, files }: Service, companyId: string, sender: Participant) {
  // Skips the three newest invoices and takes the next five, so of ten the fourth to eighth
  // newest. The id settles the order within one day.
  const invoices = db.all<InvoiceRow>(
    `SELECT * FROM invoices WHERE company_id = :companyId AND sales_type = 'sales' AND type = '380' AND is_foreign
       AND status = 'not_sef' ORDER BY invoice_date DESC, id DESC LIMIT :sentCount OFFSET :unsentCount`,
    { companyId, sentCount, unsentCount }
  );
  // The query answers the newest first; reversed, the documents are added from the oldest on.
  for (const invoice of invoices.reverse()) {
    const scheme = buyers[invoice.client_firm_name];
    // A buyer missing from the table has no known list, so fewer than five invoices may end up
    // sent.
    if (!scheme) continue;
    // One moment serves for the document, its message and its delivery, so the history matches the
    // age of the invoice.
    const at = invoice.created_at;
    const route = { sender, receiver: { scheme, id: invoice.client_pib } };
    const row = await files.storeDuring(async (store) => {
      const xml = await store(writeXml(db, invoice, route));
      // The document and the access point's message are written together, so neither is left
      // without the other.
      return db.transaction(() => {
        const sent = addSent(db, invoice, route, xml, at);
        keepMessage(db, sent, at);
        return sent;
      });
    });
    // `follow` isn't used here: it would stamp the delivery with the present time and announce a
    // buyer's answer as news.
    noteDelivery(db, row.id, await deliver(db, row), at);
  }
}

async function addPurchases({ db, files }: Service, companyId: string, receiver: Participant, now: string) {
  // The company's columns are renamed to an invoice's client fields, so the row can be spread into
  // the form as the buyer.
  const buyer = db.one<{ client_firm_name: string; client_pib: string; client_country: string }>(
    `SELECT name AS client_firm_name, pib AS client_pib, address AS client_address, city AS client_city,
       zip AS client_zip, country AS client_country FROM companies WHERE id = :companyId`,
    { companyId }
  )!;
  // The engines that read documents are large, and the service has them in threads.
  const { readInvoice } = await import('#documents/invoices/read-invoice.ts');
  for (const { age, number, scheme, seller, item } of purchases) {
    // An invoice of 16 days ago with 30 days to pay is due 14 days from `now`; the one of 2 days
    // ago is due in 28.
    const at = new Date(Date.parse(now) - age * dayLength).toISOString();
    const sender = { scheme, id: seller.pib };
    const form = {
      type: 'f380' as const,
      invoice_number: number,
      invoice_date: dayOf(at),
      invoice_due_date: dayOf(new Date(Date.parse(at) + 30 * dayLength).toISOString()),
      promet_date: dayOf(at),
      currency: 'EUR',
      ...buyer
    };
    const { totals, ...data } = prepareInvoice({ region: 'eu' }, form, [item]);
    await files.storeDuring(async (store) => {
      const xml = writeInvoiceXml(data, seller, false, { sender, receiver });
      const file = await store(Buffer.from(xml));
      // The XML just written is read back, so the purchase is filled with what the reader finds in
      // the file and not with the form.
      const read = readInvoice({ format: 'xml', text: '', pages: [], xml: [xml] });
      // The document, what was read from it and its review belong together: if one step throws,
      // none of them stays.
      db.transaction(() => {
        const arrived = addDocument(
          db,
          {
            company_id: companyId,
            direction: 'inbound',
            document_reference: number,
            counterparty_name: seller.name,
            sender_scheme: scheme,
            sender_id: seller.pib,
            receiver_scheme: receiver.scheme,
            receiver_id: receiver.id,
            document_date: form.invoice_date,
            amount: toCents(totals.total_to_pay),
            currency: form.currency,
            status: 'received',
            file_hash: file.hash,
            file_size: file.size
          },
          at
        );
        addRead(db, { name: `${fileNameOf(arrived)}.xml`, ...file }, read, {
          companyId,
          source: 'peppol',
          at
        });
        holdForReview(db, arrived.id);
        noteReach(db, companyId, at, true);
      });
    });
  }
}
