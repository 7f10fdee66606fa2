import { getVersionPolicy, type VersionPolicy } from '#contract/versions.ts';
import { defineTables } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';

defineTables('versions', [
  `CREATE TABLE version_policies (
     platform TEXT NOT NULL, application TEXT NOT NULL, latest_version TEXT NOT NULL, minimum_version TEXT NOT NULL,
     enforcement_enabled INTEGER NOT NULL, store_url TEXT NOT NULL, message TEXT NOT NULL,
     revision INTEGER NOT NULL, updated_at TEXT NOT NULL,
     PRIMARY KEY (platform, application)
   ) WITHOUT ROWID;`
]);

handle(getVersionPolicy, ({ db, query }) => {
  const policy = db.one<VersionPolicy>(
    'SELECT * FROM version_policies WHERE platform = :platform AND application = :application',
    query
  );
  if (!policy) throw notFound('A version policy');
  return { ...policy, enforcement_enabled: Boolean(policy.enforcement_enabled) };
});
