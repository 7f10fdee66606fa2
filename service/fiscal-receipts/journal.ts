import { parseDateTime, toZoned } from '@internationalized/date';
import type { FiscalReceiptDetail } from '#contract/fiscal-receipts.ts';
import { exact, moneyText, toCents, type Amount } from '#domain/money.ts';
import {
  journalNumber,
  normaliseReceiptItem,
  receiptJournalParser,
  type FiscalReceiptItem
} from '#domain/receipt-journal.ts';
import { cyrillicToLatin } from '#domain/transliteration.ts';
import { timeZone } from '../core/days.ts';

/** What a receipt says, whatever it came as. Missing facts are empty. */
export type ReceiptFacts = Pick<
  FiscalReceiptDetail,
  | 'vendor_name'
  | 'vendor_tin'
  | 'buyer_raw'
  | 'invoice_number'
  | 'pfr_number'
  | 'cashier'
  | 'location_name'
  | 'address'
  | 'journal'
  | 'payments'
  | 'verification_url'
> & {
  items: FiscalReceiptItem[];
  issued_at: string;
  /** In cents. */
  total_amount: number;
  is_fiscal: boolean;
};

/** Reads a receipt as it is printed. Names are kept in Latin letters, as the lists write them. */
export function readJournal(journal: string): ReceiptFacts {
  const lines = cyrillicToLatin(journal)
    .split(/\r?\n/)
    .map((line) => line.trim());
  const valueOf = (label: RegExp) =>
    lines.map((line) => /^([^:]+):\s*(.*)$/.exec(line)).find((pair) => pair && label.test(pair[1]!))?.[2] ??
    '';
  const isRefund = lines.some((line) => /PROMET\s+REFUNDACIJA/i.test(line));
  const total = toCents(journalNumber(valueOf(/^(ukupan iznos|ukupna refundacija)$/i)));
  return {
    ...readShop(lines),
    buyer_raw: valueOf(/^id kupca$/i),
    invoice_number: valueOf(/^broja[čc] ra[čc]una$/i),
    pfr_number: valueOf(/^pfr broj/i).replace(/\s/g, ''),
    cashier: valueOf(/^kasir$/i),
    journal,
    items: receiptJournalParser(journal).map(({ name, vatLabel, unitPrice, ...item }) => ({
      ...item,
      name: cyrillicToLatin(name),
      vat_label: vatLabel,
      unit_price: unitPrice
    })),
    payments: readPayments(lines),
    verification_url: '',
    issued_at: readTime(valueOf(/^pfr vreme$/i)),
    total_amount: isRefund ? -Math.abs(total) : total,
    is_fiscal: !lines.some((line) => /NIJE FISKALNI RA[ČC]UN/i.test(line))
  };
}

/** Between the title and the first label stand number, name, place and address of the shop, each in its own line. */
function readShop(lines: string[]) {
  const title = lines.findIndex((line) => /FISKALNI RA[ČC]UN/i.test(line));
  const head = lines.slice(title + 1).filter(Boolean);
  const end = head.findIndex((line) => line.includes(':') || /^[-=]{3,}/.test(line));
  const [tin = '', name = '', ...rest] = head.slice(0, Math.max(0, end));
  if (title < 0 || !/^\d{9,13}$/.test(tin))
    return { vendor_tin: '', vendor_name: '', location_name: '', address: '' };
  const [location = '', ...address] = rest.length > 1 ? rest : ['', ...rest];
  return {
    vendor_tin: tin,
    vendor_name: name,
    location_name: location.replace(/^\d+-/, ''),
    address: address.join(', ')
  };
}

/** From the total to the next ruler. What is given back of cash was never paid. */
function readPayments(lines: string[]) {
  const total = lines.findIndex((line) => /^(ukupan iznos|ukupna refundacija):/i.test(line));
  const after = total < 0 ? [] : lines.slice(total + 1);
  const end = after.findIndex((line) => /^[-=]{3,}$/.test(line));
  return after.slice(0, Math.max(0, end)).flatMap((line) => {
    const [, paymentType, amount] = /^([^:]+):\s*(-?[\d.]+,\d{2})$/.exec(line) ?? [];
    if (!paymentType || !amount || /^povra[ćc]aj/i.test(paymentType)) return [];
    return [{ paymentType, amount: moneyText(journalNumber(amount)) }];
  });
}

/** "16.6.2026. 14:22:07" by the clock of the shop. */
function readTime(text: string) {
  const [, day, month, year, hour, minute, second] =
    /(\d{1,2})\.\s*(\d{1,2})\.\s*(\d{4})\.?\s+(\d{1,2}):(\d{2})(?::(\d{2}))?/.exec(text) ?? [];
  if (!day || !month || !year || !hour || !minute) return '';
  const two = (part: string) => part.padStart(2, '0');
  const written = `${year}-${two(month)}-${two(day)}T${two(hour)}:${minute}:${second ?? '00'}`;
  try {
    return toZoned(parseDateTime(written), timeZone).toDate().toISOString();
  } catch {
    // Misread from a photo: there is no such day.
    return '';
  }
}

/** Reads the record that a fiscal device or the tax office's page gives, however deep its fields lie. */
export function readReceiptRecord(record: unknown): ReceiptFacts {
  const fields = new Map<string, unknown>();
  const collect = (value: unknown, depth: number) => {
    if (typeof value !== 'object' || value === null || Array.isArray(value) || depth > 6) return;
    for (const [key, inner] of Object.entries(value)) {
      const name = key.toLowerCase().replaceAll('_', '');
      if (!fields.has(name)) fields.set(name, inner);
      collect(inner, depth + 1);
    }
  };
  collect(record, 0);
  const first = (...names: string[]) =>
    names.map((name) => fields.get(name)).find((value) => value !== undefined);
  const text = (...names: string[]) => {
    const found = first(...names);
    return typeof found === 'string' || typeof found === 'number' ? String(found).trim() : '';
  };
  const list = (...names: string[]) => {
    const found = first(...names);
    return Array.isArray(found) ? (found as unknown[]) : [];
  };

  const printed = readJournal(text('journal'));
  const time = Date.parse(text('sdctime', 'sdcdatetime', 'issuedat', 'dateandtimeofissue'));
  const items = list('items').flatMap((item) => normaliseReceiptItem(item) ?? []);
  const total = toCents(text('totalamount', 'total')) || printed.total_amount;
  // A number, or a word in English or Serbian.
  const kindOf = (name: string) => cyrillicToLatin(text(name));
  // The record's own total has no sign.
  const isRefund = printed.total_amount < 0 || /^(1|refund.*)$/i.test(kindOf('transactiontype'));
  return {
    ...printed,
    vendor_name: cyrillicToLatin(text('vendorname', 'businessname')) || printed.vendor_name,
    vendor_tin: text('vendortin', 'tin') || printed.vendor_tin,
    buyer_raw: text('buyerraw', 'buyerid', 'buyertin') || printed.buyer_raw,
    invoice_number: text('invoicecounter') || printed.invoice_number,
    pfr_number: text('pfrnumber', 'sdcinvoicenumber', 'invoicenumber') || printed.pfr_number,
    cashier: text('cashier') || printed.cashier,
    location_name: cyrillicToLatin(text('locationname')) || printed.location_name,
    address: cyrillicToLatin(text('address')) || printed.address,
    items: printed.items.length > 0 ? printed.items : items,
    payments:
      printed.payments.length > 0 ? printed.payments : list('payments', 'payment').flatMap(readPayment),
    verification_url: text('verificationurl'),
    issued_at: Number.isNaN(time) ? printed.issued_at : new Date(time).toISOString(),
    total_amount: isRefund ? -Math.abs(total) : total,
    is_fiscal:
      printed.is_fiscal && !/^(1|3|pro.?forma|predra[čc]un|training|obuka)$/i.test(kindOf('invoicetype'))
  };
}

function readPayment(value: unknown) {
  const { paymentType, amount } = (value ?? {}) as { paymentType?: unknown; amount?: unknown };
  if (typeof paymentType !== 'string' && typeof paymentType !== 'number') return [];
  return [{ paymentType: String(paymentType), amount: moneyText(exact(amount as Amount)) }];
}
