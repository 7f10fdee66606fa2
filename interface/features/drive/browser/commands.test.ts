import { expect, test, vi } from 'vitest';

await vi.hoisted(async () => {
  const { memoryStorage } = await import('#platform/storage.double.ts');
  Object.assign(globalThis, { sessionStorage: memoryStorage(), localStorage: memoryStorage() });
});

import { registerDriveParts } from '#components/page/drive-parts.ts';
import type { DriveNode } from '#contract/drive.ts';
import { driveCommands } from './commands.svelte.ts';

test('a dialog that another feature adds stands in the menus of what it is for', () => {
  const load = vi.fn();
  registerDriveParts({
    itemDialogs: [
      { label: 'drive.workflows', icon: 'lucide:workflow', isOffered: (item) => item.isDir, load }
    ]
  });
  const deed = driveCommands.actions.find(({ name }) => name === 'drive.workflows')!;
  const [folder, file] = [true, false].map((isDir) => ({ id: '1', isDir }) as DriveNode);
  expect([deed.renderIf?.({ item: folder! }), deed.renderIf?.({ item: file! })]).toEqual([true, false]);
  deed.action({ item: folder! });
  expect(driveCommands.dialog).toEqual({ load, item: folder });
});
