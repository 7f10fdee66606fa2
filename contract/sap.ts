import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, nullable, seen } from './shapes.ts';

export const sapConnectionStatuses = ['inactive', 'active', 'paused'] as const;

const Text = Type.String({ maxLength: 200 });
/** How SAP Business One is reached. */
const access_data = { server: Text, company_db: Text, username: Text };

export const SapConnection = Type.Object({
  id: Id,
  ...access_data,
  status: Type.Enum([...sapConnectionStatuses]),
  /** The program beside SAP that tells us of changes there. */
  bridge_registered: Type.Boolean(),
  last_sync_at: nullable(Instant),
  /** Why SAP didn't let us in when it was last asked; empty where it did. */
  last_error_code: Type.String(),
  version: Type.Integer()
});
export type SapConnection = Static<typeof SapConnection>;

/** What has come from SAP, and what has gone there. */
export const sapCountKeys = ['partners', 'items', 'postings'] as const;

export const SapRun = Type.Object({
  id: Id,
  status: Type.Enum(['queued', 'running', 'cancelling', 'cancelled', 'completed', 'failed']),
  created_at: Instant,
  finished_at: nullable(Instant),
  /** How many records it has brought so far. */
  count: Type.Integer(),
  /** Why it has failed. */
  error_code: Type.String(),
  can_cancel: Type.Boolean()
});
export type SapRun = Static<typeof SapRun>;

export const SapOverview = Type.Object({
  connection: nullable(SapConnection),
  /** By `sapCountKeys`; what there is nothing of may be missing. */
  counts: Type.Record(Type.String(), Type.Integer()),
  /** The newest first. */
  runs: Type.Array(SapRun)
});
export type SapOverview = Static<typeof SapOverview>;

const base = '/company/:companyId/sap';
const access = company('integrations-manage');

export const getSap = endpoint('GET', base, { access, answer: SapOverview });

/**
 * A changed access needs a new activation. An empty password keeps the stored one, but only for the same server: no
 * other one may get it (400 SAP_PASSWORD_REQUIRED). While the connection is active, an access that SAP refuses changes
 * nothing, and is answered as by an activation.
 */
export const saveSapConnection = endpoint('PUT', `${base}/connection`, {
  access,
  body: Type.Object({ ...access_data, password: Text, ...seen }),
  answer: SapConnection
});

/**
 * Signs in to see whether the access is right: 503 SAP_UNAVAILABLE, 422 SAP_LOGIN_REFUSED or SAP_DATABASE_UNKNOWN.
 * 409 SAP_NOT_CONNECTED without an access.
 */
export const activateSap = endpoint('POST', `${base}/activate`, { access, answer: SapConnection });
/** Nothing comes or goes until the next activation. */
export const pauseSap = endpoint('POST', `${base}/pause`, { access, answer: SapConnection });

/** What has come stays, and the password goes. Payables that SAP may have got already wait for its answer. */
export const disconnectSap = endpoint('DELETE', `${base}/connection`, { access, answer: Nothing });

/** One that runs already does for both. 409 SAP_NOT_ACTIVE. */
export const syncSap = endpoint('POST', `${base}/sync`, { access, answer: SapRun });
/** What it has brought stays. 409 JOB_CANT_STOP for one that has ended. */
export const cancelSapSync = endpoint('POST', `${base}/runs/:sapRunId/cancel`, { access, answer: SapRun });

/** Registers us with the bridge again. 422 SAP_BRIDGE_MISSING where there is none. */
export const reconcileSapWebhook = endpoint('POST', `${base}/webhook/reconcile`, {
  access,
  answer: SapConnection
});
