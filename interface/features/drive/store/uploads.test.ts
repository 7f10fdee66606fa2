import { AxiosError, type AxiosResponse } from 'axios';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DriveNode, NameConflict } from '#contract/drive.ts';
import { uploadDriveFile } from '#contract/drive-files.ts';
import { useAnswers } from '#core/answers.double.ts';
import { tokenStore } from '#core/tokens.svelte.ts';
import { canResolveConflicts, DriveUploads } from './uploads.svelte.ts';

const service = useAnswers();
const target = { id: '7', name: 'Ugovori' };
const files = (...names: string[]) => ({
  files: names.map((name) => ({ file: new File(['x'], name), folder: '' })),
  emptyFolders: []
});
const refusal = (status: number, data: object) =>
  new AxiosError('refused', undefined, undefined, undefined, { status, data } as AxiosResponse);
const conflict = (id: string): NameConflict => ({
  requested_name: `${id}.txt`,
  existing_node: { id } as DriveNode,
  suggested_name: `${id} (2).txt`,
  allowed_resolutions: ['cancel', 'overwrite', 'keep_both'],
  content_revision: '3',
  conflict_revision: '5'
});

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  tokenStore.access = null;
  service.reset();
});

test('files that exist already are asked about once, and replaced only as they were seen', async () => {
  const uploads = new DriveUploads();
  service.answerTo(uploadDriveFile, ({ body }) => {
    if (body.conflict_action === 'overwrite') return { node: {} };
    throw refusal(409, { code: 'NAME_TAKEN', ...conflict(String(service.callsOf(uploadDriveFile).length)) });
  });
  void uploads.add(files('a.txt', 'b.txt', 'c.txt'), target);
  await vi.advanceTimersByTimeAsync(10);

  expect(uploads.conflict?.conflicts).toHaveLength(3);
  const asked = service.callsOf(uploadDriveFile).map(({ body }) => body.operation_id);
  expect(uploads.resolveConflict('another question', 'overwrite')).toBe(false);
  expect(uploads.resolveConflict(uploads.conflict!.id, 'overwrite')).toBe(true);
  await vi.advanceTimersByTimeAsync(10);

  const overwrites = service.callsOf(uploadDriveFile).slice(3);
  expect(overwrites.map(({ body }) => body)).toMatchObject(
    Array(3).fill({ expected_conflict_revision: '5', expected_revision: '3' })
  );
  // The service answers an operation that it knows with the former answer.
  expect(overwrites.every(({ body }) => !asked.includes(body.operation_id))).toBe(true);
  expect(uploads.done).toBe(3);
});

test.each([
  ['two that replace the same file', [conflict('1'), conflict('1')], false],
  ['one whose content nobody may replace', [{ ...conflict('1'), content_revision: ' ' }], false],
  ['one that the user may not see', [{ ...conflict('1'), existing_node: null }], false],
  ['two different files', [conflict('1'), conflict('2')], true]
])('%s', (_case, conflicts, canOverwrite) => {
  expect(canResolveConflicts(conflicts, 'overwrite')).toBe(canOverwrite);
  expect(canResolveConflicts(conflicts, 'keep_both')).toBe(true);
});

test('a lost answer is asked for again with the same operation id', async () => {
  const uploads = new DriveUploads();
  service.answerTo(uploadDriveFile, () => {
    if (service.callsOf(uploadDriveFile).length < 3) throw new AxiosError('Network Error', 'ERR_NETWORK');
    return { node: {} };
  });
  void uploads.add(files('a.txt'), target);
  await vi.advanceTimersByTimeAsync(500);
  expect(uploads.running[0]?.paused).toBe(true);
  await vi.advanceTimersByTimeAsync(5000);

  const ids = service.callsOf(uploadDriveFile).map(({ body }) => body.operation_id);
  expect(ids).toHaveLength(3);
  expect(new Set(ids).size).toBe(1);
  expect(uploads.done).toBe(1);
});

test('a full drive stops what still waits, and all of it can be tried again', async () => {
  const uploads = new DriveUploads();
  service.answerTo(uploadDriveFile, () => {
    throw refusal(507, { code: 'STORAGE_FULL' });
  });
  const names = Array.from({ length: 20 }, (_, index) => `${index}.txt`);
  void uploads.add(files(...names), target);
  await vi.advanceTimersByTimeAsync(10);
  expect(uploads.failed).toHaveLength(20);
  expect(service.callsOf(uploadDriveFile).length).toBeLessThan(10);

  service.answerTo(uploadDriveFile, () => ({ node: {} }));
  for (const upload of uploads.failed) uploads.retry(upload);
  await vi.advanceTimersByTimeAsync(10);
  expect([uploads.failed.length, uploads.done]).toEqual([0, 20]);
});

test('only another user ends what is on its way, not the panel that comes after it', async () => {
  const uploads = new DriveUploads();
  tokenStore.access = `.${btoa(JSON.stringify({ user_id: 'milica' }))}.`;
  service.answerTo(uploadDriveFile, () => new Promise(() => {}));
  void uploads.add(files('a.txt'), target);
  uploads.belongTo('milica');
  expect(uploads.running).toHaveLength(1);
  uploads.belongTo('nikola');
  expect(uploads.running).toHaveLength(0);
});
