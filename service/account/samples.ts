import { v7 as newId } from 'uuid';
import type { User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { createAccount } from './accounts.ts';
import { createInvitation } from './invitations.ts';

type SampleUser = {
  username: string;
  email: string;
  name: string;
  type?: 'admin';
  disabled?: boolean;
  codesByEmail?: boolean;
};

const users = {
  milica: { username: 'milica.saric', email: 'milica.saric@savaoprema.rs', name: 'Milica Šarić' },
  nikola: { username: 'nikola.djukic', email: 'nikola.djukic@savaoprema.rs', name: 'Nikola Đukić' },
  petar: {
    username: 'petar.ilic',
    email: 'petar.ilic@vrsacmetal.rs',
    name: 'Petar Ilić',
    codesByEmail: true
  },
  sales: { username: 'vrsac.prodaja', email: 'kancelarija@vrsacmetal.rs', name: 'Jelena Marić' },
  purchase: { username: 'vrsac.nabavka', email: 'kancelarija@vrsacmetal.rs', name: 'Goran Tasić' },
  ana: { username: 'ana.kovac', email: 'ana.kovac@bilansplus.rs', name: 'Ana Kovač' },
  former: {
    username: 'marko.stojic',
    email: 'marko.stojic@savaoprema.rs',
    name: 'Marko Stojić',
    disabled: true
  },
  operator: { username: 'operator', email: 'operator@velmora.example', name: 'Vesna Operator', type: 'admin' }
} satisfies Record<string, SampleUser>;

/** Users of every kind, all with one password. Answers their ids. */
export function addSampleUsers(db: Database, passwordHash: string, now: string) {
  const ids = {} as Record<keyof typeof users, string>;
  for (const [key, user] of Object.entries(users) as [keyof typeof users, SampleUser][]) {
    const id = newId();
    const [firstName = '', ...lastNames] = user.name.split(' ');
    ids[key] = id;
    db.insert('users', {
      id,
      username: user.username,
      email: user.email,
      password_hash: passwordHash,
      first_name: firstName,
      last_name: lastNames.join(' '),
      type: user.type ?? 'user',
      disabled_at: user.disabled ? now : null,
      // They have worked here for years.
      preferences: JSON.stringify({ setup_completed: true }),
      created_at: now
    });
    if (user.codesByEmail) {
      db.insert('two_factor_methods', {
        user_id: id,
        method_type: 'email',
        email: user.email,
        enabled_at: now
      });
    }
  }
  return ids;
}

/** Lies in the outbox until somebody follows its link to the page at `host`. */
export function addSampleInvitation(db: Database, host: string) {
  const now = new Date().toISOString();
  const company = db.one<{ id: string; name: string }>(
    "SELECT id, name FROM companies WHERE name LIKE 'Sava %'"
  )!;
  const invitedBy = db.one<User>("SELECT * FROM users WHERE username = 'milica.saric'")!;
  const account = {
    username: 'iva.ilic',
    email: 'iva.ilic@savaoprema.rs',
    first_name: 'Iva',
    last_name: 'Ilić'
  };
  db.transaction(() =>
    createInvitation(
      { db, now, headers: { host } },
      { company, invitedBy, user: createAccount(db, account, now), permissions: ['archive-document'] }
    )
  );
}
