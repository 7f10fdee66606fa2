/*
 * Adds the indexes by which the console searches and sorts people, companies, devices,
 * notifications and security events. The bare imports run the modules that define the tables
 * first. Later steps drop and rebuild indexes of earlier ones, so their order matters.
 */
import { folded } from '../../core/conditions.ts';
import { defineStep } from '../../core/database.ts';
import { indexWords } from '../../core/word-index.ts';
import '../../account/security-events.ts';
import '../../company/tables.ts';
import '../../notifications/tables.ts';

const found = (...columns: string[]) => ({
  columns: columns.join(', '),
  // For the row u and the columns name and pib this folds u.name || ' ' || u.pib. The space keeps
  // the end of one column from running into the start of the next.
  textOf: (row: string) => folded(columns.map((column) => `${row}.${column}`).join(" || ' ' || "))
});

/** By what operators find people and companies. */
export const userText = found('username', 'email', 'first_name', 'last_name');
export const companyText = found('name', 'pib', 'mb', 'city');

defineStep(
  '2027-01-01 console: people and companies are found by their words',
  `${indexWords('users', userText)}
   ${indexWords('companies', companyText)}
   CREATE INDEX users_by_name ON users (last_name COLLATE NOCASE);
   CREATE INDEX devices_by_user ON devices (user_id, seen_at);`
);

// SQLite uses an index on an expression only where a query sorts by the same expression, so this
// must stay in step with the folded last_name by which the list of users is ordered.
defineStep(
  '2027-01-01 console: people and companies stand in the order of their letters',
  `DROP INDEX users_by_name;
   CREATE INDEX users_by_name ON users (${folded('last_name')});
   CREATE INDEX companies_by_name ON companies (${folded('name')});`
);

defineStep(
  '2027-01-01 console: it is known what has happened at the door of one account',
  'CREATE INDEX security_events_by_user ON security_events (user_id, at)'
);

defineStep(
  '2027-01-02 console: what a person was told, and what happened at his door, is read from the newest on',
  `CREATE INDEX notifications_by_user ON notifications (user_id, occurred_at, company_id, notification_type);
   DROP INDEX security_events_by_user;
   CREATE INDEX security_events_by_user ON security_events (user_id, at, action);`
);
