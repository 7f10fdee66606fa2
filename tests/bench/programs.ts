import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { hashSecret } from '#service/core/access.ts';
import { emit } from '#service/core/events.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { signIn } from '../sign-in.ts';
import { middleTime, type Figure } from './figure.ts';

const waiting = 10_000;

/** A program is served like a person, and hears of what happens though another one is silent. */
export async function measure(): Promise<Figure[]> {
  let heardAt = 0;
  const receiver = createServer((request, response) => {
    if (request.url !== '/takes') return;
    heardAt ||= performance.now();
    response.end();
  }).listen(0, '127.0.0.1');
  await once(receiver, 'listening');
  const host = `127.0.0.1:${(receiver.address() as AddressInfo).port}`;
  process.env.VELMORA_INNER_HOSTS = host;
  const { address, service, stop } = await startTemporaryService();
  try {
    const { db } = service;
    const { id } = db.one<{ id: string }>(`SELECT id FROM companies WHERE pib = '108734526'`)!;
    const key = { id: 'bench', company_id: id, name: 'ERP' };
    const created_at = new Date().toISOString();
    db.insert('roles', { ...key, permissions: '["*"]' });
    db.insert('api_keys', {
      ...key,
      key_hash: hashSecret('vk_bench'),
      role_ids: '["bench"]',
      families: '["partners:read"]',
      is_reviewed: 1,
      rate_limit: 100_000,
      created_at
    });
    const read = (headers: Record<string, string>) =>
      middleTime(async () => {
        const answer = await fetch(`${address}/v1/company/${id}/partners`, { headers });
        if (!answer.ok) throw new Error(await answer.text());
        await answer.text();
      }, 101);
    const person = await read({ ...(await signIn(address, 'milica.saric')), company_id: id });
    const program = await read({ Authorization: 'Bearer vk_bench' });

    const add = (webhookId: string, events: string) =>
      db.insert('webhooks', {
        id: webhookId,
        company_id: id,
        url: `http://${host}/${webhookId}`,
        description: '',
        events: JSON.stringify([events]),
        secret: db.vault.seal('whsec_'),
        is_active: 1,
        created_at
      });
    add('silent', 'stock.changed');
    add('takes', 'payable.submitted');
    db.run(
      `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers LIMIT ${waiting})
       INSERT INTO webhook_deliveries (id, company_id, webhook_id, event, body, status, created_at, next_attempt_at)
       SELECT 'bench-' || n, :id, 'silent', 'stock.changed', '{}', 'pending', :created_at, :created_at FROM numbers`,
      { id, created_at }
    );
    const stock = db.one<{ warehouseId: string; sellableId: string }>(
      'SELECT warehouse_id AS warehouseId, sellable_id AS sellableId FROM stock_items LIMIT 1'
    )!;
    db.transaction(() => emit(db, 'stock.changed', { ...stock, quantity: 1 }));
    const { caseId } = db.one<{ caseId: string }>('SELECT id AS caseId FROM ap_cases LIMIT 1')!;
    await pause(500);
    const start = performance.now();
    db.transaction(() => emit(db, 'payable.submitted', { companyId: id, caseId }));
    while (!heardAt && performance.now() - start < 5000) await pause(5);
    const delay = heardAt ? heardAt - start : Infinity;
    return [
      {
        name: 'a call with a key, beside that of a person',
        value: `${(program / person).toFixed(2)} times`,
        limit: 'takes less than 1.3 times as long',
        ok: program < person * 1.3
      },
      {
        name: 'a webhook while 10,000 wait for a silent address',
        value: `${delay.toFixed(0)} ms`,
        limit: 'at most 1000 ms',
        ok: delay <= 1000
      }
    ];
  } finally {
    receiver.closeAllConnections();
    receiver.close();
    await stop();
  }
}
