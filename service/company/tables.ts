import '../core/access-tables.ts';
import { defineStep, defineTables } from '../core/database.ts';

defineTables('company', [
  `CREATE INDEX companies_by_pib ON companies (pib);

   ALTER TABLE roles ADD COLUMN key TEXT;
   CREATE UNIQUE INDEX roles_by_key ON roles (company_id, key);

   CREATE TABLE document_groups (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, is_system INTEGER NOT NULL DEFAULT 0
   );
   CREATE INDEX document_groups_by_company ON document_groups (company_id);

   CREATE TABLE document_subgroups (
     id TEXT PRIMARY KEY, group_id TEXT NOT NULL REFERENCES document_groups (id) ON DELETE CASCADE,
     name TEXT NOT NULL, saving_duration INTEGER NOT NULL, rok_cuvanja_tip TEXT NOT NULL,
     rok_cuvanja_uslov TEXT NOT NULL DEFAULT '', klasifikaciona_oznaka TEXT NOT NULL DEFAULT '',
     broj_saglasnosti TEXT NOT NULL DEFAULT ''
   );
   CREATE INDEX document_subgroups_by_group ON document_subgroups (group_id);`
]);

defineStep(
  '2027-01-01 company: companies have a language',
  `ALTER TABLE companies ADD COLUMN language TEXT NOT NULL DEFAULT 'sr';
   UPDATE companies SET language = 'en' WHERE region = 'eu'`
);
