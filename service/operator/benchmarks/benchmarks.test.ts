/*
 * Checks the measuring of invoice readings twice: once with documents made up here and counted by
 * hand, and once through the whole service, from a corrected candidate to the run an operator
 * sees. Both compare what was read first with what was confirmed.
 */
import { expect, test } from 'vitest';
import { getBenchmarks } from '#contract/admin-benchmarks.ts';
import {
  importIncomingCandidate,
  listIncomingCandidates,
  saveIncomingCandidate,
  type IncomingInvoiceDraft
} from '#contract/incoming-invoices.ts';
import { startJob } from '../../core/jobs.ts';
import { useService } from '../../core/service.double.ts';
import { Measurement } from './measure.ts';

/**
 * Two pieces at 50 make the total of 100 that the invoice below carries as total_read.
 */
const line = {
  name: 'Dichtung',
  quantity: 2,
  jm: 'Stk',
  jm_price: 50,
  discount: 0,
  tax: '0',
  tax_category: 'Z'
};
const read: IncomingInvoiceDraft = {
  ...{ type: '380', client_firm_name: 'Brandt OHG', client_pib: 'DE811907980', invoice_number: '26-1' },
  ...{
    invoice_date: '2026-05-07',
    invoice_due_date: '',
    currency: 'EUR',
    account_number: '',
    total_read: '100.00'
  },
  ...{ confidence: 1, warnings: [], readings: {}, expense_category: 'materials' },
  ...{ expense_category_confidence: 1, expense_category_source: 'user' },
  items: [{ ...line, total: 100, pdv: 0 }]
};

test('counts by hand: ten invoices, two of them with a wrong number, and one whose date was missed', () => {
  const measurement = new Measurement();
  // Adds one document; first alters what was read, last what was confirmed, and the rest is the
  // same on both sides.
  const correct = (first: Partial<IncomingInvoiceDraft>, last: Partial<IncomingInvoiceDraft> = {}) =>
    measurement.add({ ...read, ...first }, { ...read, ...last });
  // Written otherwise, and still the same.
  correct({ client_pib: 'DE 811 907 980', client_firm_name: 'BRANDT OHG' });
  // The last sign is the letter l instead of the digit 1, which must count as wrong.
  correct({ invoice_number: '26-l' });
  correct({ invoice_number: '2026' });
  // A field left empty counts as missed, not as wrong.
  correct({ invoice_date: '' });
  // The lines were put right until they came to the printed sum; here they never did.
  correct({}, { items: [{ ...line, quantity: 3, total: 100, pdv: 0 }] });
  // Five documents came before, so these make ten.
  for (let rest = 5; rest > 0; rest -= 1) correct({});

  const results = Object.fromEntries(
    measurement.fields.map(({ field, right, wrong, missed }) => [field, [right, wrong, missed]])
  );
  // Each row adds up to ten. The document confirmed with quantity 3 costs both total_read and
  // items one point.
  expect(results).toEqual({
    ...{ type: [10, 0, 0], client_firm_name: [10, 0, 0], client_pib: [10, 0, 0], currency: [10, 0, 0] },
    ...{ invoice_number: [8, 2, 0], invoice_date: [9, 0, 1], total_read: [9, 1, 0], items: [9, 1, 0] }
  });
  // Two wrong numbers of ten leave 8 / 10 = 0.8, below 0.9. The fields with 9 of 10 do not fail.
  expect(measurement.gate).toEqual({
    gate_status: 'failed',
    gate_failures: [{ field: 'invoice_number', share: 0.8, required: 0.9 }]
  });
});

const { person, db, jobsDone } = useService();

test('the weekly run holds what was read first against what went into the books', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const { candidates } = await call(listIncomingCandidates, { query: { status: 'needs_review' } });
  const { id: candidateId, version, invoice } = candidates[0]!;
  // The number is altered before the import, so the first reading and the books differ in just
  // this field.
  const saved = await call(saveIncomingCandidate, {
    params: { candidateId },
    body: { version, invoice: { ...invoice!, invoice_number: 'R-1' } }
  });
  // Clears the import times already there, so that the import below is the one document measured.
  db().run('UPDATE incoming_invoices SET imported_at = NULL');
  await call(importIncomingCandidate, { params: { candidateId }, body: { version: saved.version } });
  // The end lies a second ahead, so an import made just now still falls within the span.
  startJob(db(), 'READING_BENCHMARK', {}, { since: '', until: new Date(Date.now() + 1000).toISOString() });
  await jobsDone();

  const operator = await person('operator', 'Sava');
  const { runs, schedule } = await operator.call(getBenchmarks);
  // With a single document the gate gives no verdict, though the fields are counted.
  expect(runs[0]).toMatchObject({ documents: 1, gate_status: 'not_run' });
  expect(runs[0]!.fields).toContainEqual({ field: 'invoice_number', right: 0, wrong: 1, missed: 0 });
  expect(Date.parse(schedule.next_benchmark_at)).toBeGreaterThan(Date.now());
});
