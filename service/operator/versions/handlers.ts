import {
  disableEnforcement,
  listReleasePolicies,
  releaseTargets,
  saveReleasePolicy
} from '#contract/admin-releases.ts';
import { getVersionPolicy, type VersionPolicy } from '#contract/versions.ts';
import {
  applicationOn,
  compareVersions,
  findPolicyFault,
  normalizePlatform,
  shutsOut
} from '#domain/app-version.ts';
import { admitClients } from '../../core/clients.ts';
import { defineStep, defineTables, type Database } from '../../core/database.ts';
import { dayLength } from '../../core/days.ts';
import { handle } from '../../core/handle.ts';
import { notFound, Refusal } from '../../core/refusal.ts';

defineTables('versions', [
  `CREATE TABLE version_policies (
     platform TEXT NOT NULL, application TEXT NOT NULL, latest_version TEXT NOT NULL, minimum_version TEXT NOT NULL,
     enforcement_enabled INTEGER NOT NULL, store_url TEXT NOT NULL, message TEXT NOT NULL,
     revision INTEGER NOT NULL, updated_at TEXT NOT NULL,
     PRIMARY KEY (platform, application)
   ) WITHOUT ROWID;`
]);

defineStep(
  '2027-01-01 versions: policies name builds too',
  `ALTER TABLE version_policies ADD COLUMN latest_build INTEGER;
   ALTER TABLE version_policies ADD COLUMN minimum_build INTEGER;`
);
defineStep(
  '2027-01-01 versions: those in use are counted at once',
  `CREATE INDEX devices_by_version ON devices (platform, app_version, device_id, seen_at) WHERE app_version <> ''`
);

handle(getVersionPolicy, ({ db, query }) => {
  const policy = findPolicy(db, query.platform);
  if (policy?.application !== query.application) throw notFound('A version policy');
  return policy;
});

function findPolicy(db: Database, platform: string): VersionPolicy | undefined {
  const policy = db.one<VersionPolicy>('SELECT * FROM version_policies WHERE platform = :platform', {
    platform
  });
  return policy && { ...policy, enforcement_enabled: Boolean(policy.enforcement_enabled) };
}

/** Whoever was at work when a version was given up learns it by his next call. */
admitClients((db, client) => {
  const policy = findPolicy(db, client.platform);
  if (!policy || !shutsOut(policy, client)) return;
  throw new Refusal(426, 'APP_UPDATE_REQUIRED', 'This version is no longer supported', {
    details: { details: policy }
  });
});

// ---- What operators publish

type InUse = { version: string; devices: number };

/** The versions with which people have worked within the last month. A browser always has the newest page. */
function versionsInUse(db: Database, now: string) {
  const since = new Date(Date.parse(now) - 30 * dayLength).toISOString();
  const rows = db.all<InUse & { platform: string }>(
    `SELECT platform, app_version AS version, count(DISTINCT device_id) AS devices FROM devices
     WHERE app_version <> '' AND seen_at >= :since GROUP BY platform, app_version`,
    { since }
  );
  return (wanted: string): InUse[] =>
    rows
      .filter(({ platform }) => normalizePlatform(platform) === wanted)
      .map(({ version, devices }) => ({ version, devices }))
      .toSorted((one, other) => compareVersions(other.version, one.version));
}

handle(listReleasePolicies, ({ db, now }) => {
  const inUse = versionsInUse(db, now);
  return {
    items: releaseTargets.map((platform) => ({
      platform,
      policy: findPolicy(db, platform) ?? null,
      in_use: inUse(platform)
    }))
  };
});

const findTarget = (name: string) => {
  const target = releaseTargets.find((platform) => platform === name);
  if (!target) throw notFound('This platform');
  return target;
};

handle(saveReleasePolicy, ({ db, params, body, now }) => {
  const platform = findTarget(params.platform);
  const { revision, accepted_devices: accepted = 0, ...given } = body;
  const policy = { platform, ...given };
  const field = findPolicyFault(policy);
  if (field)
    throw new Refusal(400, 'POLICY_IGNORED', 'Clients would ignore this policy', { details: { field } });
  if ((findPolicy(db, platform)?.revision ?? null) !== revision)
    throw new Refusal(409, 'REVISION_CONFLICT', 'Somebody else has changed this policy');

  const known = versionsInUse(db, now)(platform);
  const count = (versions: InUse[]) => versions.reduce((sum, { devices }) => sum + devices, 0);
  const devices = count(known.filter(({ version }) => shutsOut(policy, { platform, version })));
  if (devices > accepted)
    throw new Refusal(409, 'SHUTS_OUT', `${devices} devices could no longer work`, {
      details: { devices, all: count(known) }
    });

  db.run(
    `INSERT OR REPLACE INTO version_policies
       (platform, application, latest_version, latest_build, minimum_version, minimum_build, enforcement_enabled,
        store_url, message, revision, updated_at)
     VALUES (:platform, :application, :latest_version, :latest_build, :minimum_version, :minimum_build,
       :enforcement_enabled, :store_url, :message, :revision, :now)`,
    {
      ...policy,
      application: applicationOn(platform),
      enforcement_enabled: Number(policy.enforcement_enabled),
      revision: (revision ?? 0) + 1,
      now
    }
  );
  return findPolicy(db, platform)!;
});

handle(disableEnforcement, ({ db, params, now }) => {
  const platform = findTarget(params.platform);
  db.run(
    `UPDATE version_policies SET enforcement_enabled = 0, revision = revision + 1, updated_at = :now
     WHERE platform = :platform AND enforcement_enabled = 1`,
    { platform, now }
  );
  const policy = findPolicy(db, platform);
  if (!policy) throw notFound('A version policy');
  return policy;
});
