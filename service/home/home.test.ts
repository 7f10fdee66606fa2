import { expect, test } from 'vitest';
import { listDespatchAdvices, listReceiptAdvices } from '#contract/despatch-advices.ts';
import { startAutomaticSync } from '#contract/exchange.ts';
import { getControlCenter } from '#contract/home.ts';
import { decideInvoice, searchInvoices } from '#contract/invoices.ts';
import { dayOf } from '../core/days.ts';
import { useService } from '../core/service.double.ts';

const { person, db, soon } = useService();

test('the home tells the same as the lists, before and after a synchronisation', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const list = async () => {
    const sides = (['sales', 'purchase'] as const).map((sales_type) =>
      call(searchInvoices, { query: { sales_type, per_page: 500 } })
    );
    return (await Promise.all(sides)).flatMap(({ data }) => data);
  };
  const countDespatches = async () => {
    const lists = [listDespatchAdvices, listReceiptAdvices].flatMap((endpoint) =>
      ['OUT', 'IN'].map((dir) => call(endpoint, { headers: { dir } }))
    );
    const advices = (await Promise.all(lists)).flatMap(({ data }) => data);
    return advices.filter(({ lifecycle }) => lifecycle?.status_group === 'needs_action').length;
  };
  const countWaiting = async () =>
    (await list()).filter(({ lifecycle }) => lifecycle.next_action).length + (await countDespatches());

  const before = await call(getControlCenter);
  for (const { count, items, others } of before.actions.groups) {
    expect(items.length + others.reduce((sum, other) => sum + other.count, 0)).toBe(count);
  }
  const drafts = await call(searchInvoices, {
    query: { sales_type: 'sales', status: 'draft', type: 'foreign' }
  });
  const shown = before.actions.groups[0]!.items.filter(({ id }) =>
    drafts.data.some((draft) => draft.id === id)
  );
  expect(drafts.total_items - shown.length).toBe(
    before.actions.groups[0]!.others.find(({ list }) => list === 'sales_abroad')?.count ?? 0
  );
  expect(before.actions.total).toBe(await countWaiting());
  expect(before).toMatchObject({ sync: null, setup: { missing_count: 0, steps: [] } });

  const month = `${dayOf(new Date().toISOString()).slice(0, 7)}-01`;
  const issued = await call(searchInvoices, {
    query: { sales_type: 'sales', exclude_foreign: true, status: 'sent,not_sef', date_from: month }
  });
  expect(before.statistics).toContainEqual({ key: 'issued', count: issued.total_items });

  await call(startAutomaticSync, { body: { company_id: companyId } });
  const after = await soon(async () => {
    const home = await call(getControlCenter);
    expect(home.sync?.status).toBe('completed');
    return home;
  });
  const fetched = after.sync!.result!.purchase_synced;
  expect(fetched).toBeGreaterThan(0);
  expect(after.actions.total).toBe(before.actions.total + fetched);
  expect(after.actions.total).toBe(await countWaiting());

  const waiting = after.actions.groups[0]!.items.find(({ next_action: deed }) => deed === 'decide')!;
  const { e_invoice_id: exchangeId } = (await list()).find(({ id }) => id === waiting.document_id)!;
  await call(decideInvoice, { body: { e_invoice_id: Number(exchangeId), decision: 'accept' } });
  const settled = await call(getControlCenter);
  expect(settled.actions.total).toBe(after.actions.total - 1);
  expect(settled.changes.items[0]).toMatchObject({
    id: waiting.id,
    direction: 'purchase',
    status: 'Approved'
  });
});

test('the home offers no synchronisation without an exchange, and no invoice without invoicing', async () => {
  const { call, companyId } = await person('milica.saric', 'Triglav');
  const { quick_actions: actions } = await call(getControlCenter);
  expect(actions.map(({ id }) => id)).toEqual(expect.not.arrayContaining(['sync']));
  expect(actions).toContainEqual({ id: 'invoice', disabled_reason: null });
  db().run(
    "UPDATE companies SET modules = json_set(modules, '$.invoicing', json('false')) WHERE id = :companyId",
    {
      companyId
    }
  );
  const { quick_actions: left } = await call(getControlCenter);
  expect(left.map(({ id }) => id)).toEqual(expect.not.arrayContaining(['invoice']));
});
