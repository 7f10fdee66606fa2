import type { Notification } from '#contract/notifications.ts';

const noon = Date.parse('2026-03-02T12:00:00Z');
let lastId = 0;

/** A notification for tests; `minute` says when it came, later ones being newer. */
export function notification({ minute = 0, ...fields }: Partial<Notification> & { minute?: number } = {}) {
  const id = fields.id ?? `n${(lastId += 1)}`;
  return {
    id,
    company_id: 'c1',
    company_name: 'Sava',
    notification_type: 'invoice_received',
    category: 'invoices',
    title: id,
    subtitle: '',
    body: '',
    values: {},
    importance: 'normal',
    desktop_notice: true,
    occurred_at: new Date(noon + minute * 60_000).toISOString(),
    is_read: false,
    group_key: id,
    group_count: 1,
    group_unread_count: 1,
    notification_ids: [id],
    ...fields
  } satisfies Notification as Notification;
}
