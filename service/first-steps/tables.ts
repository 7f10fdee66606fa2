import { defineTables } from '../core/database.ts';

defineTables('first-steps', [
  `CREATE TABLE first_steps (
     user_id TEXT PRIMARY KEY REFERENCES users (id) ON DELETE CASCADE,
     goal TEXT, role TEXT, company_id TEXT REFERENCES companies (id) ON DELETE SET NULL,
     configuration_done_at TEXT, active_at TEXT
   ) WITHOUT ROWID;`
]);
