import { expect, test } from 'vitest';
import { appendEvidenceTarget } from '#core/evidence-target.ts';
import {
  applyRememberedDriveLocation,
  parseDriveDeepLink,
  readDriveUrlScope,
  writeDriveUrlScope
} from './location.ts';

const address = (query: string) => new URL(`http://localhost/rs/company/drive${query}`);
const remembered = { workspaceId: '1', nodeId: '7' };

test.each([
  ['?driveWs=2&driveNode=9', '?driveWs=2&driveNode=9'],
  // What an address asks for once is gone after it, and other features' keys stay.
  ['?driveWs=2&driveOpen=9&drivePing=1&driveQ=x&workflowId=4', '?driveWs=2&workflowId=4'],
  ['?driveView=files&driveWs=2', '?driveWs=2'],
  [
    '?driveView=shared&driveSharedWs=5&driveNode=6&driveMountWs=2',
    '?driveView=shared&driveSharedWs=5&driveNode=6&driveMountWs=2'
  ]
])('the place of %s is written as %s', (given, written) => {
  expect(writeDriveUrlScope(readDriveUrlScope(address(given)), address(given)).search).toBe(written);
});

test.each([
  ['', { view: 'files', workspaceId: '1', nodeId: '7' }],
  ['?driveView=recent', { view: 'recent', workspaceId: '1', nodeId: null }],
  ['?driveWs=2', { view: 'files', workspaceId: '2', nodeId: null }],
  ['?driveView=shared', { view: 'shared', workspaceId: null, nodeId: null }]
])('an address "%s" leads on from where the user was last', (query, place) => {
  expect(applyRememberedDriveLocation(readDriveUrlScope(address(query)), remembered)).toMatchObject(place);
});

test.each([
  [
    '?driveWs=2&driveOpen=9&drivePing=1',
    { nodeId: '9', workspaceId: '2', shared: false, acknowledgePing: true }
  ],
  ['?driveView=shared&driveSharedWs=5&driveOpen=9', { nodeId: '9', workspaceId: '5', shared: true }],
  ['?driveView=shared&driveWs=5&driveOpen=9', null],
  ['?driveWs=2', null]
])('%s opens a file only when it says where that lies', (query, request) => {
  const parsed = parseDriveDeepLink(address(query));
  if (request) expect(parsed).toMatchObject(request);
  else expect(parsed).toBeNull();
});

test('a link opens a file at the place that tells a value, once', () => {
  const query = new URLSearchParams({ driveWs: '2', driveOpen: '9' });
  const boxes = [
    { x: 0.1, y: 0.25, width: 0.5, height: 0.02 },
    { x: 0, y: 0.3, width: 1, height: 0.02 }
  ];
  appendEvidenceTarget(query, { page_number: 2, bounding_boxes: boxes, content_version_id: '3' });
  const link = address(`?${query}`);
  expect(parseDriveDeepLink(link)).toMatchObject({
    evidenceTarget: { page: 2, boxes },
    assuranceContentTarget: { content_version_id: '3' }
  });
  expect(writeDriveUrlScope(readDriveUrlScope(link), link).search).toBe('?driveWs=2');
  expect(parseDriveDeepLink(address('?driveWs=2&driveOpen=9&drivePage=x&driveBoxes=1,2'))).toMatchObject({
    evidenceTarget: null,
    assuranceContentTarget: null
  });
});
