import type { EngagementReminder } from '#contract/admin-users.ts';
import type { PlainMessageKey } from '#core/failures.ts';

type Delivery = Partial<
  Pick<EngagementReminder, 'channel' | 'status' | 'last_error' | 'push_accepted' | 'is_read'>
>;
type Badge = { label: PlainMessageKey; color: 'green' | 'red' | 'orange' | 'blue' | 'neutral' };

const badges = {
  email_accepted: { label: 'admin.emailAccepted', color: 'green' },
  failed: { label: 'admin.deliveryFailed', color: 'red' },
  pending: { label: 'admin.deliveryPending', color: 'orange' },
  push_accepted_and_read: { label: 'admin.pushAcceptedAndRead', color: 'green' },
  push_accepted: { label: 'admin.pushAccepted', color: 'green' },
  read_in_app: { label: 'admin.readInApp', color: 'blue' },
  in_app_only: { label: 'admin.inAppOnly', color: 'neutral' }
} satisfies Record<string, Badge>;
type NotificationDeliveryStatus = keyof typeof badges;

/** What has reached him outranks a failure that was noted beside it. */
export function deliveryStatusOf(reminder: Delivery): NotificationDeliveryStatus {
  const { channel, last_error: error, push_accepted: isAccepted, is_read: isRead } = reminder;
  const status = reminder.status?.trim().toLowerCase() ?? '';
  const hasFailed = status === 'failed' || Boolean(error);
  if (channel === 'email') return status === 'sent' ? 'email_accepted' : hasFailed ? 'failed' : 'pending';
  if (isAccepted) return isRead ? 'push_accepted_and_read' : 'push_accepted';
  if (isRead) return 'read_in_app';
  if (hasFailed) return 'failed';
  return ['pending', 'scheduled', 'sending'].includes(status) ? 'pending' : 'in_app_only';
}

export const deliveryBadge = (reminder: Delivery): Badge => badges[deliveryStatusOf(reminder)];
