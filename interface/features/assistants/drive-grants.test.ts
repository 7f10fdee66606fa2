/*
 * Checks the order of grants, the skipping of incomplete places and the mask for reading or
 * writing.
 */
import { expect, test } from 'vitest';
import { buildDriveGrants } from './drive-grants.ts';

test('each place is granted once, folders first, and what is not whole is left out', () => {
  const drive = { id: 'w1', root_node_id: 'top' };
  const inside = { id: 'contracts', workspace_id: 'w1' };
  const places = (...args: Parameters<typeof buildDriveGrants>) =>
    buildDriveGrants(...args).map(({ node_id, allow_mask }) => `${node_id} ${allow_mask}`);
  expect(places([inside, { id: 'lost' }], [drive, {}], false)).toEqual(['contracts 1', 'top 1']);
  // Folder and drive both come to "w1 top", so one grant is left.
  expect(places([{ id: 'top', workspace_id: 'w1' }], [drive], true)).toEqual(['top 3']);
});
