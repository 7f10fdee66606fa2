import type { WebhookDeliveryRow, WebhookEvent } from '#contract/webhooks.ts';
import type { Database } from '../core/database.ts';
import './tables.ts';

export type WebhookRow = {
  id: string;
  company_id: string;
  url: string;
  sealed_url: string | null;
  description: string;
  events: string;
  secret: string;
  is_active: number;
  is_given_up: number;
  failing_since: string | null;
  failures: number;
  resting_until: string | null;
  last_delivered_at: string | null;
  created_at: string;
  version: number;
};
export type DeliveryRow = Omit<WebhookDeliveryRow, 'url'> & {
  company_id: string;
  event: WebhookEvent;
  body: string;
  last_response_body: string;
  duration_ms: number | null;
};

/** An address may carry a password or a token: all of it is sealed then, and the rest is there for lists and the log. */
export function sealAddress({ vault }: Pick<Database, 'vault'>, whole: string) {
  const url = whole.replace(/^(https?:\/\/)[^/?#]*@/, '$1').replace(/[?#].*$/s, '');
  return { url, sealed_url: url === whole ? null : vault.seal(whole) };
}

export const openAddress = (db: Database, row: WebhookRow): WebhookRow => ({
  ...row,
  url: db.vault.open(row.sealed_url ?? '') ?? row.url
});

export function findWebhook(db: Database, id: string) {
  const row = db.one<WebhookRow>('SELECT * FROM webhooks WHERE id = :id', { id });
  return row && openAddress(db, row);
}
