import type { Notification } from '#contract/notifications.ts';
import type { CompanyAccess } from '#contract/user.ts';
import { isAccountLevelPath, notificationsPath } from '#core/account-paths.ts';
import { isAccountNotification, notificationTargetPath } from '#features/notifications/index.ts';
import type { EntryTarget } from './entry-target.ts';

/** Where a notification leads from the picker, where no company is open yet. */
export function findNotificationTarget(
  notification: Notification,
  accesses: CompanyAccess[],
  activeCompanyId: string | null
): EntryTarget | undefined {
  const find = (id: string | null | undefined) =>
    accesses.find((access) => String(access.company_id) === String(id));
  const active = find(activeCompanyId);
  const own = find(notification.company_id);
  const isOfAccount = isAccountNotification(notification);
  if (!isOfAccount && !own) return { kind: 'page', path: notificationsPath };

  const access = isOfAccount ? (active ?? accesses[0]) : own;
  const path = notificationTargetPath(notification, access?.company_id);
  if (path && isAccountLevelPath(path)) return { kind: 'page', path };
  if (path && access) return { kind: 'company', access, path };
  return own && { kind: 'company', access: own };
}
