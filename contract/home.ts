import Type, { type Static } from 'typebox';
import { company, endpoint } from './endpoint.ts';
import { SyncResult } from './exchange.ts';
import { Job } from './jobs.ts';
import { Id, Instant, Money, nullable } from './shapes.ts';
import { WorkspaceSummary } from './workspace.ts';

const Listed = {
  id: Id,
  /** "invoice", or the kind of a delivery document. */
  kind: Type.String(),
  /** Of invoices. */
  direction: Type.Optional(Type.Enum(['purchase', 'sales'])),
  number: Type.String(),
  /** The other company. */
  partner_name: Type.String()
};

/** A document for which the company should do something. */
export const ActionItem = Type.Object({
  ...Listed,
  document_id: Type.Optional(Id),
  api_document_id: Type.Optional(Id),
  /** The panel that shows a delivery document. */
  preview_type: Type.Optional(Type.Enum(['despatch_advice', 'despatch_advice_out', 'receipt_advice'])),
  next_action: Type.Enum(['send', 'decide', 'storno', 'start', 'receive', 'confirm', 'accept']),
  date: Type.String(),
  amount: nullable(Money),
  currency: Type.String()
});
export type ActionItem = Static<typeof ActionItem>;

/** How many more documents wait, by the list that holds them. Serbian companies have lists of their own for "abroad". */
const WaitingElsewhere = Type.Union([
  Type.Object({
    list: Type.Enum(['sales', 'sales_abroad', 'purchases', 'purchases_abroad']),
    next_action: Type.Enum(['send', 'decide', 'storno']),
    count: Type.Integer()
  }),
  Type.Object({
    list: Type.Enum(['despatch_out', 'despatch_in', 'receipt_out', 'receipt_in']),
    count: Type.Integer()
  })
]);

export const ActionGroup = Type.Object({
  key: Type.String(),
  label: Type.String(),
  /** Of all that wait; `items` holds the newest of them. */
  count: Type.Integer(),
  items: Type.Array(ActionItem),
  others: Type.Array(WaitingElsewhere)
});
export type ActionGroup = Static<typeof ActionGroup>;

/** What last happened to a document. */
export const ChangeItem = Type.Object({
  ...Listed,
  status: Type.String(),
  changed_at: Instant,
  /** Who did it; empty for the exchange and the other company. */
  user_name: Type.String()
});
export type ChangeItem = Static<typeof ChangeItem>;

/** An invoice that a synchronisation has brought. */
export const FetchedInvoice = Type.Object({ ...Listed, amount: Money, currency: Type.String() });
export type FetchedInvoice = Static<typeof FetchedInvoice>;

/** The newest synchronisation with the e-invoice exchange. */
export const SyncState = Type.Object({
  job_id: Id,
  status: Job.properties.status,
  started_at: Instant,
  finished_at: nullable(Instant),
  result: nullable(SyncResult),
  /** The newest of what it has fetched; `result` counts all. */
  fetched: Type.Array(FetchedInvoice)
});
export type SyncState = Static<typeof SyncState>;

export const setupSteps = ['account', 'logo', 'partner', 'sellable', 'invoice'] as const;
const statisticKeys = ['issued', 'received'] as const;

/** All that a company's home shows, computed from its records. */
export const ControlCenterData = Type.Object({
  setup: Type.Object({
    missing_count: Type.Integer(),
    steps: Type.Array(Type.Object({ id: Type.Enum([...setupSteps]) }))
  }),
  actions: Type.Object({ total: Type.Integer(), groups: Type.Array(ActionGroup) }),
  changes: Type.Object({ items: Type.Array(ChangeItem) }),
  /** None before the first one, and where there is no exchange. */
  sync: nullable(SyncState),
  /** The invoices of this month, on both sides. */
  statistics: Type.Array(Type.Object({ key: Type.Enum([...statisticKeys]), count: Type.Integer() })),
  ...WorkspaceSummary.properties
});
export type ControlCenterData = Static<typeof ControlCenterData>;

export const getControlCenter = endpoint('GET', '/company/:companyId/control-center', {
  access: company.invoices(),
  answer: ControlCenterData
});
