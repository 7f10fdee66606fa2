import Type, { type Static } from 'typebox';
import { anyone, endpoint } from './endpoint.ts';
import { Instant, nullable } from './shapes.ts';

/** Which versions of a client may still be used. */
export const VersionPolicy = Type.Object({
  platform: Type.String(),
  application: Type.Enum(['desktop', 'mobile']),
  latest_version: Type.String(),
  latest_build: nullable(Type.Integer()),
  minimum_version: Type.String(),
  /** Mobile stores know a version by its build. */
  minimum_build: nullable(Type.Integer()),
  enforcement_enabled: Type.Boolean(),
  store_url: Type.String(),
  message: Type.String(),
  revision: Type.Integer({ minimum: 0 }),
  updated_at: Instant
});
export type VersionPolicy = Static<typeof VersionPolicy>;

/** Answers 404 where every version may be used. */
export const getVersionPolicy = endpoint('GET', '/app/version-policy', {
  access: anyone,
  query: Type.Object({
    platform: Type.String({ maxLength: 40 }),
    application: VersionPolicy.properties.application
  }),
  answer: VersionPolicy
});
