import { v7 as newId } from 'uuid';
import { hashSecret, type User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import type { Service } from '../core/service.ts';
import { createAccount } from './accounts.ts';
import { createInvitation } from './invitations.ts';
import { newToken } from './secrets.ts';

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
  zoran: { username: 'zoran.stojic', email: 'zoran.stojic@lipovgaj.rs', name: 'Zoran Stojić' },
  jelena: { username: 'jelena.peric', email: 'jelena.peric@lipovgaj.rs', name: 'Jelena Perić' },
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
    // They have opened a mailed link, so what is sent to their addresses is theirs.
    db.insert('password_links', {
      token_hash: hashSecret(newToken()),
      email: user.email,
      created_at: now,
      expires_at: now,
      used_at: now,
      used_for: id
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

/** Lies in the outbox until somebody follows its link. */
export function addSampleInvitation(service: Service) {
  const { db } = service;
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
      { db, service, now, headers: {} },
      { company, invitedBy, user: createAccount(db, account, now), permissions: ['archive-document'] }
    )
  );
}
