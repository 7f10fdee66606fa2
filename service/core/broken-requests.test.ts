import { once } from 'node:events';
import { readdirSync, rmSync, statSync } from 'node:fs';
import { request } from 'node:http';
import { connect } from 'node:net';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { setDeadlineReminders } from '#contract/deadlines.ts';
import { createInvoice } from '#contract/invoices.ts';
import { workOf } from '#tests/work.ts';
import { useService } from './service.double.ts';

const { address, companyId, db, person, service, soon } = useService();

afterEach(() => vi.useRealTimers());

/** The sizes of what is being uploaded. */
const drafts = () => {
  const folder = join(service().dataFolder, 'files/drafts');
  return readdirSync(folder).map((name) => statSync(join(folder, name)).size);
};
const reports = () => db().all('SELECT path, stack FROM error_reports WHERE description IS NULL');

test.each([
  ['lists', '['.repeat(50_000) + ']'.repeat(50_000)],
  ['records', `${'{"a":'.repeat(50_000)}1${'}'.repeat(50_000)}`]
])('deeply nested %s are refused, and no fault of the service', async (_case, text) => {
  const { headers } = await person('milica.saric', 'Sava');
  const answer = await fetch(`${address()}/v1/user/preferences`, {
    method: 'PATCH',
    headers: { ...headers, 'Content-Type': 'application/json' },
    body: `{"navigation":{"itemOrder":{"a":${text}}}}`
  });
  expect(answer.status).toBe(400);
  expect(reports()).toEqual([]);
});

test('an address whose last part is missing leads to no record', async () => {
  const { send } = await person('milica.saric', 'Sava');
  expect(await send('DELETE', '/share/received-rules/')).toMatchObject({ status: 404 });
  expect(reports()).toEqual([]);
});

test('an upload that breaks off is refused, and one whose sender has gone leaves no report', async () => {
  const { headers, companyId, send } = await person('milica.saric', 'Sava');
  const start = `--x\r\nContent-Disposition: form-data; name="file"; filename="a.pdf"\r\n\r\n%PDF`;
  const path = `/v1/company/${companyId}/invoices/import`;
  const answer = await fetch(address() + path, {
    method: 'POST',
    headers: { ...headers, 'Content-Type': 'multipart/form-data; boundary=x' },
    body: start
  });
  expect(answer.status).toBe(400);

  const { hostname, port } = new URL(address());
  const socket = connect(Number(port), hostname);
  const lines = Object.entries({
    ...headers,
    Host: `${hostname}:${port}`,
    'Content-Type': 'multipart/form-data; boundary=x',
    'Content-Length': '100000'
  });
  socket.write(
    `POST ${path} HTTP/1.1\r\n${lines.map(([name, value]) => `${name}: ${value}\r\n`).join('')}\r\n${start}`
  );
  await soon(() => expect(drafts()).toHaveLength(1));
  socket.destroy();
  await soon(() => expect(drafts()).toEqual([]));
  expect(await send('GET', '/user/me')).toMatchObject({ status: 200 });
  expect(reports()).toEqual([]);
});

test('an upload that stands still ends, and nothing of it stays; a slow one goes on', async () => {
  const { headers, companyId } = await person('milica.saric', 'Sava');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const begin = () => {
    const sending = request(`${address()}/v1/company/${companyId}/invoices/import`, {
      method: 'POST',
      headers: { ...headers, 'Content-Type': 'multipart/form-data; boundary=x' }
    });
    sending.write(`--x\r\nContent-Disposition: form-data; name="file"; filename="a.pdf"\r\n\r\n%PDF`);
    return { sending, answer: once(sending, 'response') };
  };
  const [slow, still] = [begin(), begin()];
  await soon(() => expect(drafts()).toEqual([4, 4]));
  for (let size = 5; size < 8; size++) {
    vi.advanceTimersByTime(15_000);
    slow.sending.write('x');
    await soon(() => expect(drafts()).toContain(size));
  }
  expect(await still.answer).toMatchObject([{ statusCode: 408 }]);
  expect(drafts()).toEqual([7]);
  slow.sending.end('\r\n--x--\r\n');
  expect(await slow.answer).toMatchObject([{ statusCode: 200 }]);
});

test('an upload that can’t be stored is taken in all the same: browsers read no answer before they have sent all', async () => {
  const { headers, companyId } = await person('milica.saric', 'Sava');
  // As if the disk failed.
  rmSync(join(service().dataFolder, 'files/drafts'), { recursive: true });
  const sending = request(`${address()}/v1/company/${companyId}/invoices/import`, {
    method: 'POST',
    headers: { ...headers, 'Content-Type': 'multipart/form-data; boundary=x' }
  });
  const answer = once(sending, 'response');
  const isSent = once(sending, 'finish');
  sending.end(
    `--x\r\nContent-Disposition: form-data; name="file"; filename="a.pdf"\r\n\r\n${'x'.repeat(3e7)}\r\n--x--\r\n`
  );
  await isSent;
  expect(await answer).toMatchObject([{ statusCode: 500 }]);
  sending.destroy();
});

const repeat = (part: string, megabytes: number) => part.repeat((megabytes * 1e6) / part.length);

test.each([
  ['a sign-in', '/user/login', `{"login":[${repeat('[],', 2)}0]}`, 413],
  [
    'an invoice of somebody unknown',
    '/company/:companyId/invoices',
    `{"items":[${repeat('{},', 2)}{}]}`,
    401
  ],
  ['a program that asks for access', '/oauth/token', repeat('a&', 0.1), 413],
  ['an unknown assistant', '/mcp', `[${repeat('[],', 2)}0]`, 401]
])('%s brings only what belongs to it', async (_case, path, body, status) => {
  const type = path.startsWith('/oauth') ? 'application/x-www-form-urlencoded' : 'application/json';
  const sending = request(`${address()}/v1${path.replace(':companyId', companyId('Sava'))}`, {
    method: 'POST',
    headers: { 'Content-Type': type, 'Content-Length': body.length }
  });
  // Refused before anything of it has come.
  sending.flushHeaders();
  expect(await once(sending, 'response')).toMatchObject([{ statusCode: status }]);
  sending.destroy();
});

test('whoever is known brings long lists, and no more values than these can have', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const line = {
    name: 'Orman od hrastovog furnira',
    jm_price: 100,
    quantity: 2,
    jm: 'H87',
    tax_category: 'S20',
    tax: '20'
  };
  const invoice = {
    type: '380' as const,
    invoice_date: '2026-03-02',
    currency: 'RSD',
    client_firm_name: 'Voćar'
  };
  const create = (operation: string, items: (typeof line)[]) =>
    call(createInvoice, { body: { operation_id: operation, for_approval: true, invoice, items } });
  expect(await create('long', Array<typeof line>(1000).fill(line))).toMatchObject({ status: 'draft' });
  expect(await create('overfull', Array<never>(150_000).fill(0 as never))).toMatchObject({
    error: 'This request holds too many values'
  });
});

test('a form brings only what its fields can hold', async () => {
  const { send } = await person('milica.saric', 'Sava');
  const form = new FormData();
  for (let field = 0; field < 8; field++) form.set(`field-${field}`, repeat('x', 0.05));
  expect(await send('POST', '/office/signatures', form)).toMatchObject({
    status: 413,
    body: { code: 'FORM_TOO_LARGE' }
  });
});

test('thousands of values where a few can be chosen are refused at once', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const reminders = Array<7>(50_000).fill(7);
  const work = await workOf(async () => {
    const refused = await call(setDeadlineReminders, { params: { deadlineId: 'x' }, body: { reminders } });
    expect(refused).toMatchObject({ code: 'INVALID_REQUEST', field: 'reminders' });
  });
  expect(work).toBeLessThan(2000);
});
