import type { Language } from '#contract/shapes.ts';
import type { Database } from './database.ts';

/** The one that a user has chosen for the page, else the `usual` one. */
export function languageOf(db: Database, userId: string, usual: Language = 'sr') {
  const user = db.one<{ language: Language | null }>(
    "SELECT preferences ->> '$.language' AS language FROM users WHERE id = :userId",
    { userId }
  );
  return user?.language ?? usual;
}

/** Its founder's: in it the company names what it has from its first day, and writes to others. */
export const companyLanguageOf = (db: Database, companyId: string) =>
  db.one<{ language: Language }>('SELECT language FROM companies WHERE id = :companyId', { companyId })!
    .language;
