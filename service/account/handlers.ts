/*
 * Answers with the caller's own user data and stores what a device reports. The bare imports must
 * stay: accounts.ts, for one, hands over its register handler only while it loads.
 */
import { getUser, reportDevice } from '#contract/user.ts';
import { listCompanyAccess } from '../core/access.ts';
import { handle } from '../core/handle.ts';
import { forbidden } from '../core/refusal.ts';
import './accounts.ts';
import './invitations.ts';
import './password-links.ts';
import './preferences.ts';
import './providers.ts';
import './session-list.ts';
import './sign-in.ts';
import './tables.ts';
import './trusted-devices.ts';
import './two-factor-settings.ts';

handle(getUser, ({ user }) => ({ ...user, user_id: user.id }));

handle(reportDevice, ({ db, user, caller, body, device, now }) => {
  const { company_id: companyId, platform, app_version: version, ...facts } = body;
  // An empty list means no access to the named company, so the call is refused before anything is
  // written.
  if (listCompanyAccess(db, caller, now, companyId).length === 0) throw forbidden();
  // A row that clashes on a unique key is replaced whole: facts left out of a new report are
  // dropped, not merged.
  db.run(
    `INSERT OR REPLACE INTO devices (user_id, device_id, company_id, platform, app_version, facts, seen_at)
     VALUES (:userId, :deviceId, :companyId, :platform, :version, :facts, :now)`,
    {
      userId: user.id,
      deviceId: device.id,
      companyId,
      platform,
      version,
      facts: JSON.stringify(facts),
      now
    }
  );
});
