import Type, { type Static } from 'typebox';
import { AllowMask } from './drive.ts';
import { company, endpoint, Nothing } from './endpoint.ts';
import { accessesTo, familyAccesses } from './permissions.ts';
import { Day, Id, Instant, Name, nullable } from './shapes.ts';

/** The families that a company opens to programs. */
export const keyFamilies = ['invoices', 'partners', 'articles', 'stock', 'drive', 'archive'] as const;
export const keyPermissions = accessesTo(keyFamilies);

const KeyPermission = Type.Enum(familyAccesses);

/** What a key was given in the drives besides its roles. */
const DriveGrant = Type.Object({
  workspace_id: Id,
  node_id: Id,
  allow_mask: AllowMask,
  applies_to_children: Type.Boolean()
});

/**
 * A program's key. What it may do is what its roles allow, within the families of its `permissions`. Without a role it
 * has its direct grants alone.
 */
export const ApiKey = Type.Object({
  id: Id,
  name: Type.String(),
  permissions: Type.Array(KeyPermission),
  /** Calls a minute. */
  rate_limit: Type.Integer(),
  /** Addresses, or ranges such as "10.1.0.0/16", from which it may be used. Empty for all. */
  ip_allowlist: Type.Array(Type.String()),
  expires_at: nullable(Instant),
  is_active: Type.Boolean(),
  revoked_at: nullable(Instant),
  last_used_at: nullable(Instant),
  /** What a user has allowed his assistant, and the door of the company's directory, need no review. */
  kind: Type.Enum(['program', 'assistant', 'directory']),
  /** Whose assistant it is; empty for the others. */
  user_name: Type.String(),
  /** An administrator looks through what a new key may do. Until then it reaches nothing. */
  principal_status: Type.Enum(['pending_review', 'active']),
  service_principal_grants: Type.Object({
    role_ids: Type.Array(Id, { maxItems: 200 }),
    /** Of folders. */
    drive_grants: Type.Array(DriveGrant, { maxItems: 1000 }),
    /** Of single files. */
    document_grants: Type.Array(DriveGrant, { maxItems: 1000 })
  }),
  created_at: Instant,
  version: Type.Integer()
});
export type ApiKey = Static<typeof ApiKey>;

const form = {
  name: Name({ pattern: '\\S', maxLength: 200 }),
  permissions: Type.Array(Type.Enum([...keyPermissions]), { minItems: 1, maxItems: keyPermissions.length }),
  rate_limit: Type.Integer({ minimum: 1, maximum: 6000 }),
  ip_allowlist: Type.Array(Type.String({ maxLength: 60 }), { maxItems: 100 }),
  expires_at: nullable(Instant)
};

export const listApiKeys = endpoint('GET', '/features/api-keys/', {
  access: company('integrations-manage'),
  answer: Type.Object({ keys: Type.Array(ApiKey) })
});

/**
 * The raw key is told here alone and isn't kept, so a repetition can't be answered and there is no `operation_id`.
 * 400 IP_INVALID.
 */
export const createApiKey = endpoint('POST', '/features/api-keys/', {
  access: company('integrations-manage'),
  body: Type.Object(form),
  answer: Type.Object({ key: ApiKey, raw_key: Type.String() })
});

/** The review of what a key may do. It changes the roles; direct grants stay as they are. 409 KEY_REVOKED. */
export const reviewApiKey = endpoint('PUT', '/features/api-keys/:apiKeyId', {
  access: company('*'),
  body: Type.Object({
    ...form,
    principal_status: Type.Enum(['active']),
    service_principal_grants: ApiKey.properties.service_principal_grants,
    version: Type.Integer()
  }),
  answer: ApiKey
});

/** For good: it can't be used again. */
export const revokeApiKey = endpoint('POST', '/features/api-keys/:apiKeyId/revoke', {
  access: company('integrations-manage'),
  answer: Nothing
});

export const deleteApiKey = endpoint('DELETE', '/features/api-keys/:apiKeyId', {
  access: company('integrations-manage'),
  answer: Nothing
});

// ---- How keys are used

const period = Type.Object({ from: Day, to: Day });
const counts = { total_calls: Type.Integer(), error_calls: Type.Integer() };

export const getApiUsage = endpoint('GET', '/features/api-usage/summary', {
  access: company('integrations-manage'),
  answer: Type.Object({
    calls_today: Type.Integer(),
    /** Of the last 30 days, as are the failed ones. */
    calls: Type.Integer(),
    errors: Type.Integer(),
    active_keys: Type.Integer(),
    last_call_at: nullable(Instant)
  })
});
export type ApiUsageSummary = Static<(typeof getApiUsage)['answer']>;

export const ApiUsageDay = Type.Object({ day_bucket: Day, ...counts });
export type ApiUsageDay = Static<typeof ApiUsageDay>;

/** Both days belong to the period, and each has its row. */
export const listApiUsageDays = endpoint('GET', '/features/api-usage/daily', {
  access: company('integrations-manage'),
  query: period,
  answer: Type.Object({ data: Type.Array(ApiUsageDay) })
});

export const ApiUsageEndpoint = Type.Object({ method: Type.String(), path: Type.String(), ...counts });
export type ApiUsageEndpoint = Static<typeof ApiUsageEndpoint>;

export const listApiUsageEndpoints = endpoint('GET', '/features/api-usage/top-endpoints', {
  access: company('integrations-manage'),
  query: Type.Object({
    ...period.properties,
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: Type.Object({ data: Type.Array(ApiUsageEndpoint) })
});
