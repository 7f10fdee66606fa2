import { join } from 'node:path';
import { stampTime } from '#contract/signing.ts';
import { FileAnswer, handleSlowly } from '../core/handle.ts';
import type { Service } from '../core/service.ts';
import { openTimestampAuthority, type TimestampAuthority } from './authority.ts';

const authorities = new WeakMap<Service, Promise<TimestampAuthority>>();

/** The authority of a data folder, which makes its certificates on first use. */
export function authorityOf(service: Service) {
  const open = authorities.get(service) ?? openTimestampAuthority(join(service.dataFolder, 'certificates'));
  authorities.set(service, open);
  return open;
}

handleSlowly(stampTime, async ({ service, body }) => {
  const stamp = await authorityOf(service);
  return new FileAnswer('stamp.tsr', 'application/timestamp-reply', await stamp(body));
});
