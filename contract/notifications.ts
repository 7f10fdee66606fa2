import Type, { type Static } from 'typebox';
import { notificationCategories } from '#domain/notification-category.ts';
import { company, endpoint, Nothing, signedIn } from './endpoint.ts';
import { Id, Instant, nullable } from './shapes.ts';

const Text = Type.Optional(Type.String());

/** What a notification is about and where it leads. Each kind fills in what it has. */
export const NotificationSubject = Type.Object({
  /** "SharedWithMe", "ReceivedDocuments" or "DocumentList". */
  screen: Text,
  resource_type: Text,
  resource_id: Text,
  received_document_id: Text,
  received_share_id: Text,
  /** The document's place in the drive. */
  node_id: Text,
  workspace_id: Text,
  access_scope: Type.Optional(Type.Enum(['workspace', 'shared'])),
  shared_root_id: Text,
  /** Who caused it. */
  actor_id: Text,
  actor_name: Text,
  sender_id: Text,
  sender_name: Text,
  /**
   * What the page needs to get there: `path` is its address without the region ("/company/…"), `message` what
   * the sender of a document ping wrote, `initialView`, `receivedDocumentId` and `receivedShareId` name a place
   * among the shared documents.
   */
  data: Type.Optional(Type.Record(Type.String(), Type.Unknown()))
});
export type NotificationSubject = Static<typeof NotificationSubject>;

/** Stands for all notifications of one group; what it says comes from the newest of them. */
export const Notification = Type.Object({
  id: Id,
  company_id: nullable(Id),
  company_name: nullable(Type.String()),
  notification_type: Type.String(),
  category: Type.Enum([...notificationCategories]),
  /** These three are message keys of the page, filled with `values`, or plain words. */
  title: Type.String(),
  subtitle: Type.String(),
  body: Type.String(),
  values: Type.Record(Type.String(), Type.Union([Type.String(), Type.Number()])),
  importance: Type.Enum(['normal', 'low']),
  /** Whether the user wants to see it outside the application too. */
  desktop_notice: Type.Boolean(),
  occurred_at: Instant,
  is_read: Type.Boolean(),
  group_key: Type.String(),
  group_count: Type.Integer(),
  group_unread_count: Type.Integer(),
  notification_ids: Type.Array(Id),
  ...NotificationSubject.properties
});
export type Notification = Static<typeof Notification>;

export const listNotifications = endpoint('GET', '/notifications', {
  access: { ...signedIn, family: 'frame' },
  query: Type.Object({
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 })),
    cursor: Type.Optional(Type.String({ maxLength: 100 })),
    notification_type: Type.Optional(Type.String({ maxLength: 100 })),
    company_id: Type.Optional(Id),
    unread_only: Type.Optional(Type.Boolean())
  }),
  answer: Type.Object({
    notifications: Type.Array(Notification),
    next_cursor: nullable(Type.String()),
    total_groups: Type.Integer(),
    total_unread: Type.Integer()
  })
});

/** How many groups still hold something unread. */
const Unread = Type.Object({ total_unread: Type.Integer() });

export const readNotification = endpoint('POST', '/notifications/:notificationId/read', {
  access: { ...signedIn, family: 'frame' },
  answer: Unread,
  audit: false
});

export const readNotificationGroup = endpoint('POST', '/notifications/groups/:groupKey/read', {
  access: { ...signedIn, family: 'frame' },
  query: Type.Object({ company_id: Type.Optional(Id) }),
  answer: Unread,
  audit: false
});

export const readAllNotifications = endpoint('POST', '/notifications/read', {
  access: { ...signedIn, family: 'frame' },
  /** The newest one that the user has seen: what came after it stays unread. */
  body: Type.Object({ until: Instant }),
  answer: Unread,
  audit: false
});

/** "notice": in the list and on the desktop. "list": only there. "off": not at all. */
export const DeliveryMode = Type.Enum(['notice', 'list', 'off']);
export type DeliveryMode = Static<typeof DeliveryMode>;

export const DeliveryPreferences = Type.Record(Type.Enum([...notificationCategories]), DeliveryMode);
export type DeliveryPreferences = Static<typeof DeliveryPreferences>;

export const getDeliveryPreferences = endpoint('GET', '/company/:companyId/notifications/preferences', {
  access: company(),
  answer: DeliveryPreferences
});

export const changeDeliveryPreferences = endpoint('PATCH', '/company/:companyId/notifications/preferences', {
  access: company(),
  body: Type.Partial(DeliveryPreferences),
  answer: Nothing
});
