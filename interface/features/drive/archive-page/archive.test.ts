import { expect, test } from 'vitest';
import { rootScope } from '../store/browsing.svelte.ts';
import { writeDriveUrlScope, type DriveScope } from '../store/location.ts';
import { archivePage, readArchiveAddress } from './archive-drive.ts';
import { recencyGroup } from './recency.ts';

const now = new Date(2026, 2, 31, 15);
const seconds = (...parts: [number, number, number, number?, number?, number?]) =>
  new Date(...parts).getTime() / 1000;

test.each([
  ['the first second of today', seconds(2026, 2, 31), 'today'],
  ['the last second of yesterday', seconds(2026, 2, 30, 23, 59, 59), 'yesterday'],
  // The clock went forward on the 29th, so that day was an hour shorter.
  ['the day before a change of the clock', seconds(2026, 2, 28, 12), 'thisWeek'],
  ['seven days ago', seconds(2026, 2, 24), 'thisWeek'],
  ['eight days ago', seconds(2026, 2, 23, 12), 'thisMonth'],
  ['thirty-one days ago', seconds(2026, 1, 28, 12), 'older'],
  ['something to come', seconds(2026, 5, 1), 'today'],
  ['no time', 0, 'older']
])('%s', (_what, time, group) => {
  expect(recencyGroup(time, now)).toBe(group);
});

test('an address leads back to the place that it was written for', () => {
  const place: DriveScope = {
    ...rootScope,
    view: 'shared',
    nodeId: '12',
    sharedRootId: '9',
    mountReturnWorkspaceId: '7'
  };
  const written = writeDriveUrlScope(place, new URL('https://velmora?file=3'), archivePage);
  expect(readArchiveAddress(written)).toEqual({ place, fileId: '' });
  expect(readArchiveAddress(new URL('https://velmora?view=storage')).place.view).toBe('files');
});
