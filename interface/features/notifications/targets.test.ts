import { beforeEach, expect, test, vi } from 'vitest';
import type { Notification } from '#contract/notifications.ts';
import { buildDriveDeepLink, buildPingDeepLink, isDriveLocationShown } from './drive-links.ts';
import { notification } from './notification.double.ts';
import { isSharedDocumentNotification, notificationHref, notificationTargetPath } from './targets.ts';

beforeEach(() => void vi.stubGlobal('location', new URL('https://velmora.example/notifications')));

test.each([
  [{ workspaceId: ' w ', parentNodeId: 'f', documentId: 'd' }, 'driveWs=w&driveNode=f&driveOpen=d'],
  [
    { workspaceId: 'w', accessScope: ' SHARED ', sharedRootId: 'r' },
    'driveView=shared&driveSharedWs=w&driveSharedRoot=r'
  ],
  [{ workspaceId: 'w', accessScope: 'shared' }, null],
  [{ documentId: 'd' }, null]
])('a place in the drive %o has the address %s', (target, query) => {
  expect(buildDriveDeepLink(target)).toBe(query && `/company/drive?${query}`);
});

test.each<[string, Partial<Notification>, string | null]>([
  ['in the company’s own drive', { access_scope: 'workspace' }, 'driveWs=w&driveOpen=d'],
  [
    'that was itself shared',
    { access_scope: 'shared', shared_root_id: 'd' },
    'driveView=shared&driveSharedWs=w&driveOpen=d'
  ],
  ['below a shared folder', { access_scope: 'shared', shared_root_id: 'r' }, null],
  ['without a drive', { access_scope: 'workspace', workspace_id: undefined }, null]
])('a ping about a document %s', (_case, fields, query) => {
  const ping = notification({
    notification_type: 'document_ping',
    node_id: 'd',
    workspace_id: 'w',
    ...fields
  });
  expect(buildPingDeepLink(ping)).toBe(query && `/company/drive?${query}`);
});

test('the drive knows whether it already shows a place', () => {
  const files = { view: 'files', workspaceId: 'w', nodeId: 'f' };
  expect(isDriveLocationShown(files, { workspaceId: 'w', parentNodeId: 'f' })).toBe(true);
  expect(isDriveLocationShown(files, { workspaceId: 'w' })).toBe(false);
  const shared = { view: 'shared', nodeId: null, sharedRootId: 'r' };
  const target = { workspaceId: 'w', accessScope: 'shared' };
  expect(isDriveLocationShown(shared, { ...target, sharedRootId: 'r' })).toBe(true);
  expect(isDriveLocationShown(shared, { ...target, sharedRootId: 'other' })).toBe(false);
});

test.each<[Partial<Notification>, boolean]>([
  [{ notification_type: 'received_document_shared' }, true],
  [{ notification_type: 'document_shared' }, false],
  [{ notification_type: 'document_shared', screen: 'SharedWithMe' }, true],
  [{ notification_type: 'document_shared', resource_type: 'RECEIVED_SHARE' }, true],
  [{ notification_type: 'document_shared', screen: 'DocumentList' }, false],
  [{ notification_type: 'document_shared', screen: 'DocumentList', data: { receivedShareId: 7 } }, true],
  [{ notification_type: 'document_shared', screen: 'Invoices', received_share_id: '7' }, false],
  [{ notification_type: 'invoice_received', screen: 'SharedWithMe' }, false]
])('%o tells of a received document: %s', (fields, expected) => {
  expect(isSharedDocumentNotification(notification(fields))).toBe(expected);
});

test('a received document opens on the page of the company, else on that of the account', () => {
  const received = notification({ notification_type: 'received_document_shared', received_share_id: '7' });
  expect(notificationTargetPath(received, 'c1')).toBe('/company/shared-with-me?share=7');
  expect(notificationTargetPath(received)).toBe('/shared-with-me?share=7');
});

test('a link leads straight into the active company, and through the picker into another', () => {
  const entry = notification({ data: { path: '/company/invoices?open=5' } });
  expect(notificationHref(entry, 'c1')).toBe('/rs/company/invoices?open=5');
  const other = new URL(notificationHref(entry, 'c2')!, location.href);
  expect(Object.fromEntries(other.searchParams)).toEqual({
    notificationCompanyId: 'c1',
    notificationTarget: '/company/invoices?open=5'
  });
  expect(notificationHref(notification(), 'c1')).toBe(null);
  expect(notificationHref(notification({ data: { path: 'https://elsewhere.example/' } }), 'c1')).toBe(null);
});
