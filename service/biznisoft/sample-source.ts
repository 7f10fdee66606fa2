/*
 * Answers every read of a BizniSoft source from made-up data, with no database behind it.
 * openSample picks its behaviour by host name: some hosts are refused at once, one fails at each
 * read, one serves 20,000 articles, and any other host gets the short list. Quantities, balances
 * and turnover come from numberFor, which hashes words, so the same place, article or day gives
 * the same figure at each call without anything being stored. Statements and turnover are worked
 * out on demand from today's date, so the books move along with the clock.
 */
import { parseDate, type CalendarDate } from '@internationalized/date';
import { setTimeout as pause } from 'node:timers/promises';
import type { BankStatementDetail, BizniSoftFault, BizniSoftTurnover } from '#contract/biznisoft.ts';
import { dayOf } from '../core/days.ts';
import type { OutsideArticle } from '../sellables/outside-articles.ts';
import { SourceRefused, type Connection, type Period, type Source } from './source.ts';

/** Servers of the sample database that don't let anybody in, each for a reason of its own. */
const refusals: Record<string, BizniSoftFault> = {
  'lozinka.example': 'AUTHENTICATION_FAILED',
  'baza.example': 'DATABASE_NOT_FOUND',
  'verzija.example': 'SCHEMA_NOT_SUPPORTED',
  'sporo.example': 'CONNECTION_TIMEOUT',
  'ugaseno.example': 'CONNECTION_UNAVAILABLE'
};
/** Lets everybody in, and breaks off when it is read. */
const breaksOff = 'prekid.example';
/** Has as many articles as a large wholesaler. */
const isLarge = 'veliko.example';
const mostArticles = 20_000;

/**
 * The last entry has to stay last: turnoverIn cuts it off, since goods under way sell nothing.
 */
const places = [
  { code: 'MP-01', name: 'Maloprodaja Bulevar' },
  { code: 'MP-02', name: 'Maloprodaja Pančevo' },
  { code: 'VP-01', name: 'Veleprodaja Zemun' },
  { code: 'VP-02', name: 'Veleprodaja Pančevo' },
  { code: 'SR-01', name: 'Servis' },
  { code: 'TR-01', name: 'Roba na putu' }
];

const articles: OutsideArticle[] = (
  [
    ['HP-60', 'Hidraulična presa HP 60', 'H87', 985_000],
    ['UL-20', 'Ulje za hidrauliku, 20 l', 'H87', 12_900],
    ['PZ-16', 'Zupčasta pumpa PZ 16', 'H87', 48_600],
    ['CR-12', 'Crevo visokog pritiska 1/2"', 'MTR', 2_150],
    ['CR-38', 'Crevo visokog pritiska 3/8"', 'MTR', 1_780],
    ['FI-10', 'Filter povratnog voda, 10 µm', 'H87', 4_350],
    ['LE-6205', 'Kuglični ležaj 6205', 'H87', 620],
    ['LE-6308', 'Kuglični ležaj 6308', 'H87', 1_490],
    ['MA-25', 'Manometar 0–250 bar', 'H87', 3_200],
    ['NP-08', 'Nepovratni ventil 1/2"', 'H87', 5_640],
    ['RV-43', 'Razvodni ventil 4/3', 'H87', 31_800],
    ['SP-12', 'Brza spojnica 1/2"', 'H87', 1_260],
    ['ZA-OR', 'Set O-prstenova, 419 delova', 'H87', 2_890],
    ['ZA-32', 'Zaptivka klipa 32 mm', 'H87', 340]
  ] as const
).map(([code, name, unit, price]) => ({ code, name, unit, price, tax: '20' }));

/**
 * A function, so that the long list is built only when the large host is read. The 14 named
 * articles count towards the total, so 19,986 are generated, with codes from VI-00001 to VI-19986.
 * Five digits are enough to keep the codes of equal length.
 */
const manyArticles = () => [
  ...articles,
  ...Array.from({ length: mostArticles - articles.length }, (_, index) => ({
    code: `VI-${String(index + 1).padStart(5, '0')}`,
    name: `Vijak M${4 + (index % 9) * 2}×${10 + (index % 40) * 5}, pakovanje ${index + 1}`,
    unit: 'H87',
    price: 5 + (index % 300),
    tax: '20'
  }))
];

/** The same number for the same words, from 0 up to the limit. */
function numberFor(words: string, limit: number) {
  let sum = 2_166_136_261;
  for (let index = 0; index < words.length; index += 1) {
    // Math.imul keeps the product within 32 bits; an ordinary multiplication would grow past the
    // whole numbers that a double holds exactly, and lose its low digits.
    sum = Math.imul(sum ^ words.charCodeAt(index), 16_777_619);
  }
  // The sum may be negative here. The outer >>> 0 makes it unsigned before the remainder is taken,
  // so the result lies between 0 and limit - 1.
  return ((sum ^ (sum >>> 15)) >>> 0) % limit;
}

/**
 * A refusal is thrown while opening, as SourceRefused with its code. Later failures come from the
 * reads themselves.
 */
export async function openSample({ host }: Connection): Promise<Source> {
  const name = host.toLowerCase();
  const refusal = refusals[name];
  // The wait for a timeout is long enough to be noticed. With ref set to false, a pending pause
  // doesn't keep the process alive.
  await pause(refusal === 'CONNECTION_TIMEOUT' ? 1500 : 30, undefined, { ref: false });
  if (refusal) throw new SourceRefused(refusal);

  // Each read goes through here, so the delay and the break-off hold for all of them. The error is
  // an ordinary one: a run that meets it ends with the general code of its operation, not with a
  // refusal's code.
  const read = async <Value>(work: () => Value) => {
    await pause(20, undefined, { ref: false });
    if (name === breaksOff) throw new Error('The connection broke off');
    return work();
  };
  const listed = () => (name === isLarge ? manyArticles() : articles);
  return {
    readPlaces: () => read(() => places),
    readArticles: () => read(listed),
    // numberFor gives 0 to 89, so the quantity is 0 to 69, and 21 of the 90 outcomes give zero: 15
    // becomes 0, 50 becomes 30. Articles at zero stay in the map, since a sync must learn that
    // they have run out.
    readStock: (place) =>
      read(() => new Map(listed().map(({ code }) => [code, Math.max(0, numberFor(place + code, 90) - 20)]))),
    readAccounts: () => read(() => accounts),
    // workdays gives the newest day first and flatMap keeps that order, with the statements of
    // both accounts side by side within a day. Without an account, both are returned.
    readStatements: ({ account, ...period }) =>
      read(() =>
        workdays(period)
          .flatMap((day) => accounts.map((own) => statementOf(own, day)))
          .filter((statement) => !account || statement.account === account)
      ),
    readStatement: (id) =>
      read(() => {
        // An id such as 2-2031-01-30 is the account's position counted from one, a dash and the
        // day. That leaves room for nine accounts, as only one character is read. An unknown
        // position, a weekend or a day outside the books gives undefined.
        const [place, date] = [id.slice(0, 1), id.slice(2)];
        const account = accounts[Number(place) - 1];
        const day = workdays({}).find((known) => known.date === date);
        return account && day ? statementOf(account, day) : undefined;
      }),
    readTurnover: (period) => read(() => turnoverIn(period))
  };
}

// ---- The books

const accounts = ['160-418823-48', '265-4417-45'];
const partners = [
  'Vršac Metal d.o.o.',
  'Frigo Centar d.o.o.',
  'Voćar Topola d.o.o.',
  'Šumadija Transport d.o.o.'
];
const money = (dinars: number) => dinars.toFixed(2);

const today = () => parseDate(dayOf(new Date().toISOString()));
/** The running year and the one before it. Of older ones only the totals are left. */
const booksBegin = () => today().set({ month: 1, day: 1 }).subtract({ years: 1 });
/**
 * Seen from May 2031, the books begin on 2030-01-01 and the totals on 2025-01-01.
 */
const totalsBegin = () => booksBegin().subtract({ years: 5 });

/**
 * Both ends are included. A period that reaches beyond the books or into the future is cut to what
 * exists, and one that lies wholly outside yields nothing.
 */
function* daysIn({ from, to }: Period, begin: CalendarDate) {
  const end = today();
  const last = to && parseDate(to).compare(end) < 0 ? parseDate(to) : end;
  let day = from && parseDate(from).compare(begin) > 0 ? parseDate(from) : begin;
  for (; day.compare(last) <= 0; day = day.add({ days: 1 })) yield day;
}

type Workday = { date: string; number: number; before: string; isOpen: boolean };

/** Banks count their statements anew each year. */
function workdays({ from = '', to = '9' }: Period) {
  // Dates are compared as texts: the default from, an empty text, sorts before each of them and
  // the default to, 9, after them.
  const days: Workday[] = [];
  let before = '';
  let number = 0;
  // Statements of today and of the two days before it are still open: on the 10th, those of the
  // 8th, 9th and 10th.
  const posted = today().subtract({ days: 3 });
  // Walks from the beginning of the books even for a short period, because a statement's number
  // and the day before it depend on all earlier working days. The period only decides which days
  // are kept.
  for (const day of daysIn({}, booksBegin())) {
    const date = day.toString();
    // Compares with the year of the last working day, so a year that begins on a weekend still
    // starts at number 1 on its first Monday.
    if (!before.startsWith(date.slice(0, 4))) number = 0;
    // Weekday and date are both taken in UTC, so the server's time zone can't shift a Saturday
    // into a Friday.
    if ([0, 6].includes(day.toDate('UTC').getUTCDay())) continue;
    number += 1;
    if (date >= from && date <= to) days.push({ date, number, before, isOpen: day.compare(posted) > 0 });
    before = date;
  }
  return days.reverse();
}

/**
 * Balances are fixed first and the debit follows from them. A day's opening is the hash of the
 * working day before, which is that day's closing, so consecutive statements join up.
 */
function statementOf(account: string, { date, number, before, isOpen }: Workday): BankStatementDetail {
  const balanceOn = (day: string) => 600_000 + numberFor(account + day, 300_000);
  const [opening, closing] = [balanceOn(before), balanceOn(date)];
  const paid = [1, 2].map((line) => 160_000 + numberFor(`${account}${date}${line}`, 240_000));
  const credit = paid[0]! + paid[1]!;
  // Stays positive in the worst case: 600,000 opening plus 320,000 credit less 899,999 closing
  // leaves 20,001. After the fee of 350, the bill is still 19,651. Widening the range of the
  // balances or lowering the payments could turn it negative.
  const debit = opening + credit - closing;
  const [fee, bill] = [350, debit - 350];
  const partner = (line: number) => partners[numberFor(`${date}${line}`, partners.length)]!;
  const year = date.slice(0, 4);
  return {
    id: `${accounts.indexOf(account) + 1}-${date}`,
    date,
    number: String(number),
    account,
    credit: money(credit),
    debit: money(debit),
    opening_balance: money(opening),
    closing_balance: money(closing),
    status: isOpen ? 'open' : 'posted',
    lines: [
      ...paid.map((amount, line) => ({
        partner: partner(line),
        purpose: 'Uplata po fakturi',
        payment_code: '221',
        reference: `97 ${year}-${number}${line}`,
        credit: money(amount),
        debit: money(0)
      })),
      {
        partner: partner(7),
        purpose: 'Nabavka materijala',
        payment_code: '220',
        reference: `${year}/${number}`,
        credit: money(0),
        debit: money(bill)
      },
      {
        partner: '',
        purpose: 'Naknada banke',
        payment_code: '',
        reference: '',
        credit: money(0),
        debit: money(fee)
      }
    ]
  };
}

function turnoverIn(period: Period): BizniSoftTurnover {
  const days = [...daysIn(period, totalsBegin())].map(String);
  // One day before the books begin is enough to take net and tax from the whole period, as they
  // can't be told for a part of it. An open start reaches back to the totals, so it has no tax
  // either.
  const has_tax = !days[0] || days[0] >= booksBegin().toString();
  const items = places.slice(0, -1).map(({ code, name }) => {
    const sum = (subject: string, least: number, range: number) =>
      days.reduce((total, day) => total + least + numberFor(code + subject + day, range), 0);
    const total = sum('total', 18_000, 90_000);
    // With 20 % on top of the net amount, the tax is a sixth of the total: of 60,000 it is 10,000,
    // which leaves 50,000. Net is later taken as the difference, so that the two add up after
    // rounding.
    const tax = Math.round((total / 6) * 100) / 100;
    return {
      location: code,
      name,
      bill_count: sum('bills', 3, 40),
      net_amount: has_tax ? money(total - tax) : null,
      tax_amount: has_tax ? money(tax) : null,
      total_amount: money(total),
      returned_amount: money(sum('returned', 0, 1_500))
    };
  });
  // Without days each place would show zeros, so no places are listed at all.
  return { has_tax, items: days.length > 0 ? items : [] };
}
