import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { emptyTemporaryFolder, temporaryFolder } from './folders.ts';
import { handOut, validateHandedOutPath, whileUsed } from './handed-out-paths.ts';

vi.mock('electron', () => import('./electron.double.ts'));
afterEach(() => void vi.useRealTimers());

test('a working copy goes some time after its last use, and never during one', async () => {
  emptyTemporaryFolder();
  const copy = join(temporaryFolder, 'copy.pdf');
  writeFileSync(copy, '%PDF');
  vi.useFakeTimers();
  handOut(copy);
  const minutes = (count: number) => vi.advanceTimersByTimeAsync(count * 60_000);

  await minutes(1);
  const { promise: signed, resolve: sign } = Promise.withResolvers<void>();
  const use = whileUsed([copy], () => signed);
  await minutes(30);
  sign();
  await use;
  await minutes(1);
  expect(validateHandedOutPath(copy, 'path')).toBe(copy);

  await minutes(2);
  vi.useRealTimers();
  await vi.waitFor(() => expect(existsSync(copy)).toBe(false));
});
