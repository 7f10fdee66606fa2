import { beforeEach, expect, test, vi } from 'vitest';
import { refused } from '#core/refused-request.double.ts';

const call = vi.fn();
vi.mock('#core/http.ts', () => ({ publicApiClient: { call } }));
vi.mock('#platform/desktop-bridge.ts', () => ({ desktopBridge: { platform: { os: 'win32' } } }));
vi.mock('#platform/provider.ts', () => ({
  platformProvider: { deviceInfo: async () => ({ appVersion: '1.2.0' }) }
}));

const demanding = {
  platform: 'windows',
  application: 'desktop',
  minimum_version: '1.4.0',
  latest_version: '1.6.2',
  revision: 3,
  update_required: true
};

async function startPage() {
  vi.resetModules();
  const { versionGate, setUpdateRequired } = await import('#core/version-policy.svelte.ts');
  return { versionGate, setUpdateRequired, ...(await import('./version-check.ts')) };
}

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

test.each([
  ['a policy that demands an update', () => call.mockResolvedValue(demanding), 'required'],
  ['one for another system', () => call.mockResolvedValue({ ...demanding, platform: 'macos' }), 'allowed'],
  ['no policy', () => call.mockRejectedValue(refused(404)), 'allowed'],
  ['a service in trouble', () => call.mockRejectedValue(refused(503)), 'allowed']
])('%s', async (_case, answer, status) => {
  answer();
  const { versionGate, checkVersionAtStart } = await startPage();
  await checkVersionAtStart();
  expect(versionGate).toMatchObject({ status, client: 'windows/1.2.0' });
});

test('a refusal during the check is newer than its answer', async () => {
  const { versionGate, setUpdateRequired, checkVersionAtStart } = await startPage();
  call.mockImplementation(async () => {
    setUpdateRequired({ minimum_version: '2.0.0' });
    throw refused(404);
  });
  await checkVersionAtStart();
  expect(versionGate).toMatchObject({ status: 'required', policy: { minimum_version: '2.0.0' } });
});

test('a demand stands until the service takes it back', async () => {
  const { versionGate, setUpdateRequired, checkVersion } = await startPage();
  setUpdateRequired({});
  call.mockRejectedValueOnce(refused(503));
  await expect(checkVersion()).rejects.toThrow();
  expect(versionGate.status).toBe('required');

  call.mockRejectedValueOnce(refused(404));
  await checkVersion();
  expect(versionGate.status).toBe('allowed');
});
