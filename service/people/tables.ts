import { defineTables } from '../core/database.ts';

defineTables('people', [
  `ALTER TABLE roles ADD COLUMN version INTEGER NOT NULL DEFAULT 1;
   CREATE INDEX roles_by_company ON roles (company_id);
   CREATE INDEX members_by_role ON members (role_id);
   CREATE INDEX invitations_by_role ON invitations (role_id);`
]);
