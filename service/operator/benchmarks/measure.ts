import { benchmarkFields, type BenchmarkField, type FieldResult } from '#contract/admin-benchmarks.ts';
import type { IncomingInvoiceDraft, IncomingItem } from '#contract/incoming-invoices.ts';
import { totalsOfReviewed } from '#domain/incoming-invoices.ts';
import { exact, moneyText, toNumber } from '#domain/money.ts';
import { foldText } from '#domain/search-text.ts';

type Counts = Map<BenchmarkField, Omit<FieldResult, 'field'>>;

/** Below this many invoices a single one would decide. */
const leastDocuments = 10;
const requiredShare = 0.9;
/** Without these an invoice can't be booked, or is booked wrongly. */
const gateFields: BenchmarkField[] = [
  ...(['client_firm_name', 'client_pib', 'invoice_number', 'invoice_date'] as const),
  ...(['currency', 'total_read'] as const)
];

/** Holds what a machine has read in invoices against what people have made of it. */
export class Measurement {
  documents = 0;
  readonly #counts: Counts = new Map();

  add(read: IncomingInvoiceDraft, confirmed: IncomingInvoiceDraft) {
    this.documents += 1;
    for (const field of benchmarkFields) {
      const [first, last] = [valueOf(field, read), confirmedValue(field, confirmed)];
      if (!first && !last) continue;
      const counts = this.#counts.get(field) ?? { right: 0, wrong: 0, missed: 0 };
      counts[first === last ? 'right' : first ? 'wrong' : 'missed'] += 1;
      this.#counts.set(field, counts);
    }
  }

  get fields(): FieldResult[] {
    return benchmarkFields.flatMap((field) => {
      const counts = this.#counts.get(field);
      return counts ? [{ field, ...counts }] : [];
    });
  }

  get gate() {
    if (this.documents < leastDocuments) return { gate_status: 'not_run' as const, gate_failures: [] };
    const failures = this.fields.flatMap(({ field, right, wrong, missed }) => {
      const share = right / (right + wrong + missed);
      return gateFields.includes(field) && share < requiredShare
        ? [{ field, share, required: requiredShare }]
        : [];
    });
    return {
      gate_status: failures.length > 0 ? ('failed' as const) : ('passed' as const),
      gate_failures: failures
    };
  }
}

/** Written so that only what matters tells two values apart; empty for nothing. */
function valueOf(field: BenchmarkField, draft: IncomingInvoiceDraft): string {
  if (field === 'items') return draft.items.map(lineOf).join('\n');
  const text = draft[field];
  if (field === 'client_firm_name') return foldText(text);
  if (field === 'client_pib' || field === 'account_number')
    return text.replace(/[^\p{L}\d]/gu, '').toUpperCase();
  if (field === 'total_read') return text && moneyText(text);
  return text.trim();
}

/** Nobody corrects the sum itself: the lines are put right until they come to what is printed. */
const confirmedValue = (field: BenchmarkField, draft: IncomingInvoiceDraft) =>
  field === 'total_read' && draft.items.length > 0
    ? moneyText(totalsOfReviewed(draft).total_to_pay)
    : valueOf(field, draft);

const lineOf = ({ name, quantity, jm_price: price, discount, tax }: IncomingItem) =>
  [foldText(name), ...[quantity, price, discount, tax].map((number) => toNumber(exact(number)))].join(' ');
