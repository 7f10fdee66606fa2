import { randomBytes } from 'node:crypto';
import { v7 as newId } from 'uuid';
import {
  createWebhook,
  deleteWebhook,
  getWebhookDelivery,
  getWebhookSecret,
  listWebhookDeliveries,
  listWebhookEvents,
  listWebhooks,
  resendWebhookDelivery,
  updateWebhook,
  webhookEvents,
  type WebhookAttempt,
  type WebhookDeliveryRow,
  type WebhookEndpoint
} from '#contract/webhooks.ts';
import { mayBeHis } from '../core/access.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { beginningOf, dayOf } from '../core/days.ts';
import { during } from '../core/events.ts';
import { companyOf, handle } from '../core/handle.ts';
import { AddressRefused, refuseInner } from '../core/outside.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import './publishing.ts';
import { deliverSoon, endRest } from './sending.ts';
import { findWebhook, openAddress, sealAddress, type DeliveryRow, type WebhookRow } from './store.ts';

const [activeLimit, totalLimit] = [5, 10];

companyOf('webhookId', (db, id) => findWebhook(db, id)?.company_id);
companyOf(
  'webhookDeliveryId',
  (db, id) =>
    db.one<{ company_id: string }>('SELECT company_id FROM webhook_deliveries WHERE id = :id', { id })
      ?.company_id
);

const toEndpoint = (row: WebhookRow): WebhookEndpoint => ({
  id: row.id,
  url: row.url,
  description: row.description,
  events: JSON.parse(row.events) as WebhookEndpoint['events'],
  is_active: Boolean(row.is_active),
  is_given_up: Boolean(row.is_given_up),
  last_delivered_at: row.last_delivered_at,
  created_at: row.created_at,
  version: row.version
});

function listRows(db: Database, companyId: string) {
  return db
    .all<WebhookRow>('SELECT * FROM webhooks WHERE company_id = :companyId ORDER BY created_at, id', {
      companyId
    })
    .map((row) => openAddress(db, row));
}

function requireWebhook(db: Database, companyId: string, id: string) {
  const row = findWebhook(db, id);
  if (row?.company_id !== companyId) throw notFound('This address');
  return row;
}

const countActive = (rows: WebhookRow[]) => rows.filter(({ is_active: isActive }) => isActive).length;

handle(listWebhooks, ({ db, company }) => {
  const rows = listRows(db, company.id);
  return {
    webhooks: rows.map(toEndpoint),
    meta: {
      active_count: countActive(rows),
      active_limit: activeLimit,
      total_count: rows.length,
      total_limit: totalLimit
    }
  };
});

handle(listWebhookEvents, () => ({ events: webhookEvents.map((name) => ({ name })) }));

type Form = Pick<WebhookEndpoint, 'url' | 'description' | 'events' | 'is_active'>;

function toColumns(service: Service, { url, description, events, is_active }: Form) {
  if (!URL.canParse(url)) {
    throw new Refusal(400, 'INVALID_INPUT', 'This is no address', { details: { field: 'url' } });
  }
  try {
    refuseInner(service, url);
  } catch (error) {
    if (!(error instanceof AddressRefused)) throw error;
    throw new Refusal(400, 'WEBHOOK_ADDRESS_REFUSED', 'Only addresses outside this network are called', {
      details: { field: 'url' }
    });
  }
  return {
    ...sealAddress(service.db, url),
    description: description.trim(),
    events: JSON.stringify([...new Set(events)]),
    is_active
  };
}

function keepLimits(db: Database, companyId: string) {
  const rows = listRows(db, companyId);
  if (countActive(rows) > activeLimit || rows.length > totalLimit) {
    throw new Refusal(409, 'WEBHOOK_LIMIT', 'There are as many addresses as a company can have');
  }
}

handle(createWebhook, ({ service, db, company, user, body, now }) => {
  const id = newId();
  db.insert('webhooks', {
    id,
    company_id: company.id,
    secret: db.vault.seal(`whsec_${randomBytes(32).toString('base64')}`),
    created_by: user.id,
    created_at: now,
    ...toColumns(service, body)
  });
  keepLimits(db, company.id);
  return toEndpoint(findWebhook(db, id)!);
});

during('member.programsEnded', (db, { companyId, userId }) =>
  db.run(
    `UPDATE webhooks SET is_active = 0, version = version + 1
     WHERE company_id = :companyId AND ${mayBeHis} AND is_active`,
    { companyId, userId }
  )
);

handle(updateWebhook, ({ service, db, company, user, params, body, now }) => {
  const known = requireWebhook(db, company.id, params.webhookId);
  const { id, version } = known;
  db.updateVersion('webhooks', id, body.version ?? version, {
    ...toColumns(service, body),
    ...(body.url !== known.url && { created_by: user.id }),
    // Whoever looks after it begins anew.
    is_given_up: 0,
    failing_since: null,
    failures: 0
  });
  endRest(db, known, now);
  keepLimits(db, company.id);
  const row = findWebhook(db, id)!;
  if (row.is_active) deliverSoon(db, row);
  return toEndpoint(row);
});

handle(deleteWebhook, ({ db, company, params }) => {
  const { id } = requireWebhook(db, company.id, params.webhookId);
  db.run('DELETE FROM webhooks WHERE id = :id', { id });
});

handle(getWebhookSecret, ({ db, company, params }) => {
  const secret = db.vault.open(requireWebhook(db, company.id, params.webhookId).secret);
  if (!secret) throw notFound('The secret of this address');
  return { secret };
});

// ---- Deliveries

const columns = `webhook_deliveries.id, webhook_id, url, event, status, attempt_count, last_response_status,
  webhook_deliveries.created_at, delivered_at, next_attempt_at`;
const rows = `webhook_deliveries JOIN webhooks ON webhooks.id = webhook_id`;
const usualLimit = 50;

handle(listWebhookDeliveries, ({ db, company, query, now }) => {
  const { status, event, after, limit = usualLimit } = query;
  const conditions = new Conditions({ companyId: company.id })
    .add('webhook_deliveries.company_id = :companyId')
    .add('status = ?', status)
    .add('event = ?', event)
    .add(
      `(webhook_deliveries.created_at, webhook_deliveries.id) <
         (SELECT created_at, id FROM webhook_deliveries WHERE id = ?)`,
      after
    );
  const deliveries = db.all<WebhookDeliveryRow>(
    `SELECT ${columns} FROM ${rows} WHERE ${conditions.sql}
     ORDER BY webhook_deliveries.created_at DESC, webhook_deliveries.id DESC LIMIT :limit`,
    { ...conditions.values, limit: limit + 1 }
  );
  const today = db.one<{ count: number; delivered: number; undelivered: number; average_ms: number | null }>(
    `SELECT count(*) AS count, count(*) FILTER (WHERE status = 'delivered') AS delivered,
       count(*) FILTER (WHERE status IN ('retrying', 'failed')) AS undelivered,
       CAST(round(avg(duration_ms) FILTER (WHERE last_response_status IS NOT NULL)) AS INTEGER) AS average_ms
     FROM webhook_deliveries WHERE company_id = :companyId AND created_at >= :beginning`,
    { companyId: company.id, beginning: beginningOf(dayOf(now)) }
  )!;
  return { deliveries: deliveries.slice(0, limit), has_more: deliveries.length > limit, today };
});

const findDelivery = (db: Database, companyId: string, id: string) => {
  const row = db.one<WebhookDeliveryRow & Pick<DeliveryRow, 'body' | 'last_response_body'>>(
    `SELECT ${columns}, body, last_response_body FROM ${rows}
     WHERE webhook_deliveries.id = :id AND webhook_deliveries.company_id = :companyId`,
    { id, companyId }
  );
  if (!row) throw notFound('This delivery');
  return row;
};

handle(getWebhookDelivery, ({ db, company, params }) => ({
  ...findDelivery(db, company.id, params.webhookDeliveryId),
  attempts: db.all<WebhookAttempt>(
    'SELECT at, response_status, error, duration_ms FROM webhook_attempts WHERE delivery_id = :id ORDER BY at DESC',
    { id: params.webhookDeliveryId }
  )
}));

handle(resendWebhookDelivery, ({ db, company, params, now }) => {
  const { id, webhook_id: webhookId } = findDelivery(db, company.id, params.webhookDeliveryId);
  const webhook = findWebhook(db, webhookId)!;
  if (!webhook.is_active) throw new Refusal(409, 'WEBHOOK_OFF', 'This address is switched off');
  db.update('webhook_deliveries', id, { status: 'pending', next_attempt_at: now, attempt_count: 0 });
  endRest(db, webhook, now);
  deliverSoon(db, { ...webhook, resting_until: null });
  const { body: _body, last_response_body: _text, ...row } = findDelivery(db, company.id, id);
  return row;
});
