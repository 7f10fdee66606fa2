import { randomBytes } from 'node:crypto';
import { v7 as newId } from 'uuid';
import type { WebhookEvent } from '#contract/webhooks.ts';
import type { Database } from '../core/database.ts';

const minute = 60_000;

/** A web shop that hears of invoices and stock, and a warehouse that was closed for a while. */
export function addSampleWebhooks(db: Database, companyId: string, now: string) {
  const at = (minutes: number) => new Date(Date.parse(now) - minutes * minute).toISOString();
  const add = (url: string, description: string, events: WebhookEvent[]) => {
    const id = newId();
    db.insert('webhooks', {
      id,
      company_id: companyId,
      url,
      description,
      events: JSON.stringify(events),
      secret: db.vault.seal(`whsec_${randomBytes(32).toString('base64')}`),
      // Nobody is there who could take anything.
      is_active: 0,
      last_delivered_at: at(20),
      created_at: at(60 * 24 * 30)
    });
    return id;
  };
  const shop = add('https://prodavnica.example/velmora', 'Prodavnica', ['invoice.approved', 'stock.changed']);
  const warehouse = add('https://magacin.example/prijem', 'Prijem robe', ['despatch.received']);
  const told: [string, WebhookEvent, number[]][] = [
    [shop, 'invoice.approved', [503, 503, 503]],
    [shop, 'stock.changed', [200]],
    [shop, 'stock.changed', [200]],
    [warehouse, 'despatch.received', [503, 204]],
    [shop, 'invoice.approved', [200]]
  ];
  for (const [place, [webhookId, event, answers]] of told.entries()) {
    const id = `msg_${newId()}`;
    const started = 10 + place * 9;
    const last = answers.at(-1)!;
    const isDelivered = last < 300;
    db.insert('webhook_deliveries', {
      id,
      company_id: companyId,
      webhook_id: webhookId,
      event,
      body: JSON.stringify({ type: event, timestamp: at(started), data: { company_id: companyId } }),
      status: isDelivered ? 'delivered' : 'failed',
      attempt_count: answers.length,
      last_response_status: last,
      last_response_body: isDelivered ? '' : '{\n  "error": "maintenance",\n  "retry_after": 1680\n}',
      duration_ms: 180,
      created_at: at(started),
      delivered_at: isDelivered ? at(started - answers.length) : null
    });
    for (const [tries, status] of answers.entries())
      db.insert('webhook_attempts', {
        delivery_id: id,
        at: at(started - tries),
        response_status: status,
        error: '',
        duration_ms: 150 + tries * 30
      });
  }
}
