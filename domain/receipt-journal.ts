import { exact, toNumber, type Amount } from './money.ts';

/** A line of a printed fiscal receipt. */
export type FiscalJournalItem = {
  name: string;
  /** "" where the line has none. */
  vatLabel: string;
  unitPrice: number;
  quantity: number;
  total: number;
};

/** A line of a receipt that came as a record. */
export type FiscalReceiptItem = {
  name: string;
  vat_label: string;
  quantity: number;
  unit_price: number;
  total: number;
};

/** A printed receipt is this many signs wide; longer names go on in the next line, wherever that cuts them. */
const lineWidth = 40;
const letter = 'А-Яа-яЂЈЉЊЋЏђјљњћџA-Za-z';
const columnHeads = /^\s*(назив|naziv)\s+(цена|cena)\s+(кол|kol)/i;
const ruler = /^[-=]{3,}$/;
const taxSummary = new RegExp(`^[${letter}]+\\s+(износ|iznos)\\s+(пореза|poreza)`, 'i');
const price = String.raw`-?\d[\d.]*,\d{2}`;
const amounts = new RegExp(String.raw`^\s*(${price})\s+(\d[\d.]*(?:,\d+)?)\s+(${price})\s*$`);
const vatLabel = /^(.*)\(\s*([A-ZА-ЯЂЈЉЊЋЏ](?:\s*,\s*[A-ZА-ЯЂЈЉЊЋЏ])*)\s*\)/;

/** "1.234,50" as the journal prints it, where a point alone never marks decimals. */
export const journalNumber = (text: string) => text.replaceAll('.', '').replace(',', '.');

/**
 * The lines of the items, from the column heads on; nothing without these. Above them stand rulers and a title of
 * their own, which are no end.
 */
export function receiptItemSection(journal: string) {
  const lines = journal.split(/\r?\n/);
  const start = lines.findIndex((line) => columnHeads.test(line));
  if (start < 0) return;
  const section = lines.slice(start);
  const end = section.findIndex((line) => ruler.test(line.trim()) || taxSummary.test(line.trim()));
  return section.slice(0, end < 0 ? undefined : end).filter((line) => line.trim());
}

/** Reads the items of a printed receipt. */
export function receiptJournalParser(journal: string): FiscalJournalItem[] {
  const [, ...lines] = receiptItemSection(journal) ?? [];
  const items: FiscalJournalItem[] = [];
  let pending = '';
  for (const line of lines) {
    const [, unitPrice, quantity, total] = (pending && amounts.exec(line)) || [];
    if (!unitPrice || !quantity || !total) {
      // The printer cuts a name where the line is full, and only there nothing stands between its parts.
      pending += line.length >= lineWidth && !amounts.test(line) ? line : `${line} `;
      continue;
    }
    const text = pending.replace(/\s+/g, ' ').trim();
    const [, name = text, label = ''] = vatLabel.exec(text) ?? [];
    const [unit, count, sum] = [unitPrice, quantity, total].map((part) => Number(journalNumber(part)));
    items.push({ name: name.trim(), vatLabel: label, unitPrice: unit!, quantity: count!, total: sum! });
    pending = '';
  }
  return items;
}

/** Reads an item of any program's list; nothing for what has no name. */
export function normaliseReceiptItem(value: unknown): FiscalReceiptItem | undefined {
  if (typeof value !== 'object' || value === null) return;
  const record = value as Record<string, unknown>;
  const first = (...keys: string[]) =>
    keys.map((key) => record[key]).find((found) => found !== undefined && found !== null);
  const text = (found: unknown) =>
    typeof found === 'string' || typeof found === 'number' ? String(found).trim() : '';
  const number = (...keys: string[]) => toNumber(exact(first(...keys) as Amount));
  const name = text(first('name', 'Name'));
  if (!name) return;
  const labels = first('Labels', 'labels');
  return {
    name,
    vat_label: text(
      first('vat_label', 'vatLabel', 'Label', 'label') ?? (Array.isArray(labels) ? labels[0] : '')
    ),
    quantity: number('quantity', 'Quantity'),
    unit_price: number('unit_price', 'unitPrice', 'UnitPrice'),
    total: number('total', 'total_amount', 'totalAmount', 'TotalAmount')
  };
}
