import { beforeAll, beforeEach, expect, test } from 'vitest';
import type { Notification } from '#contract/notifications.ts';
import { readMessages } from '#scripts/messages.ts';
import { emit } from '../core/events.ts';
import { useService } from '../core/service.double.ts';
import { notificationTable, notifyOn } from './notify.ts';
import { membersOf } from './receivers.ts';

type Delivery = { company_id: string; from: string; number: string };
declare module '../core/events.ts' {
  interface EventMap {
    'test.delivered': Delivery;
  }
}

notifyOn('test.delivered', {
  type: 'upload_finished',
  title: 'notifications.title',
  company: (data: Delivery) => data.company_id,
  receivers: ({ company_id }, db) => membersOf(db, company_id, { mayDo: ['ap-cases-read'] }),
  groupKey: ({ from }) => `from ${from}`,
  content: ({ number }) => ({ subtitle: number, data: { path: '/company/deliveries' } })
});

type List = {
  notifications: Notification[];
  next_cursor: string;
  total_groups: number;
  total_unread: number;
};

const { db, companyId, signIn: callAs } = useService();
let vrsac: string;

beforeAll(() => {
  vrsac = companyId('Vršac');
});
beforeEach(() => void db().run('DELETE FROM notifications'));

function deliver(from: string, ...numbers: string[]) {
  for (const number of numbers)
    db().transaction(() => emit(db(), 'test.delivered', { company_id: vrsac, from, number }));
}

async function signIn(login: string) {
  const send = await callAs(login);
  return async (method: string, path: string, body?: object) => {
    const answer = await send(method, path, body);
    return { status: answer.status, ...(answer.body as List) };
  };
}

test('tells who may know, and nobody else', async () => {
  deliver('Morava', '17');
  const [buyer, seller] = [await signIn('vrsac.nabavka'), await signIn('vrsac.prodaja')];
  const { notifications, total_unread } = await buyer('GET', '/notifications');
  expect(notifications).toMatchObject([
    { company_id: vrsac, subtitle: '17', category: 'documents', data: { path: '/company/deliveries' } }
  ]);
  expect(total_unread).toBe(1);

  expect(await seller('GET', '/notifications')).toMatchObject({ notifications: [], total_unread: 0 });
  expect(await seller('POST', `/notifications/${notifications[0]!.id}/read`)).toMatchObject({ status: 404 });
  expect(await buyer('GET', '/notifications')).toMatchObject({ total_unread: 1 });
});

test('counts and reads groups, and leaves unread what came after the look', async () => {
  deliver('Morava', '17', '18');
  deliver('Timok', '5');
  const buyer = await signIn('vrsac.nabavka');
  const { notifications } = await buyer('GET', '/notifications');
  const [timok, morava] = notifications;
  expect(notifications).toHaveLength(2);
  expect(morava).toMatchObject({ subtitle: '18', group_count: 2, group_unread_count: 2, is_read: false });

  const [older = ''] = morava!.notification_ids.filter((id) => id !== morava!.id);
  expect(await buyer('POST', `/notifications/${older}/read`)).toMatchObject({ total_unread: 2 });
  const group = `/notifications/groups/${encodeURIComponent(morava!.group_key)}/read?company_id=${vrsac}`;
  expect(await buyer('POST', group)).toMatchObject({ total_unread: 1 });

  deliver('Sava', '9');
  expect(await buyer('POST', '/notifications/read', { until: timok!.occurred_at })).toMatchObject({
    total_unread: 1
  });
});

test('gives the list in pages and narrowed down', async () => {
  for (const from of ['A', 'B', 'C']) deliver(from, '1');
  const buyer = await signIn('vrsac.nabavka');
  const first = await buyer('GET', '/notifications?limit=2');
  const second = await buyer('GET', `/notifications?limit=2&cursor=${encodeURIComponent(first.next_cursor)}`);
  const keys = [...first.notifications, ...second.notifications].map((entry) => entry.group_key.at(-1));
  expect([keys, second.next_cursor, second.total_groups]).toEqual([['C', 'B', 'A'], null, 3]);

  await buyer('POST', `/notifications/${first.notifications[0]!.id}/read`);
  const unread = await buyer('GET', '/notifications?notification_type=upload_finished&unread_only=true');
  expect(unread).toMatchObject({ notifications: { length: 2 }, total_groups: 2 });
  expect(await buyer('GET', '/notifications?notification_type=document_ping')).toMatchObject({
    total_groups: 0
  });
});

test('follows the user’s choice for each category', async () => {
  const buyer = await signIn('vrsac.nabavka');
  const path = `/company/${vrsac}/notifications/preferences`;
  await buyer('PATCH', path, { documents: 'off' });
  deliver('Morava', '17');
  await buyer('PATCH', path, { documents: 'list' });
  deliver('Morava', '18');
  expect(await buyer('GET', path)).toMatchObject({ documents: 'list', invoices: 'notice' });
  expect(await buyer('GET', '/notifications')).toMatchObject({
    notifications: [{ subtitle: '18', group_count: 1, desktop_notice: false }]
  });
});

test('whoever leaves a company no longer reads what it was told', async () => {
  deliver('Morava', '17');
  const buyer = await signIn('vrsac.nabavka');
  db().run(
    `DELETE FROM members WHERE company_id = :vrsac
       AND user_id = (SELECT id FROM users WHERE username = 'vrsac.nabavka')`,
    { vrsac }
  );
  expect(await buyer('GET', '/notifications')).toMatchObject({ notifications: [], total_unread: 0 });
});

test('every title of the table is a text of the page', () => {
  const texts = readMessages();
  expect(notificationTable.filter(({ title }) => !texts.has(title))).toEqual([]);
});
