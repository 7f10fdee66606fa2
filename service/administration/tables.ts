import { defineStep } from '../core/database.ts';
import { indexWords } from '../core/word-index.ts';
import '../account/security-events.ts';
import '../company/tables.ts';

/** As `foldText` does with the letters that names here are written in. */
const plainLetters = { ŠšŚś: 's', ČčĆć: 'c', Žž: 'z', Đđ: 'd', Ää: 'a', Öö: 'o', Üü: 'u' };
/** By it names are found, and stand in order: "Šumadija" lies beside "Sava", not behind "Zlatar". */
export const folded = (sql: string) => {
  const plain = Object.entries(plainLetters)
    .flatMap(([letters, letter]) => [...letters].map((one) => [one, letter] as const))
    .reduce((text, [one, letter]) => `replace(${text}, '${one}', '${letter}')`, sql);
  return `replace(lower(${plain}), 'dj', 'd')`;
};
const found = (...columns: string[]) => ({
  columns: columns.join(', '),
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
