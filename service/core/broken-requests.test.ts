import { once } from 'node:events';
import { readdirSync, rmSync } from 'node:fs';
import { request } from 'node:http';
import { connect } from 'node:net';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { setDeadlineReminders } from '#contract/deadlines.ts';
import { workOf } from '#tests/work.ts';
import { useService } from './service.double.ts';

const { address, db, person, service, soon } = useService();

const reports = () => db().all('SELECT path, stack FROM error_reports WHERE description IS NULL');

test.each([
  ['lists', '['.repeat(100_000) + ']'.repeat(100_000)],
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
  const drafts = () => readdirSync(join(service().dataFolder, 'files/drafts'));
  await soon(() => expect(drafts()).toHaveLength(1));
  socket.destroy();
  await soon(() => expect(drafts()).toEqual([]));
  expect(await send('GET', '/user/me')).toMatchObject({ status: 200 });
  expect(reports()).toEqual([]);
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

test('thousands of values where a few can be chosen are refused at once', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const reminders = Array<7>(50_000).fill(7);
  const work = await workOf(async () => {
    const refused = await call(setDeadlineReminders, { params: { deadlineId: 'x' }, body: { reminders } });
    expect(refused).toMatchObject({ code: 'INVALID_REQUEST', field: 'reminders' });
  });
  expect(work).toBeLessThan(2000);
});
