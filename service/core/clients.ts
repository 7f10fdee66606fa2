import type { Database } from './database.ts';

export type Client = { platform: string; version: string };
type Admission = (db: Database, client: Client) => void;
const admissions: Admission[] = [];

/** Such a check refuses the calls of an installation, whoever works with it. */
export const admitClients = (admission: Admission) => void admissions.push(admission);

/** An installation says of itself "windows/1.4.0". A browser says nothing: its page is always the newest. */
export function admitClient(db: Database, name: string | string[] | undefined) {
  const [platform, version] = String(name ?? '').split('/');
  if (platform && version) for (const admit of admissions) admit(db, { platform, version });
}
