import { beforeEach, expect, test, vi } from 'vitest';
import type { ExpiringSignature } from '#contract/archive-signatures.ts';
import { toastStore } from '#core/toasts.svelte.ts';

const { calls, drive, platform } = vi.hoisted(() => ({
  calls: [] as string[],
  /** The content revision of each file, and those that the signer can't renew. */
  drive: { broken: '', changedMeanwhile: '' },
  platform: { hasSigner: true }
}));
vi.mock('#core/http.ts', () => ({ apiClient: { call: () => Promise.resolve([]) } }));
vi.mock('#core/core-api.ts', () => ({
  coreApi: {
    saveFile: async (bytes: ArrayBuffer) => `/tmp/${new TextDecoder().decode(bytes)}`,
    reTimestamp: async (path: string) =>
      path.includes(drive.broken || 'none')
        ? { Success: false, Path: '', Message: 'The authority is silent', ErrorCode: 'TSA_UNREACHABLE' }
        : { Success: true, Path: `${path}+`, Message: '' }
  }
}));
vi.mock('#platform/provider.ts', async (load) => {
  const { platformProvider, ...others } = await load<typeof import('#platform/provider.ts')>();
  return {
    ...others,
    platformProvider: {
      ...platformProvider,
      supports: () => platform.hasSigner,
      readSignedFile: async ({ path }: { path: string }) => new TextEncoder().encode(path)
    }
  };
});
vi.mock('#features/documents/index.ts', () => ({
  acquireContentEditSession: async (id: string) => {
    calls.push(`session ${id}`);
    return { contentRevision: `r${id}` };
  },
  readSessionContent: async (id: string) => new File([`file-${id}`], 'x.pdf'),
  makeContentOperationId: (tag: string) => tag,
  isRevisionConflict: (error: { code?: string }) => error.code === 'REVISION_CONFLICT',
  saveNodeContent: async (request: { nodeId: string; file: File; expectedRevision: string }) => {
    if (request.nodeId === drive.changedMeanwhile) {
      throw Object.assign(new Error('changed'), { code: 'REVISION_CONFLICT' });
    }
    calls.push(`${request.file.name} ${await request.file.text()} on ${request.expectedRevision}`);
  }
}));

import { SignaturesMonitor } from './store.svelte.ts';

const row = (id: string, more: Partial<ExpiringSignature> = {}) =>
  ({
    id,
    drive_node_id: id,
    document_id: null,
    name: `${id}.pdf`,
    days_left: 5,
    ...more
  }) as ExpiringSignature;

function monitorOf(...rows: ExpiringSignature[]) {
  const monitor = new SignaturesMonitor();
  monitor.rows = rows;
  monitor.selection.set(rows.map(({ id }) => id));
  return monitor;
}
const toasts = () => toastStore.shown.map(({ kind, message }) => `${kind}: ${message}`);

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  calls.length = 0;
  Object.assign(drive, { broken: '', changedMeanwhile: '' });
  platform.hasSigner = true;
  for (const toast of toastStore.shown) toastStore.remove(toast);
});

test('each file is renewed after the one before, from its own bytes and revision', async () => {
  const monitor = monitorOf(row('1'), row('7', { drive_node_id: '2', name: '' }));
  await monitor.renewSelectedTimestamps();
  expect(calls).toEqual([
    'session 1',
    '1.pdf /tmp/file-1+ on r1',
    'session 2',
    'document.pdf /tmp/file-2+ on r2'
  ]);
  expect(toasts()).toEqual(['success: signatures.renewBulkSuccess: 2/2']);
  expect(monitor.selection.count).toBe(0);
});

test('what fails holds up nobody, and a file that somebody has changed is said besides the summary', async () => {
  Object.assign(drive, { broken: 'file-1', changedMeanwhile: '3' });
  const monitor = monitorOf(row('1'), row('2'), row('3'));
  await monitor.renewSelectedTimestamps();
  expect(calls).toContain('2.pdf /tmp/file-2+ on r2');
  expect(monitor.progress).toEqual({
    1: { label: 'signatures.notRenewed', reason: 'preview.signFailures.timestamp' },
    3: { label: 'signatures.changedMeanwhile', reason: 'errors.contentRevisionConflict' }
  });
  expect(toasts()).toEqual(['error: errors.contentRevisionConflict', 'error: signatures.renewBulkPartly']);
});

test('a browser loads nothing', async () => {
  platform.hasSigner = false;
  await monitorOf(row('1')).renewSelectedTimestamps();
  expect(calls).toEqual([]);
  expect(toasts()).toEqual(['error: signatures.renewBulkFailed']);
});

test.each([
  ['', 'all', false],
  ['soon', 'all', false],
  ['0', 'expired', true],
  ['-5', 'expired', true],
  ['30', 'critical', true],
  ['31', 'warning', true],
  ['90', 'warning', true],
  ['91', 'valid', true]
])('a link for %j days shows the bucket "%s"', (days, bucket, isNarrowed) => {
  const monitor = monitorOf();
  monitor.applySignaturesPreset('', days, null);
  expect(monitor).toMatchObject({ bucket, isNarrowed });
});

test('a link finds its document by any of its ids, and puts it first', () => {
  const monitor = monitorOf(row('1'), row('2', { document_id: '42' }));
  expect(monitor.applySignaturesPreset(null, null, '99')).toBe(false);
  expect(monitor.applySignaturesPreset(null, null, '42')).toBe(true);
  expect(monitor.shown.map(({ id }) => id)).toEqual(['2', '1']);
});
