import { v7 as newId } from 'uuid';
import {
  authorizeGoogleCalendar,
  connectGoogleCalendar,
  linkGoogleCalendar,
  listGoogleAccounts,
  listGoogleCalendars,
  listLinkedCalendars,
  makeGoogleCalendarDefault,
  unlinkGoogleCalendar,
  type GoogleAccount,
  type LinkedCalendar
} from '#contract/calendar.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { handle, handleSlowly } from '../core/handle.ts';
import { consentOf } from '../core/oauth.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { google, listCalendars } from './google.ts';

handleSlowly(authorizeGoogleCalendar, async (call) => ({
  url: await google.consentAddress(consentOf(call, call.query.state))
}));

handleSlowly(connectGoogleCalendar, async (call) => {
  const { db, company, user, now, body } = call;
  const { email, refreshToken } = await google.redeem(body.code, consentOf(call, body.state));
  return call.change(() => {
    db.run(
      `INSERT INTO google_accounts (id, company_id, user_id, google_email, refresh_token, connected_at)
       VALUES (:id, :companyId, :userId, :email, :refreshToken, :now)
       ON CONFLICT DO UPDATE SET refresh_token = :refreshToken, connected_at = :now`,
      {
        id: newId(),
        companyId: company.id,
        userId: user.id,
        email,
        refreshToken,
        now
      }
    );
    return accountsOf(db, company.id, user.id).find((account) => account.google_email === email)!;
  });
});

handle(listGoogleAccounts, ({ db, company, user }) => accountsOf(db, company.id, user.id));

handleSlowly(listGoogleCalendars, async ({ db, company, user, params }) => {
  requireAccount(db, company.id, user.id, params.accountId);
  return listCalendars(db, params.accountId);
});

handle(listLinkedCalendars, ({ db, company }) => {
  const rows = db.all<Omit<LinkedCalendar, 'is_default'> & { is_default: number }>(
    `SELECT id, google_calendar_id, name, is_default FROM linked_calendars
     WHERE company_id = :companyId ORDER BY name`,
    { companyId: company.id }
  );
  return rows.map((row) => ({ ...row, is_default: Boolean(row.is_default) }));
});

handleSlowly(linkGoogleCalendar, async ({ db, company, user, body, change }) => {
  requireAccount(db, company.id, user.id, body.account_id);
  const calendars = await listCalendars(db, body.account_id);
  const calendar = calendars.find(({ id }) => id === body.google_calendar_id);
  if (!calendar) throw notFound('This calendar');
  change(() => {
    const companyId = company.id;
    const isFirst = !db.one('SELECT 1 FROM linked_calendars WHERE company_id = :companyId', { companyId });
    const added = db.run(
      `INSERT OR IGNORE INTO linked_calendars (id, company_id, account_id, google_calendar_id, name, is_default)
       VALUES (:id, :companyId, :accountId, :googleId, :name, :isFirst)`,
      {
        id: newId(),
        companyId,
        accountId: body.account_id,
        googleId: calendar.id,
        name: calendar.name,
        isFirst
      }
    );
    if (!added) throw new Refusal(409, 'CALENDAR_LINKED', 'The company already has this calendar');
  });
});

handle(unlinkGoogleCalendar, ({ db, company, params }) => {
  const deleted = db.run('DELETE FROM linked_calendars WHERE id = :id AND company_id = :companyId', {
    id: params.calendarId,
    companyId: company.id
  });
  if (!deleted) throw notFound('This calendar');
});

handle(makeGoogleCalendarDefault, ({ db, company, params }) => {
  const owned = { id: params.calendarId, companyId: company.id };
  if (!db.one('SELECT 1 FROM linked_calendars WHERE id = :id AND company_id = :companyId', owned)) {
    throw notFound('This calendar');
  }
  db.run('UPDATE linked_calendars SET is_default = (id = :id) WHERE company_id = :companyId', owned);
});

/** The calendars of somebody who has left are no longer the company's to read. */
during('member.removed', (db, { companyId, userId }) => {
  db.run('DELETE FROM google_accounts WHERE company_id = :companyId AND user_id = :userId', {
    companyId,
    userId
  });
});

function accountsOf(db: Database, companyId: string, userId: string) {
  return db.all<GoogleAccount>(
    `SELECT id, google_email FROM google_accounts
     WHERE company_id = :companyId AND user_id = :userId ORDER BY google_email`,
    { companyId, userId }
  );
}

function requireAccount(db: Database, companyId: string, userId: string, id: string) {
  const isOwn = db.one(
    'SELECT 1 FROM google_accounts WHERE id = :id AND company_id = :companyId AND user_id = :userId',
    { id, companyId, userId }
  );
  if (!isOwn) throw notFound('This account');
}
