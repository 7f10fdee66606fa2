import type { Database } from '../core/database.ts';

export type OpenSession = {
  id: string;
  user_agent: string;
  login_at: string;
  last_activity_at: string;
  expires_at: string | null;
};

/**
 * What works in a user's name without his browser, such as his assistants. He sees it among his sessions and ends it
 * there. A new password ends it too: whoever had come in with the old one may have let it in.
 */
type Programs = {
  list: (db: Database, userId: string) => OpenSession[];
  /** One, or all of them. Answers how many. */
  end: (db: Database, userId: string, id?: string) => number;
};
export const programs: Partial<Programs> = {};
