import type { IconName } from '#components/icons.ts';
import type { NotificationCategory } from '#domain/notification-category.ts';

export const categoryIcons: Record<NotificationCategory, IconName> = {
  accounts_payable: 'lucide:stamp',
  invoices: 'lucide:receipt-text',
  documents: 'lucide:file-text',
  deadlines: 'lucide:calendar-clock',
  email: 'lucide:mail',
  activity: 'lucide:users',
  system: 'lucide:info'
};
