import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, nullable, OperationId, seen } from './shapes.ts';

/** What a company's programs can be told. Each notice names records only; the program fetches them with its key. */
export const webhookEvents = [
  'invoice.issued',
  'invoice.received',
  'invoice.approved',
  'invoice.status_changed',
  'despatch.received',
  'despatch.delivered',
  'receipt.received',
  'fiscal_receipt.added',
  'stock.changed',
  'document.archived',
  'file.uploaded',
  'payable.submitted'
] as const;
export type WebhookEvent = (typeof webhookEvents)[number];

export const WebhookEndpoint = Type.Object({
  id: Id,
  url: Type.String(),
  description: Type.String(),
  events: Type.Array(Type.Enum([...webhookEvents])),
  is_active: Type.Boolean(),
  /** The service has switched it off, since it hasn't taken anything for days. */
  is_given_up: Type.Boolean(),
  last_delivered_at: nullable(Instant),
  created_at: Instant,
  version: Type.Integer()
});
export type WebhookEndpoint = Static<typeof WebhookEndpoint>;

export const listWebhooks = endpoint('GET', '/features/webhooks/', {
  access: company('integrations-manage'),
  answer: Type.Object({
    webhooks: Type.Array(WebhookEndpoint),
    meta: Type.Object({
      active_count: Type.Integer(),
      active_limit: Type.Integer(),
      total_count: Type.Integer(),
      total_limit: Type.Integer()
    })
  })
});

export const listWebhookEvents = endpoint('GET', '/features/webhooks/events', {
  access: company('integrations-manage'),
  answer: Type.Object({ events: Type.Array(Type.Object({ name: Type.Enum([...webhookEvents]) })) })
});

const form = {
  url: Type.String({ pattern: '^https?://', maxLength: 2000 }),
  description: Type.String({ maxLength: 500 }),
  events: Type.Array(Type.Enum([...webhookEvents]), { minItems: 1, maxItems: webhookEvents.length }),
  is_active: Type.Boolean()
};

/** 400 WEBHOOK_ADDRESS_REFUSED: only addresses outside this network are called. 409 WEBHOOK_LIMIT. */
export const createWebhook = endpoint('POST', '/features/webhooks/', {
  access: company('integrations-manage'),
  body: Type.Object({ ...form, operation_id: Type.Optional(OperationId) }),
  answer: WebhookEndpoint
});

export const updateWebhook = endpoint('PUT', '/features/webhooks/:webhookId', {
  access: company('integrations-manage'),
  body: Type.Object({ ...form, ...seen }),
  answer: WebhookEndpoint
});

export const deleteWebhook = endpoint('DELETE', '/features/webhooks/:webhookId', {
  access: company('integrations-manage'),
  answer: Nothing
});

/** With it the receiver checks that a notice comes from here. */
export const getWebhookSecret = endpoint('GET', '/features/webhooks/:webhookId/secret', {
  access: company('integrations-manage'),
  answer: Type.Object({ secret: Type.String() })
});

// ---- Deliveries

export const deliveryStatuses = ['delivered', 'pending', 'retrying', 'failed'] as const;

const delivery = {
  id: Id,
  webhook_id: Id,
  url: Type.String(),
  event: Type.Enum([...webhookEvents]),
  /** "pending" before its first try, "retrying" after one that failed, "failed" after the last. */
  status: Type.Enum([...deliveryStatuses]),
  attempt_count: Type.Integer(),
  last_response_status: nullable(Type.Integer()),
  created_at: Instant,
  delivered_at: nullable(Instant),
  next_attempt_at: nullable(Instant)
};
export const WebhookDeliveryRow = Type.Object(delivery);
export type WebhookDeliveryRow = Static<typeof WebhookDeliveryRow>;

export const WebhookAttempt = Type.Object({
  at: Instant,
  /** Null where no answer came; `error` then says why. */
  response_status: nullable(Type.Integer()),
  error: Type.Enum(['', 'timeout', 'refused_address', 'unreachable']),
  duration_ms: Type.Integer()
});
export type WebhookAttempt = Static<typeof WebhookAttempt>;

export const WebhookDelivery = Type.Object({
  ...delivery,
  body: Type.String(),
  attempts: Type.Array(WebhookAttempt),
  last_response_body: Type.String()
});
export type WebhookDelivery = Static<typeof WebhookDelivery>;

/** The newest first. The figures are those of today, whatever the filters say. */
export const listWebhookDeliveries = endpoint('GET', '/features/webhooks/deliveries', {
  access: company('integrations-manage'),
  query: Type.Object({
    status: Type.Optional(Type.Enum([...deliveryStatuses])),
    event: Type.Optional(Type.Enum([...webhookEvents])),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 200 })),
    /** The id of the last one that is known. */
    after: Type.Optional(Id)
  }),
  answer: Type.Object({
    deliveries: Type.Array(WebhookDeliveryRow),
    has_more: Type.Boolean(),
    today: Type.Object({
      count: Type.Integer(),
      delivered: Type.Integer(),
      /** Those that were given up, and those that wait for another try. */
      undelivered: Type.Integer(),
      /** How long receivers took to answer; null where none has. */
      average_ms: nullable(Type.Integer())
    })
  })
});

export const getWebhookDelivery = endpoint('GET', '/features/webhooks/deliveries/:webhookDeliveryId', {
  access: company('integrations-manage'),
  answer: WebhookDelivery
});

/** Sends it now, under its own id: a receiver that has it already drops it. 409 WEBHOOK_OFF. */
export const resendWebhookDelivery = endpoint(
  'POST',
  '/features/webhooks/deliveries/:webhookDeliveryId/resend',
  { access: company('integrations-manage'), answer: WebhookDeliveryRow }
);
