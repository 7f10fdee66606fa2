import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, inject, test } from 'vitest';
import { Database } from '../core/database.ts';
import { startService } from '../start.ts';
import { copySamples } from '../temporary.ts';

const folder = mkdtempSync(join(tmpdir(), 'velmora-secrets-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('secrets that an earlier version kept as they are get sealed, and go on working', async () => {
  await copySamples(inject('samplesFolder'), folder);
  const earlier = await startService({ dataFolder: folder, port: 0, samples: false });
  const { db } = earlier.service;
  const { userId, companyId } = db.one<{ userId: string; companyId: string }>(
    'SELECT user_id AS userId, company_id AS companyId FROM members LIMIT 1'
  )!;
  db.run(
    `INSERT INTO two_factor_methods (user_id, method_type, secret, enabled_at) VALUES (:userId, 'authenticator', 'PLAINTOTP', '2026')`,
    { userId }
  );
  db.insert('google_accounts', {
    id: 'g',
    company_id: companyId,
    user_id: userId,
    google_email: 'a@b.c',
    refresh_token: 'plain-token',
    connected_at: '2026'
  });
  db.run("UPDATE table_steps SET done = 1 WHERE feature IN ('account-security', 'calendar')");
  await earlier.stop();

  const database = new Database(folder);
  const read = (sql: string) => {
    const { secret } = database.one<{ secret: string }>(sql)!;
    return [/plain/i.test(secret), database.vault.open(secret)];
  };
  expect(read("SELECT secret FROM two_factor_methods WHERE method_type = 'authenticator'")).toEqual([
    false,
    'PLAINTOTP'
  ]);
  expect(read('SELECT refresh_token AS secret FROM google_accounts')).toEqual([false, 'plain-token']);
  database.close();
  expect(readFileSync(join(folder, 'velmora.sqlite')).includes('PLAINTOTP')).toBe(false);
});
