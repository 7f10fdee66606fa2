import { createHmac } from 'node:crypto';
import type { WebhookAttempt } from '#contract/webhooks.ts';
import { isDisabled } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { afterRest, again, defineJob, growingPauses, startJob } from '../core/jobs.ts';
import { AddressRefused, sendOutside } from '../core/outside.ts';
import type { Service } from '../core/service.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import { findWebhook, type DeliveryRow, type WebhookRow } from './store.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** An address has taken nothing for days, so nothing more is sent there. */
    'webhook.given-up': { companyId: string; webhookId: string; url: string };
  }
}

const job = 'WEBHOOK';
const patience = 10_000;
const daysOfFailures = 3;
/** In seconds after the event. */
const lastTry = growingPauses.reduce<number>((sum, pause) => sum + pause, 0);
const later = (now: string, seconds: number) => new Date(Date.parse(now) + seconds * 1000).toISOString();

/** Each address has its own line: one that never answers holds up nobody else. */
export function deliverSoon(
  db: Database,
  { id, company_id: companyId, resting_until: rest }: Pick<WebhookRow, 'id' | 'company_id' | 'resting_until'>,
  wanted = rest
) {
  const at = wanted && wanted > new Date().toISOString() ? wanted : undefined;
  startJob(db, job, { companyId }, { webhookId: id }, { line: id, unlessWaiting: true, at });
}

/** Somebody has looked after an address where nobody was: all that waits goes out now, in its order. */
export function endRest(db: Database, webhook: WebhookRow, now: string) {
  if (!webhook.resting_until) return;
  db.update('webhooks', webhook.id, { resting_until: null });
  db.run(
    'UPDATE webhook_deliveries SET next_attempt_at = :now WHERE webhook_id = :id AND next_attempt_at > :now',
    { id: webhook.id, now }
  );
}

/** Of all whose time has come the first event, so that they arrive in their order; else the one that is next. */
const findNext = (db: Database, webhookId: string, now: string) =>
  db.one<DeliveryRow>(
    `SELECT * FROM webhook_deliveries
     WHERE webhook_id = :webhookId AND next_attempt_at IS NOT NULL AND +next_attempt_at <= :now ORDER BY id LIMIT 1`,
    { webhookId, now }
  ) ??
  db.one<DeliveryRow>(
    `SELECT * FROM webhook_deliveries WHERE webhook_id = :webhookId AND next_attempt_at IS NOT NULL
     ORDER BY next_attempt_at, id LIMIT 1`,
    { webhookId }
  );

defineJob<{ webhookId: string }>(
  job,
  async (running, { webhookId }) => {
    const { service } = running;
    const { db } = service;
    for (;;) {
      const webhook = findWebhook(db, webhookId);
      const now = new Date().toISOString();
      const next = webhook?.is_active ? findNext(db, webhookId, now) : undefined;
      if (!webhook || !next || running.stopped) return;
      if (isDisabled(db, webhook.company_id)) {
        // Nobody is given up for days on which nothing was sent.
        db.update('webhooks', webhookId, { failing_since: null });
        return afterRest();
      }
      const at = [next.next_attempt_at!, webhook.resting_until ?? ''].sort().at(-1)!;
      if (at > now) return deliverSoon(db, webhook, at);
      await deliver(service, webhook, next, now);
      if (running.othersWait) return again();
    }
  },
  { atOnce: 16, retryAfter: growingPauses, title: 'notifications.jobs.webhooks' }
);

/** Signed anew for each try, since receivers refuse old times; the id stays, so that they know what they have. */
function headersOf(db: Database, { secret }: WebhookRow, { id, body }: DeliveryRow, now: string) {
  const time = String(Math.floor(Date.parse(now) / 1000));
  const key = Buffer.from((db.vault.open(secret) ?? '').replace('whsec_', ''), 'base64');
  const signature = createHmac('sha256', key).update(`${id}.${time}.${body}`).digest('base64');
  return {
    'Content-Type': 'application/json',
    'webhook-id': id,
    'webhook-timestamp': time,
    'webhook-signature': `v1,${signature}`
  };
}

type Try = Omit<WebhookAttempt, 'at'> & { text: string };

async function deliver(service: Service, webhook: WebhookRow, delivery: DeliveryRow, now: string) {
  const start = performance.now();
  const duration = () => Math.round(performance.now() - start);
  let outcome: Try;
  try {
    const { status, text } = await sendOutside(service, webhook.url, {
      headers: headersOf(service.db, webhook, delivery, now),
      body: delivery.body,
      patience
    });
    outcome = { response_status: status, error: '', duration_ms: duration(), text };
  } catch (reason) {
    const isLate = (reason as Error).name === 'TimeoutError' || (reason as Error).name === 'AbortError';
    const error = reason instanceof AddressRefused ? 'refused_address' : isLate ? 'timeout' : 'unreachable';
    outcome = { response_status: null, error, duration_ms: duration(), text: '' };
  }
  if (!service.closed) service.db.transaction(() => keepOutcome(service.db, webhook, delivery, outcome, now));
}

function keepOutcome(
  db: Database,
  { id, company_id: companyId, url }: WebhookRow,
  delivery: DeliveryRow,
  { text, ...attempt }: Try,
  start: string
) {
  const now = new Date().toISOString();
  // Both may have been changed or deleted meanwhile.
  const webhook = findWebhook(db, id);
  if (!webhook) return;
  const { response_status: status } = attempt;
  const isDelivered = status !== null && status >= 200 && status < 300;
  // It is there, though it may not want this one.
  const isThere = status !== null && status < 500 && status !== 429;
  // One failure may be this event's own. After two in a row all wait, to go on in their order.
  const rest =
    isThere || webhook.failures === 0 ? undefined : growingPauses[Math.min(webhook.failures, 4) - 1];
  const isLate = later(delivery.created_at, lastTry) < now;
  const pause = rest ? !isLate && rest : growingPauses[delivery.attempt_count];
  db.insert('webhook_attempts', { delivery_id: delivery.id, at: start, ...attempt });
  db.update('webhook_deliveries', delivery.id, {
    status: isDelivered ? 'delivered' : pause ? 'retrying' : 'failed',
    attempt_count: delivery.attempt_count + 1,
    last_response_status: status,
    last_response_body: text,
    duration_ms: attempt.duration_ms,
    ...(isDelivered && { delivered_at: now }),
    next_attempt_at: isDelivered || !pause ? null : later(now, pause)
  });
  if (isThere) {
    db.update('webhooks', id, {
      failures: 0,
      failing_since: null,
      resting_until: null,
      ...(isDelivered && { last_delivered_at: now })
    });
    return;
  }
  const since = webhook.failing_since ?? now;
  if (later(since, daysOfFailures * 86_400) < now) {
    db.update('webhooks', id, { is_active: 0, is_given_up: 1, failing_since: null, resting_until: null });
    db.run(
      `UPDATE webhook_deliveries SET status = 'failed', next_attempt_at = NULL
       WHERE webhook_id = :id AND next_attempt_at IS NOT NULL`,
      { id }
    );
    emit(db, 'webhook.given-up', { companyId, webhookId: id, url });
    return;
  }
  db.update('webhooks', id, {
    failures: webhook.failures + 1,
    failing_since: since,
    resting_until: rest ? later(now, rest) : null
  });
}

notifyOn('webhook.given-up', {
  type: 'webhook_given_up',
  title: 'notifications.events.webhookGivenUp',
  company: ({ companyId }) => companyId,
  receivers: ({ companyId }, db) => membersOf(db, companyId, { mayDo: ['integrations-manage'] }),
  groupKey: ({ webhookId }) => `webhook:${webhookId}`,
  content: ({ url }) => ({
    subtitle: new URL(url).host,
    data: { path: '/company/settings?tab=api&subtab=webhooks' }
  })
});

const days = 30;

/** What was sent long ago is of no more use to anybody. */
defineJob(
  'WEBHOOK_TIDYING',
  ({ service }) => {
    const before = new Date(Date.now() - days * 86_400_000).toISOString();
    service.db.run('DELETE FROM webhook_deliveries WHERE created_at < :before AND next_attempt_at IS NULL', {
      before
    });
    return Promise.resolve();
  },
  { clock: '50 3 * * *', retryAfter: growingPauses, title: 'notifications.jobs.tidying' }
);
