import type { Modules } from '#contract/company.ts';
import type { Database } from '../core/database.ts';

/** The parts of the system that the company uses. */
export const modulesOf = (db: Database, companyId: string) =>
  JSON.parse(
    db.one<{ modules: string }>('SELECT modules FROM companies WHERE id = :companyId', { companyId })!.modules
  ) as Modules;
