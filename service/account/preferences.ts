import { changePreferences, getPreferences, type AccountPreferences } from '#contract/user.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';

type Row = Omit<AccountPreferences, 'setup_completed' | 'navigation'> & {
  setup_completed: number | null;
  navigation: string | null;
};

handle(getPreferences, ({ db, user }) => readPreferences(db, user.id));

handle(changePreferences, ({ db, user, body }) => {
  db.run('UPDATE users SET preferences = json_patch(preferences, :changes) WHERE id = :userId', {
    userId: user.id,
    changes: JSON.stringify(body)
  });
  return readPreferences(db, user.id);
});

function readPreferences(db: Database, userId: string): AccountPreferences {
  const row = db.one<Row>(
    `SELECT preferences ->> '$.language' AS language, preferences ->> '$.layout_mode' AS layout_mode,
       preferences ->> '$.theme' AS theme, preferences ->> '$.setup_completed' AS setup_completed,
       preferences -> '$.navigation' AS navigation
     FROM users WHERE id = :userId`,
    { userId }
  )!;
  const navigation = JSON.parse(row.navigation ?? 'null') as AccountPreferences['navigation'];
  return { ...row, navigation, setup_completed: row.setup_completed === 1 };
}
