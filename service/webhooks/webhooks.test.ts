import { createHmac } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  createWebhook,
  getWebhookDelivery,
  getWebhookSecret,
  listWebhookDeliveries,
  listWebhooks,
  resendWebhookDelivery,
  updateWebhook
} from '#contract/webhooks.ts';
import { emit } from '../core/events.ts';
import { useService } from '../core/service.double.ts';

const { person, db, soon, address } = useService();

type Notice = { path: string; headers: IncomingHttpHeaders; body: string };
const received: Notice[] = [];
/** How the receiver answers at each of its addresses. */
const answers: Record<string, number> = {
  '/takes': 200,
  '/takes?kljuc=tajni': 200,
  '/refuses': 400,
  '/redirects': 307
};
const receiver = createServer((request, response) => {
  let body = '';
  request.on('data', (part: Buffer) => (body += part.toString()));
  request.on('end', () => {
    const path = request.url ?? '';
    received.push({ path, headers: request.headers, body });
    const status = answers[path];
    // The last of them never answers.
    if (status) response.writeHead(status, { Location: '/takes' }).end('{"said":true}');
  });
});
let host = '';
const known = process.env.VELMORA_INNER_HOSTS;

beforeAll(async () => {
  receiver.listen(0, '127.0.0.1');
  await once(receiver, 'listening');
  host = `127.0.0.1:${(receiver.address() as AddressInfo).port}`;
  process.env.VELMORA_INNER_HOSTS = host;
});
afterAll(() => {
  if (known === undefined) delete process.env.VELMORA_INNER_HOSTS;
  else process.env.VELMORA_INNER_HOSTS = known;
  receiver.closeAllConnections();
  receiver.close();
});

const formOf = (path: string) => ({
  url: `http://${host}${path}`,
  description: '',
  events: ['payable.submitted' as const],
  is_active: true
});

test('each address hears of what it asked for, signed, and a silent one holds up nobody', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  for (const path of ['/silent', '/refuses', '/redirects']) await call(createWebhook, { body: formOf(path) });
  const { id } = await call(createWebhook, { body: formOf('/takes') });
  const happen = () =>
    db().transaction(() => {
      const { id: caseId } = db().one<{ id: string }>(
        'SELECT id FROM ap_cases WHERE company_id = :companyId LIMIT 1',
        { companyId }
      )!;
      emit(db(), 'payable.submitted', { companyId, caseId });
      emit(db(), 'stock.changed', {
        ...db().one<{ warehouseId: string; sellableId: string }>(
          'SELECT warehouse_id AS warehouseId, sellable_id AS sellableId FROM stock_items LIMIT 1'
        )!,
        quantity: 1
      });
    });
  happen();
  await soon(() => expect(received.map(({ path }) => path)).toContain('/takes'));

  const { headers, body } = received.find(({ path }) => path === '/takes')!;
  const { secret } = await call(getWebhookSecret, { params: { webhookId: id } });
  const signature = createHmac('sha256', Buffer.from(secret.replace('whsec_', ''), 'base64'))
    .update(`${String(headers['webhook-id'])}.${String(headers['webhook-timestamp'])}.${body}`)
    .digest('base64');
  expect(headers['webhook-signature']).toBe(`v1,${signature}`);
  expect(JSON.parse(body)).toMatchObject({ type: 'payable.submitted', data: { company_id: companyId } });

  const list = async () =>
    (await call(listWebhookDeliveries, { query: { event: 'payable.submitted' } })).deliveries;
  await soon(async () =>
    expect(
      Object.fromEntries((await list()).map(({ url, status }) => [new URL(url).pathname, status]))
    ).toEqual({
      '/takes': 'delivered',
      '/refuses': 'retrying',
      // The notice must not reach an address that nobody has named.
      '/redirects': 'retrying',
      '/silent': 'pending'
    })
  );
  const refused = (await list()).find(({ url }) => url.endsWith('/refuses'))!;
  const params = { webhookDeliveryId: refused.id };
  expect(await call(getWebhookDelivery, { params })).toMatchObject({
    last_response_body: '{"said":true}',
    attempts: [{ response_status: 400, error: '' }]
  });
  answers['/refuses'] = 204;
  await call(resendWebhookDelivery, { params });
  await soon(async () =>
    expect(await call(getWebhookDelivery, { params })).toMatchObject({ status: 'delivered' })
  );
});

test('after an outage all goes out in its order, and an event that fails alone holds up no other', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const { id: caseId } = db().one<{ id: string }>('SELECT id FROM ap_cases LIMIT 1')!;
  await call(createWebhook, { body: formOf('/away') });
  const happen = () => db().transaction(() => emit(db(), 'payable.submitted', { companyId, caseId }));
  const mine = "webhook_id = (SELECT id FROM webhooks WHERE url LIKE '%/away')";
  const at = (path: string) =>
    received.filter((notice) => notice.path === path).map(({ headers }) => String(headers['webhook-id']));
  answers['/away'] = 503;
  happen();
  await soon(() => expect(at('/away')).toHaveLength(1));
  happen();
  // Two that fail after each other mean that nobody is there.
  await soon(() => expect(at('/away')).toHaveLength(2));
  happen();
  const order = db()
    .all<{ id: string }>(`SELECT id FROM webhook_deliveries WHERE ${mine} ORDER BY created_at, id`)
    .map(({ id }) => id);
  expect(order).toHaveLength(3);
  answers['/away'] = 200;
  // As after its rest, in a new job.
  db().run("UPDATE webhooks SET resting_until = NULL WHERE url LIKE '%/away'");
  db().run(
    `UPDATE webhook_deliveries SET next_attempt_at = created_at WHERE status = 'retrying' AND ${mine}`
  );
  db().run("DELETE FROM jobs WHERE type = 'WEBHOOK' AND status = 'queued'");
  happen();
  await soon(() => expect(at('/away')).toHaveLength(6));
  expect(at('/away').slice(2, 5)).toEqual(order);

  // Whoever sends one again, since his program is back, gets the others in their order, too.
  answers['/away'] = 503;
  for (const count of [7, 8]) {
    happen();
    await soon(() => expect(at('/away')).toHaveLength(count));
  }
  happen();
  answers['/away'] = 200;
  const waiting = db().all<{ id: string }>(
    `SELECT id FROM webhook_deliveries WHERE status <> 'delivered' AND ${mine} ORDER BY id`
  );
  await call(resendWebhookDelivery, { params: { webhookDeliveryId: waiting[2]!.id } });
  await soon(() => expect(at('/away')).toHaveLength(11));
  expect(at('/away').slice(8)).toEqual(waiting.map(({ id }) => id));
  db().run("DELETE FROM webhooks WHERE url LIKE '%/away'");
});

test('while a company is disabled its notices wait, and go out in their order once it is enabled', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const { id: caseId } = db().one<{ id: string }>('SELECT id FROM ap_cases LIMIT 1')!;
  answers['/rests'] = 200;
  const { id } = await call(createWebhook, { body: formOf('/rests') });
  const happen = () => db().transaction(() => emit(db(), 'payable.submitted', { companyId, caseId }));
  const sent = () =>
    received.filter(({ path }) => path === '/rests').map(({ headers }) => headers['webhook-id']);
  const disable = (at: string | null) =>
    db().run('UPDATE companies SET disabled_at = :at WHERE id = :companyId', { at, companyId });
  disable(new Date().toISOString());
  happen();
  await soon(() =>
    expect(
      db().one("SELECT 1 FROM jobs WHERE line = :id AND status = 'queued' AND start_at > :soon", {
        id,
        soon: new Date(Date.now() + 60_000).toISOString()
      })
    ).toBeDefined()
  );
  expect(sent()).toEqual([]);
  disable(null);
  happen();
  await soon(() => expect(sent()).toHaveLength(2));
  const order = db().all<{ id: string }>(
    'SELECT id FROM webhook_deliveries WHERE webhook_id = :id ORDER BY created_at, id',
    { id }
  );
  expect(sent()).toEqual(order.map((delivery) => delivery.id));
  db().run('DELETE FROM webhooks WHERE id = :id', { id });
});

test('a password in an address is known to its receiver alone', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const url = `http://prodavnica:tajna@${host}/takes?kljuc=tajni`;
  const { id, version } = await call(createWebhook, { body: { ...formOf(''), url } });
  const kept = db().one<{ url: string; sealed_url: string }>('SELECT * FROM webhooks WHERE id = :id', {
    id
  })!;
  expect(kept.url).toBe(`http://${host}/takes`);
  expect(JSON.stringify(kept)).not.toMatch(/tajn/);
  const body = { ...formOf(''), url, description: 'Prodavnica', version };
  expect(await call(updateWebhook, { params: { webhookId: id }, body })).toMatchObject({ url });
  received.length = 0;
  db().transaction(() => {
    const sent = db().one<{ companyId: string; caseId: string }>(
      'SELECT company_id AS companyId, ap_cases.id AS caseId FROM ap_cases JOIN webhooks USING (company_id) WHERE webhooks.id = :id LIMIT 1',
      { id }
    )!;
    emit(db(), 'payable.submitted', sent);
  });
  await soon(() =>
    expect(received.find(({ path }) => path === '/takes?kljuc=tajni')?.headers.authorization).toBe(
      `Basic ${btoa('prodavnica:tajna')}`
    )
  );
});

test('nothing inside is called, by whatever name, nor this service itself', async () => {
  const { call } = await person('milica.saric', 'Triglav');
  const addresses = [
    address(),
    address().replace('127.0.0.1', '2130706433'),
    'http://localhost:9/',
    'http://[::1]:9/',
    'http://[::ffff:127.0.0.1]/',
    'http://169.254.169.254/',
    'https://192.168.1.1/'
  ];
  for (const url of addresses)
    expect(await call(createWebhook, { body: { ...formOf(''), url } }), url).toMatchObject({
      code: 'WEBHOOK_ADDRESS_REFUSED'
    });
});

test('a company has only so many addresses, and one that is given up says so', async () => {
  const { call, companyId } = await person('milica.saric', 'Triglav');
  const created = [];
  for (let count = 0; count < 5; count += 1)
    created.push(await call(createWebhook, { body: formOf(`/${count}`) }));
  expect(await call(createWebhook, { body: formOf('/more') })).toMatchObject({ code: 'WEBHOOK_LIMIT' });
  expect((await call(listWebhooks)).meta).toMatchObject({ active_count: 5, total_count: 5 });

  const { id } = created[0]!;
  db().run("UPDATE webhooks SET failing_since = '2026-01-01T00:00:00.000Z', url = :url WHERE id = :id", {
    id,
    url: 'http://127.0.0.1:9/'
  });
  const { id: caseId } = db().one<{ id: string }>('SELECT id FROM ap_cases LIMIT 1')!;
  db().transaction(() => emit(db(), 'payable.submitted', { companyId, caseId }));
  await soon(async () =>
    expect((await call(listWebhooks)).webhooks.find((one) => one.id === id)).toMatchObject({
      is_active: false,
      is_given_up: true
    })
  );
  expect(db().one("SELECT 1 FROM notifications WHERE notification_type = 'webhook_given_up'")).toBeDefined();
  const again = await call(updateWebhook, { params: { webhookId: id }, body: formOf('/0') });
  expect(again).toMatchObject({ is_active: true, is_given_up: false });
});
