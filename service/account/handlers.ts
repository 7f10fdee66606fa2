import { getUser, reportDevice, sendErrorReport } from '#contract/user.ts';
import { listCompanyAccess } from '../core/access.ts';
import { handle } from '../core/handle.ts';
import { forbidden, notFound } from '../core/refusal.ts';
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
  if (listCompanyAccess(db, caller, now, body.company_id).length === 0) throw forbidden();
  db.run(
    `INSERT OR REPLACE INTO devices (user_id, device_id, company_id, platform, app_version, seen_at)
     VALUES (:userId, :deviceId, :company_id, :platform, :app_version, :now)`,
    { userId: user.id, deviceId: device.id, ...body, now }
  );
});

handle(sendErrorReport, ({ db, body }) => {
  const { report_id, description } = body;
  if (db.update('error_reports', report_id, { description }) === 0) throw notFound('This report');
});
