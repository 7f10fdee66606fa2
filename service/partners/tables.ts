import { defineStep, defineTables } from '../core/database.ts';
import { searchTextOf, type Named } from './search-text.ts';

defineTables('partners', [
  `CREATE TABLE partners (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     firm_name TEXT NOT NULL, client_type TEXT NOT NULL DEFAULT 'legal',
     pib TEXT NOT NULL DEFAULT '', mb TEXT NOT NULL DEFAULT '', jmbg TEXT NOT NULL DEFAULT '',
     jbkjs TEXT NOT NULL DEFAULT '', address TEXT NOT NULL DEFAULT '', city TEXT NOT NULL DEFAULT '',
     zip TEXT NOT NULL DEFAULT '', country TEXT NOT NULL DEFAULT '', phone TEXT NOT NULL DEFAULT '',
     email TEXT NOT NULL DEFAULT '', contact_person TEXT NOT NULL DEFAULT '',
     activity_id TEXT NOT NULL DEFAULT '', version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX partners_by_company ON partners (company_id, firm_name);`,
  `ALTER TABLE partners ADD COLUMN search_text TEXT NOT NULL DEFAULT '';
   -- All that a search reads.
   CREATE INDEX partners_by_text ON partners (company_id, search_text, country);`,
  (db) => {
    for (const partner of db.all<Named & { id: string }>(
      'SELECT id, firm_name, pib, mb, jmbg FROM partners'
    )) {
      db.update('partners', partner.id, { search_text: searchTextOf(partner) });
    }
  }
]);

defineStep(
  '2027-01-01 partners: found by their tax numbers',
  'CREATE INDEX partners_by_pib ON partners (company_id, pib)'
);
