import { expect, test } from 'vitest';
import { getSpending } from '#contract/spending.ts';
import { useService } from '../core/service.double.ts';

const { person, db } = useService();

test('spending adds up within each currency, in every breakdown alike, without what was rejected', async () => {
  const milica = await person('milica.saric', 'Sava');
  const period = { date_from: '2020-01-01', date_to: '2100-01-01' };
  const read = () => milica.call(getSpending, { query: period });
  const spending = await read();
  expect(spending.map(({ currency }) => currency).sort()).toEqual(['EUR', 'RSD']);
  const cents = (amounts: { amount: string }[]) =>
    amounts.reduce((sum, { amount }) => sum + Math.round(Number(amount) * 100), 0);
  for (const { total, category_breakdown: categories, months } of spending) {
    const whole = Math.round(Number(total) * 100);
    expect(cents(categories)).toBe(whole);
    expect(cents(months)).toBe(whole);
  }

  const euros = (list: typeof spending) => list.find(({ currency }) => currency === 'EUR')!;
  const invoice = db().one<{ id: string; invoice_number: string; total_to_pay: number }>(
    "SELECT * FROM invoices WHERE company_id = :id AND sales_type = 'purchase' AND currency = 'EUR'",
    { id: milica.companyId }
  )!;
  db().update('invoices', invoice.id, { e_invoice_status: 'Rejected' });
  const less = Number(euros(spending).total) - Number(euros(await read()).total);
  expect(less).toBeCloseTo(invoice.total_to_pay / 100);

  // A bill that was paid by card counts whole, whatever advance its seller still has, and an advance once.
  const { total: before } = euros(await read());
  const add = (more: object) => db().insert('invoices', { ...invoice, e_invoice_id: null, ...more });
  add({ id: 'hotel', total_to_pay: 0, prepaid: 12_200 });
  const checkSpent = async (spent: number) => {
    const { total, ...by } = euros(await read());
    expect(Number(total) - Number(before)).toBeCloseTo(spent);
    for (const amounts of [by.category_breakdown, by.months, by.vendor_breakdown])
      expect(cents(amounts)).toBe(Math.round(Number(total) * 100));
  };
  await checkSpent(122);
  add({ id: 'advance', type: '386', total_to_pay: 10_000, prepaid: 0 });
  await checkSpent(222);
  add({ id: 'delivery', total_to_pay: 2000, prepaid: 10_000 });
  db().insert('invoice_links', {
    invoice_id: 'delivery',
    link_type: 'advance_applied',
    target_kind: 'invoice',
    target_id: 'advance',
    amount: 10_000,
    created_at: '2026-05-07T10:00:00Z'
  });
  await checkSpent(242);

  // Another one names the same advance, of which the first has taken what was another's.
  db().insert('advances', {
    invoice_id: 'advance',
    tax_category: 'S20',
    tax: '20',
    amount: 10_000,
    used: 10_000
  });
  add({ id: 'second', total_to_pay: 1000, prepaid: 4000 });
  const named = { source_invoices: [{ invoice_number: invoice.invoice_number }] };
  db().insert('invoice_contents', { invoice_id: 'second', request_data: JSON.stringify({ invoice: named }) });
  await checkSpent(252);

  const none = { date_from: '2019-01-01', date_to: '2019-01-01' };
  expect(await milica.call(getSpending, { query: none })).toEqual([]);
});
