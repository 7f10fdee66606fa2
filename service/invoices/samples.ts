/*
 * Fills the database with fourteen months of invoices between the sample companies. It first draws
 * the time of every deal, sorts them from old to new, and then writes them one by one: type,
 * buyer, form and lines are drawn, the invoice is prepared and stored, and an issued one gets its
 * later fate at the exchange. One seeded dice is handed through all of this, so an added, dropped
 * or moved draw changes everything drawn after it. The order in time matters too, since advances
 * and corrections refer to invoices already stored.
 */
import { v7 as newId } from 'uuid';
import type { InvoiceForm, NewInvoiceItem } from '#contract/invoices.ts';
import type { Partner } from '#contract/partners.ts';
import type { Region } from '#contract/shapes.ts';
import type { Sellable } from '#contract/sellables.ts';
import type { ExchangeStatus } from '#domain/invoice-status.ts';
import { isCorrectionNote, takesAdvances, type NumberingType } from '#domain/invoice-types.ts';
import { categoryOfRate, usualRateFor } from '#domain/tax.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { findExchangeInvoice, move, type Move } from '../exchange/exchange.ts';
import { listAdvancesOf } from './advances.ts';
import { passOn } from './arrivals.ts';
import { stornoAtExchange } from './cancel.ts';
import { issueInvoice, storeDraft } from './issue.ts';
import { tellOfSample } from './notices.ts';
import { prepareInvoice } from './prepare.ts';
import type { InvoiceRow } from './store.ts';

/**
 * Sets both the span and the number of deals: a pace of 16 gives 224 invoices over 425.6 days.
 */
const months = 14;

type Company = { id: string; region: Region; country: string; pib: string; default_currency: string };
/**
 * Neither list may be empty, because a pick from an empty one gives undefined and the form or the
 * lines then fail.
 */
type Seller = { company: Company; buyers: Partner[]; articles: Sellable[]; author: string };

/** How many invoices a company writes in a month; those not named write one. */
const pace: Record<string, number> = { '108734526': 16, '100948572': 8, SI81234567: 5, '112083640': 3 };

/** The same numbers in the same order at every start, so that everybody sees the same companies. */
function dice(seed: number) {
  let state = seed;
  const roll = () => {
    // Math.imul keeps the low 32 bits and >>> 0 makes them unsigned, so a roll is at least 0 and
    // below 1. Seed 7 gives the state 1025555898, a first roll of about 0.2388.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
  return {
    roll,
    // The count itself is never reached: upTo(3) gives 0, 1 or 2.
    upTo: (count: number) => Math.floor(roll() * count),
    pick: <Value>(values: readonly Value[]) => values[Math.floor(roll() * values.length)]!
  };
}
type Dice = ReturnType<typeof dice>;

/** More than a year of trade between the sample companies, as it would have come about day by day. */
export function addSampleInvoices(db: Database, now: string) {
  const luck = dice(7);
  const sellers = findSellers(db);
  // The exponent draws deals towards the present: a roll of 0.5 lands about 192 days ago instead
  // of 213. The last five minutes stay free, which leaves room for what happens after a deal.
  const deals = sellers
    .flatMap((seller) =>
      Array.from({ length: (pace[seller.company.pib] ?? 1) * months }, () => ({
        seller,
        at: Date.parse(now) - Math.floor(luck.roll() ** 1.15 * months * 30.4 * dayLength) - 5 * 60_000
      }))
    )
    .sort((a, b) => a.at - b.at);
  for (const { seller, at } of deals) trade(db, seller, new Date(at), now, luck);
}

function findSellers(db: Database): Seller[] {
  // Every list has a fixed order, since the dice picks by place; with another order the same rolls
  // would choose other buyers and articles.
  return db
    .all<Company>('SELECT id, region, country, pib, default_currency FROM companies ORDER BY pib')
    .map((company) => ({
      company,
      buyers: db.all<Partner>('SELECT * FROM partners WHERE company_id = :id ORDER BY firm_name, id', {
        id: company.id
      }),
      articles: db.all<Sellable>('SELECT * FROM sellables WHERE company_id = :id ORDER BY sifra', {
        id: company.id
      }),
      author:
        db.one<{ name: string }>(
          `SELECT first_name || ' ' || last_name AS name FROM members JOIN users ON users.id = user_id
           WHERE company_id = :id ORDER BY members.id`,
          { id: company.id }
        )?.name ?? ''
    }));
}

function trade(db: Database, seller: Seller, moment: Date, now: string, luck: Dice) {
  const { company, buyers, author } = seller;
  const at = moment.toISOString();
  const age = (Date.parse(now) - moment.getTime()) / dayLength;
  const type = typeOf(company, luck);
  // The first company is everybody's customer, so that its people have something to decide.
  const customer = luck.roll() < 0.25 && buyers.find(({ pib }) => pib === '108734526');
  // The second pick is only drawn if the first company wasn't chosen or isn't among this seller's
  // partners.
  const form = writeForm(company, customer || luck.pick(buyers), type, moment, luck);
  const items = writeLines(seller, form, luck);
  const id = newId({ msecs: moment.getTime() });

  // The advance is limited by the total of the lines, so it comes after them, and before the final
  // preparation, which reads it from the form.
  if (takesAdvances(type) && luck.roll() < 0.5)
    form.applied_advances = useAdvance(db, company, form, items, luck);
  if (isCorrectionNote(type)) {
    form.source_invoices = findSource(db, company, form);
    // A new buyer has no invoice yet.
    if (form.source_invoices.length === 0) form.period_from = form.period_to = form.invoice_date;
  }
  const prepared = prepareInvoice(company, form, items);
  const entry = { id, company, prepared, by: { userName: author, at } };
  // Of the invoices of the last week one in five stays a draft, and nothing follows, as the buyer
  // has never received it.
  if (age < 7 && luck.roll() < 0.2) {
    storeDraft(db, entry);
    return;
  }
  issueInvoice(db, entry);
  followUp(db, id, age, moment, now, luck);
}

/** One in twelve is no plain invoice. */
function typeOf({ region }: Company, luck: Dice): NumberingType {
  // The limits add up, so each type gets the distance to the one before: outside the eu 4.5% are
  // 386, 3% are 381, 0.5% are 383 and 3% are p380. A roll of 0.06 gives 381.
  const chance = luck.roll();
  if (region === 'eu') return chance < 0.1 ? 'fp380' : 'f380';
  if (chance < 0.045) return '386';
  if (chance < 0.075) return '381';
  if (chance < 0.08) return '383';
  return chance < 0.11 ? 'p380' : '380';
}

function writeForm(
  company: Company,
  buyer: Partner,
  type: NumberingType,
  moment: Date,
  luck: Dice
): InvoiceForm {
  const day = (offset: number) => new Date(moment.getTime() + offset * dayLength).toISOString().slice(0, 10);
  // The fields draw from top to bottom, so their order counts. Delivery is up to two days before
  // the invoice, and 15 days to pay are twice as likely as any other term.
  return {
    type,
    is_foreign: type.startsWith('f'),
    invoice_date: day(0),
    promet_date: day(-luck.upTo(3)),
    invoice_due_date: day(luck.pick([8, 15, 15, 30, 45])),
    ...(type === '386' ? { avans_payment_date: day(-1), nastanak_pdv: '432' } : { nastanak_pdv: '35' }),
    currency: company.default_currency,
    payment_means_code: '30',
    client_type: buyer.client_type,
    client_firm_name: buyer.firm_name,
    client_address: buyer.address,
    client_city: buyer.city,
    client_zip: buyer.zip,
    client_country: buyer.country,
    client_pib: buyer.pib,
    client_mb: buyer.mb,
    client_jmbg: buyer.jmbg,
    client_jbkjs: buyer.jbkjs,
    client_email: buyer.email,
    posalji_na_crf: buyer.jbkjs !== '',
    broj_ugovora: buyer.jbkjs ? `U-${luck.upTo(900) + 100}/${moment.getFullYear()}` : ''
  };
}

/** One tax category rules the whole invoice, so its lines come from the articles of one. */
function writeLines({ company, articles }: Seller, form: InvoiceForm, luck: Dice): NewInvoiceItem[] {
  const isUntaxed = company.region === 'eu' && usualRateFor(company.country, form) === '0';
  const first = luck.pick(articles);
  // The roll stands last, so only articles that could join use one up.
  const others = articles.filter(
    (article) => article.tax_category === first.tax_category && article.id !== first.id && luck.roll() < 0.4
  );
  // Dear articles are sold in small numbers: one above 50,000, up to 12 above 2,000, and up to 180
  // otherwise.
  return [first, ...others].map((article) => ({
    sellable_id: article.id,
    sifra: article.sifra,
    buyers_item_id: article.sifra,
    name: article.name,
    jm_price: article.jm_price,
    quantity: article.jm_price > 50_000 ? 1 : 1 + luck.upTo(article.jm_price > 2000 ? 12 : 180),
    jm: article.jm,
    ...(isUntaxed
      ? { tax_category: categoryOfRate(0), tax: '0' }
      : { tax_category: article.tax_category, tax: article.tax }),
    description: '',
    discount_pct: luck.roll() < 0.15 ? luck.pick([3, 5, 10]) : ''
  }));
}

function useAdvance(db: Database, company: Company, form: InvoiceForm, items: NewInvoiceItem[], luck: Dice) {
  // Only the first advance listed is considered; if it is used up, the invoice goes without.
  const [advance] = listAdvancesOf(db, company.id, form, form.currency);
  if (!advance || advance.used >= advance.amount) return [];
  const { totals } = prepareInvoice(company, form, items);
  // Advances are kept in hundredths, totals in whole units. With 120000 paid and 20000 used, 1000
  // is left; an invoice of 750 limits that to 750, and a share of 0.4 takes 300.00.
  const most = Math.min((advance.amount - advance.used) / 100, totals.total_to_pay);
  return [{ id: advance.id, total: (most * luck.pick([0.4, 0.7, 1])).toFixed(2) }];
}

const findSource = (db: Database, company: Company, { client_pib: pib }: InvoiceForm) =>
  db.all<{ id: string; invoice_number: string; invoice_date: string }>(
    `SELECT id, invoice_number, invoice_date FROM invoices
     WHERE company_id = :id AND client_pib = :pib AND type = '380' AND sales_type = 'sales' AND status = 'sent'
     ORDER BY invoice_date DESC LIMIT 1`,
    { id: company.id, pib: pib ?? '' }
  );

/** What the buyer has done since; some of the newest invoices still wait for his word. */
function followUp(db: Database, id: string, age: number, issued: Date, now: string, luck: Dice) {
  const row = db.one<InvoiceRow>('SELECT * FROM invoices WHERE id = :id', { id })!;
  // Nothing may happen in the future: whatever would come later is set to one minute before now.
  const hoursLater = (hours: number) =>
    new Date(Math.min(issued.getTime() + hours * 3_600_000, Date.parse(now) - 60_000)).toISOString();
  const end = row.e_invoice_id === null ? '' : endOf(age, luck);
  // Whatever the end is, the invoice is first sent, 72 seconds after its issue, and only then
  // moved on. A new one isn't touched.
  if (row.e_invoice_id !== null && end !== 'New') {
    bringTo(db, row.e_invoice_id, 'Sent', hoursLater(0.02));
    if (end !== 'Sent') bringTo(db, row.e_invoice_id, end as ExchangeStatus, hoursLater(5 + luck.upTo(60)));
  }
  // Seven in ten rejected invoices are cancelled, and one in fifty approved ones. The 90 hours lie
  // behind the latest decision, which comes after 64.
  if (end === 'Rejected' ? luck.roll() < 0.7 : end === 'Approved' && luck.roll() < 0.02) {
    const at = hoursLater(90);
    const reason = end === 'Rejected' ? 'Kupac je odbio fakturu' : 'Pogrešan kupac';
    if (canBeCancelled(db, id)) {
      // Read again, because the row above was taken before the moves at the exchange.
      const held = db.one<InvoiceRow>('SELECT * FROM invoices WHERE id = :id', { id })!;
      stornoAtExchange(db, held, `S-${row.invoice_number}`, { userName: row.created_by, reason, at });
    }
  }
}

/**
 * An advance that another invoice has already drawn on must stay.
 */
const canBeCancelled = (db: Database, id: string) =>
  !db.one('SELECT 1 FROM advances WHERE invoice_id = :id AND used > 0', { id });

function endOf(age: number, luck: Dice): ExchangeStatus {
  // Drawn before the age is looked at, so each call uses this roll. At 0.05 an invoice of 20 days
  // is still only seen, one of 40 days is approved.
  const chance = luck.roll();
  if (age < 0.02) return 'New';
  if (age < 12) return luck.pick(['Sent', 'Sent', 'Seen', 'Approved']);
  if (chance < 0.03) return 'Rejected';
  return chance < 0.06 && age < 30 ? 'Seen' : 'Approved';
}

function bringTo(db: Database, eInvoiceId: number, status: ExchangeStatus, at: string) {
  const reason = status === 'Rejected' ? 'Cena nije po ponudi' : '';
  // The exchange invoice is looked up for each move, so the second one starts from the status that
  // the first has left.
  const moved: Move = move(db, findExchangeInvoice(db, eInvoiceId)!, status, at, reason);
  for (const news of passOn(db, moved)) tellOfSample(db, news, at);
}
