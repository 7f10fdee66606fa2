import { v7 as newId } from 'uuid';
import type { BenchmarkRun, FieldResult } from '#contract/admin-benchmarks.ts';
import type { Database } from '../../core/database.ts';
import { dayLength } from '../../core/days.ts';

/** Of the newest run: how many of its invoices were read wrong, and in how many the field was missed. */
const faults: [FieldResult['field'], wrong: number, missed: number][] = [
  ['type', 1, 0],
  ['client_firm_name', 2, 1],
  ['client_pib', 1, 2],
  ['invoice_number', 3, 1],
  ['invoice_date', 1, 0],
  ['invoice_due_date', 2, 9],
  ['currency', 0, 0],
  ['account_number', 1, 7],
  ['total_read', 2, 0],
  ['items', 11, 2]
];
/** Weeks ago, invoices, and how many more numbers were read wrong than in the newest run. */
const weeks = [
  [1, 64, 0],
  [2, 61, 1],
  [3, 57, 5],
  [4, 52, 4]
] as const;

/** A month of weekly runs, in which the reading of invoice numbers was mended. */
export function addSampleBenchmarks(db: Database, now: string) {
  for (const [week, documents, more] of weeks) {
    const fields = faults.map(([field, wrong, missed]): FieldResult => {
      const all = wrong + (field === 'invoice_number' ? more : 0);
      return { field, right: documents - all - missed, wrong: all, missed };
    });
    const { right } = fields.find(({ field }) => field === 'invoice_number')!;
    const share = right / documents;
    const failures: BenchmarkRun['gate_failures'] =
      share < 0.9 ? [{ field: 'invoice_number', share, required: 0.9 }] : [];
    db.insert('benchmark_runs', {
      ...{ id: newId(), documents, fields: JSON.stringify(fields), gate_failures: JSON.stringify(failures) },
      at: new Date(Date.parse(now) - (week * 7 - 5) * dayLength).toISOString(),
      gate_status: failures.length > 0 ? 'failed' : 'passed'
    });
  }
}
