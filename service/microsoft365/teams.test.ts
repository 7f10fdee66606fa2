import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { listAuditLog } from '#contract/audit.ts';
import {
  getTeamsNotifications,
  saveTeamsNotifications,
  testTeamsNotifications,
  type TeamsEvent
} from '#contract/microsoft365.ts';
import { emit } from '../core/events.ts';
import { useService } from '../core/service.double.ts';

const { person, db, soon } = useService();

const posts: string[] = [];
let status = 202;
const channel = createServer((request, response) => {
  let body = '';
  request.on('data', (part: Buffer) => (body += part.toString()));
  request.on('end', () => {
    if (status === 202) posts.push(body);
    response.writeHead(status).end();
  });
});
const known = process.env.VELMORA_INNER_HOSTS;
let address = '';

beforeAll(async () => {
  channel.listen(0, '127.0.0.1');
  await once(channel, 'listening');
  const host = `127.0.0.1:${(channel.address() as AddressInfo).port}`;
  process.env.VELMORA_INNER_HOSTS = host;
  address = `http://${host}/workflows/1?sig=secret-signature`;
});
afterAll(() => {
  if (known === undefined) delete process.env.VELMORA_INNER_HOSTS;
  else process.env.VELMORA_INNER_HOSTS = known;
  channel.close();
});

test('a channel is told what was chosen for it, and its address is told to nobody', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const save = async (workflow_url: string, ...event_types: TeamsEvent[]) => {
    const { version } = (await call(getTeamsNotifications)).settings;
    return call(saveTeamsNotifications, { body: { enabled: true, workflow_url, event_types, version } });
  };
  expect(await save('')).toMatchObject({ code: 'TEAMS_ADDRESS_REQUIRED' });
  expect(await save('http://192.168.1.1/')).toMatchObject({ code: 'TEAMS_ADDRESS_REFUSED' });
  await save(address, 'member_joined');
  // The page doesn't know the address, and sends the field as it is.
  const answer = await save('', 'payable_submitted');
  expect(answer).toMatchObject({ settings: { has_workflow_url: true, event_types: ['payable_submitted'] } });
  const old = { enabled: false, workflow_url: '', event_types: [], version: answer.settings.version - 1 };
  expect(await call(saveTeamsNotifications, { body: old })).toMatchObject({ code: 'VERSION_CONFLICT' });

  const { id: caseId, invoice_number: number } = db().one<{ id: string; invoice_number: string }>(
    "SELECT id, invoice_number FROM ap_cases WHERE company_id = :companyId AND invoice_number <> '' LIMIT 1",
    { companyId }
  )!;
  const { id: userId } = db().one<{ id: string }>("SELECT id FROM users WHERE username = 'nikola.djukic'")!;
  db().transaction(() => {
    emit(db(), 'member.joined', { companyId, userId });
    emit(db(), 'payable.submitted', { companyId, caseId });
  });
  await soon(() => expect(posts).toHaveLength(1));
  expect(posts[0]).toContain('Faktura čeka odobrenje');
  const { attachments } = JSON.parse(posts[0]!) as { attachments: { content: { body: object[] } }[] };
  expect(attachments[0]?.content.body[1], 'a name that holds a link is text').toMatchObject({
    type: 'RichTextBlock',
    inlines: [{ type: 'TextRun', text: expect.stringContaining(number) }]
  });

  const disable = (at: string | null) =>
    db().run('UPDATE companies SET disabled_at = :at WHERE id = :companyId', { at, companyId });
  const happen = () => db().transaction(() => emit(db(), 'payable.submitted', { companyId, caseId }));
  const resting = "type = 'TEAMS_POST' AND status = 'queued' AND start_at > created_at";
  disable(new Date().toISOString());
  happen();
  await soon(() => expect(db().all(`SELECT id FROM jobs WHERE ${resting}`)).toHaveLength(1));
  expect(posts).toHaveLength(1);
  disable(null);
  // As after its rest.
  db().run(`UPDATE jobs SET start_at = created_at WHERE ${resting}`);
  happen();
  await soon(() => expect(posts).toHaveLength(3));

  const log = await call(listAuditLog, { query: { search: 'microsoft365' } });
  expect(log.data.length).toBeGreaterThan(0);
  const kept = db().all(
    'SELECT details FROM audit_log UNION ALL SELECT teams_url FROM microsoft365_settings'
  );
  expect(JSON.stringify([answer, kept])).not.toContain('secret-signature');
});

test('a channel that takes nothing any more says so, until it does again', async () => {
  const { call } = await person('milica.saric', 'Sava');
  status = 404;
  expect(await call(testTeamsNotifications)).toMatchObject({ settings: { fault: 'refused' } });
  expect(await call(getTeamsNotifications)).toMatchObject({ settings: { fault: 'refused' } });
  status = 202;
  expect(await call(testTeamsNotifications)).toMatchObject({ settings: { fault: null } });
});
