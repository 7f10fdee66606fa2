import type { Notification } from '#contract/notifications.ts';
import { isAccountLevelPath, sharedWithMePath } from '#core/account-paths.ts';
import { addresses, ownPath, regionPath } from '#core/addresses.ts';
import { buildDriveDeepLink, buildPingDeepLink } from './drive-links.ts';
import { isDocumentPing } from './document-pings.ts';

export const isAccountNotification = (notification: Notification) => !notification.company_id;

/** The received document of which a notification tells. */
export function receivedShareIdOf({ data = {}, ...notification }: Notification) {
  const isReceived = ['received_share', 'received_document'].includes(
    notification.resource_type?.toLowerCase() ?? ''
  );
  const candidates = [
    data.receivedDocumentId,
    data.receivedShareId,
    notification.received_document_id,
    notification.received_share_id,
    isReceived ? notification.resource_id : undefined
  ];
  return candidates.map((id) => String(id ?? '').trim()).find(Boolean) ?? '';
}

/** Whether a notification tells of a document that another company has shared. */
export function isSharedDocumentNotification(notification: Notification) {
  const { notification_type: type, screen, resource_type, data } = notification;
  if (type !== 'document_shared' && type !== 'received_document_shared') return false;
  const isNamed = Boolean(receivedShareIdOf(notification));
  if (screen === 'DocumentList') return data?.initialView === 'shared' || isNamed;
  if (screen) return screen === 'SharedWithMe' || screen === 'ReceivedDocuments';
  return (
    isNamed || /^received_(share|document)$/i.test(resource_type ?? '') || type === 'received_document_shared'
  );
}

/** The page that a notification opens, without its region; `companyId` is the company it opens in, if any. */
export function notificationTargetPath(notification: Notification, companyId?: string | null) {
  if (isDocumentPing(notification)) return buildPingDeepLink(notification);
  if (isSharedDocumentNotification(notification)) {
    const share = receivedShareIdOf(notification);
    const page = sharedWithMePath(Boolean(companyId));
    return share ? `${page}?${new URLSearchParams({ share })}` : page;
  }
  const { workspace_id, node_id, access_scope, shared_root_id, data } = notification;
  if (typeof data?.path === 'string') return ownPath(data.path) ?? null;
  return buildDriveDeepLink({
    workspaceId: workspace_id,
    documentId: node_id,
    accessScope: access_scope,
    sharedRootId: shared_root_id
  });
}

/**
 * The address that opens a notification from any page. What belongs to another company than the active one
 * goes by way of the company picker, which knows whether the user may enter it.
 */
export function notificationHref(notification: Notification, activeCompanyId: string | null) {
  const companyId = notification.company_id ?? activeCompanyId;
  const target = notificationTargetPath(notification, companyId);
  if (target && isAccountLevelPath(target)) return target;
  if (companyId && companyId !== activeCompanyId)
    return addresses.elsewhere(companyId, target ?? `/company/${companyId}`);
  return target && regionPath(target);
}
