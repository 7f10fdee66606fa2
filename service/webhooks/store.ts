import type { WebhookDeliveryRow, WebhookEvent } from '#contract/webhooks.ts';
import type { Database } from '../core/database.ts';
import './tables.ts';

export type WebhookRow = {
  id: string;
  company_id: string;
  url: string;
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

export const findWebhook = (db: Database, id: string) =>
  db.one<WebhookRow>('SELECT * FROM webhooks WHERE id = :id', { id });
