import { changeFirstSteps, getFirstSteps, type FirstSteps } from '#contract/first-steps.ts';
import { listCompanyAccess, userIdOf, type Caller } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import './tables.ts';

type Row = Pick<FirstSteps, 'goal' | 'role' | 'company_id'> & {
  configuration_done_at: string | null;
  active_at: string | null;
};

const nothingChosen: Row = {
  goal: null,
  role: null,
  company_id: null,
  configuration_done_at: null,
  active_at: null
};

during('company.created', (db, { user_id, company_id, during_first_steps }) => {
  if (user_id && during_first_steps) save(db, user_id, { company_id });
});

handle(getFirstSteps, ({ db, caller, now }) => read(db, caller, now));

handle(changeFirstSteps, ({ db, user, caller, now, body }) => {
  save(db, user.id, {
    goal: body.goal,
    role: body.role,
    configuration_done_at: body.configuration_done && now,
    active_at: body.active && now
  });
  return read(db, caller, now);
});

/** What isn't given stays as it is. */
function save(db: Database, userId: string, changes: Partial<Row>) {
  db.run(
    `INSERT INTO first_steps (user_id, goal, role, company_id, configuration_done_at, active_at)
     VALUES (:userId, :goal, :role, :company_id, :configuration_done_at, :active_at)
     ON CONFLICT (user_id) DO UPDATE SET goal = coalesce(excluded.goal, goal), role = coalesce(excluded.role, role),
       company_id = coalesce(excluded.company_id, company_id),
       configuration_done_at = coalesce(configuration_done_at, excluded.configuration_done_at),
       active_at = coalesce(active_at, excluded.active_at)`,
    { userId, ...nothingChosen, ...changes }
  );
}

function read(db: Database, caller: Caller, now: string): FirstSteps {
  const userId = userIdOf(caller);
  const row = db.one<Row>('SELECT * FROM first_steps WHERE user_id = :userId', { userId });
  const companies = listCompanyAccess(db, caller, now);
  // Whoever was invited, or made the company elsewhere, need not make a second one here.
  const company = companies.find(({ id }) => id === row?.company_id) ?? companies[0];
  const { phone } = db.one<{ phone: string }>('SELECT phone FROM users WHERE id = :userId', { userId })!;
  return {
    goal: row?.goal ?? null,
    role: row?.role ?? null,
    company_id: company?.id ?? null,
    company_name: company?.name ?? '',
    region: company?.region ?? null,
    phone,
    configuration_done: Boolean(row?.configuration_done_at),
    active: Boolean(row?.active_at)
  };
}
