import { defineStep } from '../core/database.ts';
import { sealAddress } from './store.ts';

defineStep(
  '2027-01-01 webhooks: what companies’ programs are told',
  `CREATE TABLE webhooks (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     url TEXT NOT NULL, description TEXT NOT NULL, events TEXT NOT NULL,
     -- Sealed.
     secret TEXT NOT NULL,
     is_active INTEGER NOT NULL, is_given_up INTEGER NOT NULL DEFAULT 0,
     -- Since when nothing gets through, and until when it is left in peace.
     failing_since TEXT, failures INTEGER NOT NULL DEFAULT 0, resting_until TEXT,
     last_delivered_at TEXT, created_at TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX webhooks_by_company ON webhooks (company_id, is_active);

   CREATE TABLE webhook_deliveries (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     webhook_id TEXT NOT NULL REFERENCES webhooks (id) ON DELETE CASCADE,
     event TEXT NOT NULL, body TEXT NOT NULL, status TEXT NOT NULL, attempt_count INTEGER NOT NULL DEFAULT 0,
     last_response_status INTEGER, last_response_body TEXT NOT NULL DEFAULT '', duration_ms INTEGER,
     created_at TEXT NOT NULL, delivered_at TEXT, next_attempt_at TEXT
   );
   CREATE INDEX webhook_deliveries_by_time ON webhook_deliveries (company_id, created_at, id);
   CREATE INDEX webhook_deliveries_due ON webhook_deliveries (webhook_id, next_attempt_at)
     WHERE next_attempt_at IS NOT NULL;
   CREATE TABLE webhook_attempts (
     delivery_id TEXT NOT NULL REFERENCES webhook_deliveries (id) ON DELETE CASCADE,
     at TEXT NOT NULL, response_status INTEGER, error TEXT NOT NULL, duration_ms INTEGER NOT NULL,
     PRIMARY KEY (delivery_id, at)
   ) WITHOUT ROWID;`
);

defineStep('2027-01-02 webhooks: passwords in addresses are sealed', (db) => {
  db.run('ALTER TABLE webhooks ADD COLUMN sealed_url TEXT');
  for (const { id, url } of db.all<{ id: string; url: string }>('SELECT id, url FROM webhooks'))
    db.run('UPDATE webhooks SET url = :url, sealed_url = :sealed_url WHERE id = :id', {
      id,
      ...sealAddress(db, url)
    });
});

defineStep(
  '2027-01-03 webhooks: what waits goes out in its order',
  `CREATE INDEX webhook_deliveries_in_order ON webhook_deliveries (webhook_id, id, next_attempt_at)
     WHERE next_attempt_at IS NOT NULL`
);

defineStep(
  '2027-01-10 webhooks: who has chosen the address',
  `ALTER TABLE webhooks ADD COLUMN created_by TEXT REFERENCES users (id) ON DELETE SET NULL;
   CREATE INDEX webhooks_by_maker ON webhooks (created_by);
   UPDATE webhooks SET created_by = (
     SELECT users.id FROM audit_log JOIN users ON users.id = user_id
     WHERE audit_log.company_id = webhooks.company_id AND at = webhooks.created_at AND action = 'POST /features/webhooks/')`
);
