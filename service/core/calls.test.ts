import { randomBytes } from 'node:crypto';
import { readdir, readlink } from 'node:fs/promises';
import { Readable } from 'node:stream';
import Type from 'typebox';
import { describe, expect, test } from 'vitest';
import { anyone, Bytes, company, endpoint, Nothing, operator } from '#contract/endpoint.ts';
import { Id } from '#contract/shapes.ts';
import { hashSecret } from './access.ts';
import { during } from './events.ts';
import { companyOf, FileAnswer, handle } from './handle.ts';
import { defineJob, startJob } from './jobs.ts';
import { useService } from './service.double.ts';

declare module './events.ts' {
  interface EventMap {
    'shelf.filled': { count: number };
  }
}

// A small feature, as any other: boxes on the shelf of a company.
const shelf: { id: string; companyId: string; count: number }[] = [];
const heard: number[] = [];
const Box = Type.Object({ id: Id, count: Type.Integer() });

const fill = endpoint('POST', '/company/:companyId/shelf', {
  access: company.archive('archive-document'),
  body: Type.Object({
    count: Type.Integer({ minimum: 1 }),
    operation_id: Type.Optional(Id),
    api_key: Type.Optional(Id)
  }),
  answer: Box
});
const look = endpoint('GET', '/boxes/:boxId', { access: company(), answer: Box });
const keep = endpoint('POST', '/company/:companyId/shelf/picture', {
  access: company(),
  files: 1,
  answer: Bytes
});
const show = endpoint('GET', '/company/:companyId/shelf/picture/:hash', {
  access: company(),
  answer: Bytes
});
const pour = endpoint('GET', '/company/:companyId/shelf/water', { access: company(), answer: Bytes });
const weigh = endpoint('GET', '/company/:companyId/shelf/weight', { access: company(), answer: Nothing });
const sweep = endpoint('POST', '/shelf/sweep/:sweepToken', { access: anyone, secretParams: ['sweepToken'] });
const inspect = endpoint('GET', '/admin/shelf', { access: operator, answer: Type.Array(Box) });

handle(fill, ({ body, company: { id }, emit }) => {
  const box = { id: `box-${shelf.length}`, companyId: id, count: body.count };
  shelf.push(box);
  emit('shelf.filled', { count: body.count });
  if (body.count > 99) throw new Error('The shelf has fallen down');
  return { id: box.id, count: box.count };
});
companyOf('boxId', (_db, id) => shelf.find((box) => box.id === id)?.companyId);
handle(look, ({ params }) => {
  const { id, count } = shelf.find((box) => box.id === params.boxId)!;
  return { id, count };
});
handle(
  keep,
  ({ uploads: [picture] }) => new FileAnswer('Polica č.png', picture!.type, { hash: picture!.hash })
);
handle(show, ({ params: { hash } }) => new FileAnswer('Polica č.png', 'image/png', { hash }));
let isPouring = false;
async function* water() {
  isPouring = true;
  try {
    for (;;) yield Buffer.alloc(10_000);
  } finally {
    isPouring = false;
  }
}
handle(pour, () => new FileAnswer('Voda.bin', 'application/octet-stream', Readable.from(water())));
let weighed = 0;
handle(weigh, () => {
  weighed += 1;
  for (const end = performance.now() + 10; performance.now() < end;);
});
handle(sweep, () => {});
handle(inspect, () => []);
defineJob<number>('SHELF_COUNT', async (_job, count) => heard.push(count));
during('shelf.filled', (db, { count }) => startJob(db, 'SHELF_COUNT', {}, count));

const running = useService();
const auditOf = (action: string) =>
  running
    .db()
    .one<{ path: string; details: string; user_id: string }>(
      'SELECT path, details, user_id FROM audit_log WHERE action = :action ORDER BY id DESC LIMIT 1',
      { action }
    );

describe('who may call', () => {
  test('a member with the right, and nobody else', async () => {
    const path = `/company/${running.companyId('Sava Oprema d.o.o.')}/shelf`;
    const statusFor = async (login: string) =>
      (await (await running.signIn(login))('POST', path, { count: 1 })).status;

    expect(await statusFor('nikola.djukic')).toBe(200);
    // The accountant firm's people inherit what their client has given them.
    expect(await statusFor('ana.kovac')).toBe(200);
    expect(await statusFor('vrsac.nabavka')).toBe(403);
    expect(await statusFor('operator')).toBe(403);
    expect((await running.stranger('POST', path, { count: 1 })).status).toBe(401);
  });

  test('the company behind a record counts, whatever the header says', async () => {
    const sava = running.companyId('Sava Oprema d.o.o.');
    const box = { id: 'box-of-vrsac', companyId: running.companyId('Vršac Metal d.o.o.'), count: 5 };
    shelf.push(box);
    const milica = await running.signIn('milica.saric');
    const answers = [`${box.id}?company_id=${sava}`, 'unknown'].map((id) => milica('GET', `/boxes/${id}`));
    const [foreign, unknown] = await Promise.all(answers);
    expect(foreign).toMatchObject({ status: 404, body: unknown!.body });
  });

  test('an operator inspects, and works in a company only while a grant lasts', async () => {
    const operatorCalls = await running.signIn('operator');
    const vrsac = running.companyId('Vršac Metal d.o.o.');
    running.letIn('operator', 'Vršac', { permissions: '["settings-access"]', families: '["frame:read"]' });
    expect((await operatorCalls('GET', '/admin/shelf')).status).toBe(200);
    expect((await operatorCalls('GET', `/company/${vrsac}/data`)).status).toBe(200);

    running.db().run("UPDATE support_grants SET ends_at = '2020-01-01T00:00:00.000Z'");
    expect((await operatorCalls('GET', `/company/${vrsac}/data`)).status).toBe(403);
    const milica = await running.signIn('milica.saric');
    expect((await milica('GET', '/admin/shelf')).status).toBe(403);
  });

  test('an API key reaches its own company, and nothing that needs a person', async () => {
    const sava = running.companyId('Sava Oprema d.o.o.');
    const key = { id: 'key', company_id: sava, name: 'ERP' };
    running.db().insert('roles', { ...key, permissions: '["archive-document"]' });
    running.db().insert('api_keys', {
      ...key,
      key_hash: hashSecret('vk_test'),
      role_ids: '["key"]',
      is_reviewed: 1,
      families: '["archive:write"]',
      created_at: '2026-01-01T00:00:00.000Z'
    });
    const erp = running.callWith({ Authorization: 'Bearer vk_test' });
    expect((await erp('POST', `/company/${sava}/shelf`, { count: 2 })).status).toBe(200);
    expect((await erp('GET', `/company/${running.companyId('Vršac Metal d.o.o.')}/data`)).status).toBe(403);
    expect((await erp('GET', '/user/me')).status).toBe(403);
  });

  test('a revoked session ends its next call', async () => {
    const nikola = await running.signIn('nikola.djukic');
    expect((await nikola('GET', '/user/me')).status).toBe(200);
    running.db().run('UPDATE sessions SET revoked_at = :now', { now: new Date().toISOString() });
    expect(await nikola('GET', '/user/me')).toMatchObject({ status: 401, body: { code: 'SESSION_EXPIRED' } });
  });

  test('a page from elsewhere may not call at all', async () => {
    const elsewhere = running.callWith({ Origin: 'https://elsewhere.example' });
    expect(await elsewhere('POST', '/user/logout')).toMatchObject({
      status: 403,
      body: { code: 'ORIGIN_REFUSED' }
    });
  });
});

test('whoever asks for much at once lets others in between, and has his answers in their order', async () => {
  const [milica, nikola] = [
    await running.person('milica.saric', 'Sava'),
    await running.signIn('nikola.djukic')
  ];
  const many = (work: () => Promise<unknown>) => Promise.all(Array.from({ length: 100 }, work));
  // Over lines that are open already, all come at the same time.
  await many(() => milica.call(look, { params: { boxId: shelf[0]!.id } }));
  const all = many(() => milica.call(weigh));
  await running.soon(() => expect(weighed).toBeGreaterThan(0));
  const late = milica.call(weigh).then(() => weighed);
  await nikola('GET', '/user/access');
  await nikola('PATCH', '/user/preferences', {});
  expect(weighed).toBeLessThan(50);
  await all;
  expect(await late, 'those before it aren’t overtaken').toBeGreaterThan(90);
});

describe('a change', () => {
  test('that names its operation happens once', async () => {
    const milica = await running.signIn('milica.saric');
    const path = `/company/${running.companyId('Sava Oprema d.o.o.')}/shelf`;
    const before = shelf.length;
    const first = await milica('POST', path, { count: 3, operation_id: 'one' });
    const second = await milica('POST', path, { count: 3, operation_id: 'one' });
    expect(second.body).toEqual(first.body);
    // Nobody may take something else for done.
    const other = await milica('POST', path, { count: 4, operation_id: 'one' });
    expect(other).toMatchObject({ status: 409, body: { code: 'OPERATION_CONFLICT' } });
    expect(shelf).toHaveLength(before + 1);
  });

  test('is in the audit log, without its secrets', async () => {
    const milica = await running.signIn('milica.saric');
    const path = `/company/${running.companyId('Sava Oprema d.o.o.')}/shelf`;
    await milica('POST', path, { count: 4, api_key: 'vk_secret' });
    expect(auditOf('POST /company/:companyId/shelf')).toMatchObject({ path, details: '{"count":4}' });
    await running.stranger('POST', '/shelf/sweep/abc123');
    expect(auditOf('POST /shelf/sweep/:sweepToken')?.path).toBe('/shelf/sweep/:sweepToken');
  });

  test('starts the jobs of its listeners once it is safe, and none if it is undone', async () => {
    const milica = await running.signIn('milica.saric');
    const path = `/company/${running.companyId('Sava Oprema d.o.o.')}/shelf`;
    await milica('POST', path, { count: 177 });
    await milica('POST', path, { count: 77 });
    await running.jobsDone();
    expect(heard).toContain(77);
    expect(heard).not.toContain(177);
  });
});

test('what does not fit is refused by its field, and a failure leaves a report', async () => {
  const milica = await running.signIn('milica.saric');
  const path = `/company/${running.companyId('Sava Oprema d.o.o.')}/shelf`;
  expect(await milica('POST', path, { count: 0 })).toMatchObject({
    status: 400,
    body: { code: 'INVALID_REQUEST', field: 'count' }
  });
  const failed = await milica('POST', path, { count: 100 });
  expect([failed.status, failed.body]).toEqual([
    500,
    { error: 'The service has failed', code: 'INTERNAL_ERROR' }
  ]);
  const report = { report_id: failed.headers.get('x-velmora-error-report'), description: 'I only filled it' };
  expect((await milica('POST', '/user/error-reports', report)).status).toBe(200);
});

test('an uploaded file comes back as it was, under its own name', async () => {
  const milica = await running.signIn('milica.saric');
  const form = new FormData();
  form.append('picture', new File(['not really a picture'], 'polica.png'));
  const answer = await milica(
    'POST',
    `/company/${running.companyId('Sava Oprema d.o.o.')}/shelf/picture`,
    form
  );
  expect(answer.body).toBe('not really a picture');
  expect(answer.headers.get('content-disposition')).toContain("filename*=UTF-8''Polica%20%C4%8D.png");
  const lost = `/company/${running.companyId('Sava Oprema d.o.o.')}/shelf/picture/${'0'.repeat(64)}`;
  expect(await milica('GET', lost)).toMatchObject({ status: 404, body: { code: 'FILE_GONE' } });
});

test.each(['text/javascript', 'application/x-ecmascript; charset=utf-8'])(
  'an upload that says it is %s never goes out as script',
  async (type) => {
    const milica = await running.signIn('milica.saric');
    const form = new FormData();
    form.append('picture', new File(['steal()'], 'polica.png', { type }));
    const path = `/company/${running.companyId('Sava Oprema d.o.o.')}/shelf/picture`;
    expect((await milica('POST', path, form)).headers.get('content-type')).toMatch(/^text\/plain/);
  }
);

test('a download comes in parts, and one that is broken off leaves no file open', async () => {
  const { headers, companyId } = await running.person('milica.saric', 'Sava');
  const content = randomBytes(30_000_000);
  await running.service().files.storeDuring(async (store) => {
    const { hash } = await store(content);
    const address = `${running.address()}/v1/company/${companyId}/shelf/picture/${hash}`;
    const get = (more: Record<string, string>, method = 'GET') =>
      fetch(address, { method, headers: { ...headers, ...more } });
    const openFiles = async () => {
      const open = (await readdir('/proc/self/fd')).map((id) =>
        readlink(`/proc/self/fd/${id}`).catch(() => '')
      );
      return (await Promise.all(open)).filter((file) => file.endsWith(hash));
    };

    for (const [range, start, end] of [
      ['bytes=5-9', 5, 10],
      ['bytes=29999990-', 29_999_990, 30_000_000],
      ['bytes=-4', 29_999_996, 30_000_000],
      ['bytes=29999998-40000000', 29_999_998, 30_000_000]
    ] as const) {
      const part = await get({ Range: range });
      expect([part.status, part.headers.get('content-range')]).toEqual([
        206,
        `bytes ${start}-${end - 1}/30000000`
      ]);
      expect(Buffer.from(await part.arrayBuffer())).toEqual(content.subarray(start, end));
    }
    expect(await get({ Range: 'bytes=30000000-' })).toMatchObject({ status: 416 });
    expect((await get({}, 'HEAD')).headers.get('content-length')).toBe('30000000');
    const tag = (await get({}, 'HEAD')).headers.get('etag')!;
    expect(await get({ 'If-None-Match': tag })).toMatchObject({ status: 304 });
    expect(await get({ 'If-Range': '"older"', Range: 'bytes=5-9' }, 'HEAD')).toMatchObject({ status: 200 });

    const whole = await get({});
    const reader = whole.body!.getReader();
    await reader.read();
    if (process.platform === 'linux') expect(await openFiles()).toHaveLength(1);
    await reader.cancel();
    if (process.platform === 'linux') await running.soon(async () => expect(await openFiles()).toEqual([]));
  });
});

test('an answer that is made while it is sent ends when nobody takes it any more', async () => {
  const { headers, companyId } = await running.person('milica.saric', 'Sava');
  const answer = await fetch(`${running.address()}/v1/company/${companyId}/shelf/water`, { headers });
  const reader = answer.body!.getReader();
  await reader.read();
  expect(isPouring).toBe(true);
  await reader.cancel();
  await running.soon(() => expect(isPouring).toBe(false));
});
