import Type, { type Static } from 'typebox';
import { endpoint, operator } from './endpoint.ts';
import { nullable } from './shapes.ts';
import { VersionPolicy } from './versions.ts';

/** Each has an application of its own, with versions of its own. */
export const releaseTargets = ['windows', 'macos', 'linux', 'android', 'ios'] as const;
export type ReleaseTarget = (typeof releaseTargets)[number];

const ReleasePolicy = Type.Object({
  platform: Type.Enum([...releaseTargets]),
  /** Without one, every version may be used. */
  policy: nullable(VersionPolicy),
  /** On how many devices people have worked within the last month, by version, the newest first. */
  in_use: Type.Array(Type.Object({ version: Type.String(), devices: Type.Integer() }))
});
export type ReleasePolicy = Static<typeof ReleasePolicy>;

export const listReleasePolicies = endpoint('GET', '/admin/release-policies', {
  access: operator,
  answer: Type.Object({ items: Type.Array(ReleasePolicy) })
});

const version = Type.String({ maxLength: 60 });
const build = nullable(Type.Integer());

/**
 * 400 POLICY_IGNORED names the field for which clients would ignore the policy; 409 REVISION_CONFLICT; 409 SHUTS_OUT
 * with `devices` of `all`, where more can no longer work than the operator knows of.
 */
export const saveReleasePolicy = endpoint('PUT', '/admin/release-policies/:platform', {
  access: operator,
  body: Type.Object({
    latest_version: version,
    latest_build: build,
    minimum_version: version,
    minimum_build: build,
    enforcement_enabled: Type.Boolean(),
    store_url: Type.String({ maxLength: 500 }),
    message: Type.String({ maxLength: 500 }),
    /** The one that was changed; null for the first. */
    revision: nullable(Type.Integer()),
    accepted_devices: Type.Optional(Type.Integer())
  }),
  answer: VersionPolicy
});

/** Lets every version in again, whatever else stands in the policy. */
export const disableEnforcement = endpoint('PUT', '/admin/release-policies/:platform/disable-enforcement', {
  access: operator,
  answer: VersionPolicy
});
