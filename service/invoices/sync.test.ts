import { expect, test } from 'vitest';
import { startAutomaticSync, startExchangeSync, type SyncResult } from '#contract/exchange.ts';
import { searchInvoices } from '#contract/invoices.ts';
import { getControlCenter } from '#contract/home.ts';
import { getJob, stopJob } from '#contract/jobs.ts';
import { listNotifications } from '#contract/notifications.ts';
import { useService } from '../core/service.double.ts';

const { person, soon, db } = useService();

test('a synchronisation brings in what waits at the exchange, once', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const count = async () => (await call(searchInvoices, { query: { sales_type: 'purchase' } })).total_items;
  const finish = async ({ job }: { job: { id: string } }) =>
    soon(async () => {
      const done = await call(getJob, { params: { jobId: job.id } });
      expect(done.status).toBe('completed');
      return done;
    });

  // What people fetch by hand leaves no gap in what is fetched by itself.
  const nextYears = { from_date: '2098-01-01', to_date: '2099-12-31' };
  await finish(await call(startExchangeSync, { body: { company_id: companyId, ...nextYears } }));

  const before = await count();
  const { result, counters, logs } = await finish(
    await call(startAutomaticSync, { body: { company_id: companyId } })
  );
  expect(result).toMatchObject({ purchase_synced: 8, sales_synced: 2, sales_changes: expect.any(Number) });
  expect(counters).toContainEqual({ key: 'purchase_synced', value: 8 });
  expect(await count()).toBe(before + 8);
  expect(logs).toContainEqual(
    expect.objectContaining({ message: expect.stringMatching(/^Izlazna faktura .+preuzeta$/) })
  );
  const { sync } = await call(getControlCenter);
  expect(sync?.fetched[0]).toMatchObject({ kind: 'invoice', amount: expect.stringMatching(/\.\d\d$/) });
  const { notifications } = await call(listNotifications);
  expect(notifications).toContainEqual(
    expect.objectContaining({ notification_type: 'invoice_fetched', group_count: 2 })
  );

  const period = { from_date: '2020-01-01', to_date: '2099-12-31' };
  const again = await call(startExchangeSync, { body: { company_id: companyId, ...period } });
  expect((await finish(again)).result).toMatchObject({
    purchase_synced: 0,
    sales_synced: 0,
    sales_changes: 0
  });
  expect(
    await call(startExchangeSync, {
      body: { company_id: companyId, from_date: '2026-02-01', to_date: '2026-01-01' }
    })
  ).toMatchObject({ code: 'PERIOD_INVALID' });
});

test('what a stopped synchronisation has told is no news for the next one', async () => {
  const { call, companyId } = await person('vrsac.nabavka', 'Vršac');
  const finish = async ({ job }: { job: { id: string } }, status: string) =>
    soon(async () => {
      const done = await call(getJob, { params: { jobId: job.id } });
      expect(done.status).toBe(status);
      return done.result as SyncResult;
    });
  const stopped = await call(startAutomaticSync, { body: { company_id: companyId } });
  await soon(async () =>
    expect((await call(getJob, { params: { jobId: stopped.job.id } })).status).toBe('running')
  );
  await call(stopJob, { params: { jobId: stopped.job.id } });
  const told = await finish(stopped, 'cancelled');
  expect(told.dispatch_advice_changes).toBeGreaterThan(0);
  const next = await finish(await call(startAutomaticSync, { body: { company_id: companyId } }), 'completed');
  expect(next.dispatch_advice_changes).toBe(0);
});

test('an accountant whose client has left reads nothing more of the jobs that he began there', async () => {
  const { call, companyId } = await person('ana.kovac', 'Sava');
  const { job } = await call(startAutomaticSync, { body: { company_id: companyId } });
  const read = () => call(getJob, { params: { jobId: job.id } });
  expect(await read()).toMatchObject({ id: job.id });
  db().run('UPDATE accountant_clients SET ended_at = since WHERE client_id = :companyId', { companyId });
  expect(await read()).toMatchObject({ code: 'NOT_FOUND' });
});
