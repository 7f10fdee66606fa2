import type { Database } from '../../core/database.ts';

/** On Windows, too old programs must update. The samples must shut out nobody who tries them. */
export function addSamplePolicies(db: Database, now: string) {
  for (const platform of ['windows', 'macos']) {
    db.insert('version_policies', {
      ...{ platform, application: 'desktop', latest_version: '1.4.0', minimum_version: '0.1.0' },
      ...{ enforcement_enabled: Number(platform === 'windows'), revision: 1, updated_at: now },
      ...{ store_url: `https://preuzimanje.velmora.example/${platform}`, message: '' }
    });
  }
}
