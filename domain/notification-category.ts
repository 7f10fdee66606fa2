export const notificationCategories = [
  'accounts_payable',
  'invoices',
  'documents',
  'deadlines',
  'email',
  'activity',
  'system'
] as const;
export type NotificationCategory = (typeof notificationCategories)[number];

/** The first sign that fits decides, so an e-mail about an invoice belongs to the invoices. */
const signs: [RegExp, NotificationCategory][] = [
  [/^accounts_payable_/, 'accounts_payable'],
  [/invoice|faktura|payment|sef/, 'invoices'],
  [/document|share|upload|archive|drive|ocr/, 'documents'],
  [/deadline|expiry|quota/, 'deadlines'],
  [/email|mail|inbox/, 'email'],
  [/user|company|workflow|activity|comment|access/, 'activity']
];

/** What a notification is about: its own category where it has a known one, else what its type tells. */
export function notificationCategory(notification: {
  category?: string | null;
  notification_type: string;
}): NotificationCategory {
  const named = notification.category?.trim().toLowerCase();
  const type = notification.notification_type.toLowerCase();
  return (
    notificationCategories.find((category) => category === named) ??
    signs.find(([sign]) => sign.test(type))?.[1] ??
    'system'
  );
}
