import { AxiosError, type AxiosAdapter } from 'axios';
import { expect, test, vi } from 'vitest';
import { connection } from './connection.svelte.ts';
import { apiClient, refreshClient } from './http.ts';
import { refused } from './refused-request.double.ts';
import { getNewTokens } from './session.svelte.ts';
import { versionGate } from './version-policy.svelte.ts';

const tokenOf = (user_id: string) => `.${btoa(JSON.stringify({ user_id }))}.`;

/** A service that answers every request so. */
const refusing = (status: number, data?: unknown) =>
  vi.fn<AxiosAdapter>(async (config) => {
    throw Object.assign(refused(status, data), { config });
  });

test('nothing is repeated in the name of somebody who signed in meanwhile', async () => {
  const assign = vi.fn();
  vi.stubGlobal('location', { assign });
  const service = refusing(401);
  apiClient.defaults.adapter = service;
  let signedIn = 'nikola';
  refreshClient.defaults.adapter = async (config) => {
    const data = { ok: true, access_token: tokenOf(signedIn) };
    return { status: 200, statusText: '', headers: {}, config, data };
  };

  expect(await getNewTokens()).toBe(true);
  signedIn = 'milica';
  await expect(apiClient.post('/notes')).rejects.toThrow();
  expect(service).toHaveBeenCalledOnce();
  expect(assign).toHaveBeenCalledWith('/');
});

test('the first renewal takes what the page has asked for at its start, the next one asks anew', async () => {
  vi.resetModules();
  vi.stubGlobal('velmoraRenewal', Promise.resolve({ ok: true, access_token: tokenOf('nikola') }));
  const session = await import('./session.svelte.ts');
  const http = await import('./http.ts');
  const { tokenStore } = await import('./tokens.svelte.ts');
  const service = refusing(401);
  http.refreshClient.defaults.adapter = service;

  expect(await session.getNewTokens()).toBe(true);
  expect(tokenStore.access).toBe(tokenOf('nikola'));
  expect(service).not.toHaveBeenCalled();
  expect(await session.getNewTokens()).toBe(false);
  expect(service).toHaveBeenCalledOnce();
});

test('a renewal that takes too long counts as a lost connection, after which pages come by themselves', async () => {
  refreshClient.defaults.adapter = async (config) => {
    throw new AxiosError('timeout of 15000ms exceeded', 'ECONNABORTED', config);
  };
  expect(await getNewTokens()).toBe(false);
  expect(connection.state).toBe('unreachable');
});

test('a demanded update is heard of also where a file was asked for', async () => {
  const demand = { code: 'APP_UPDATE_REQUIRED', details: { minimum_version: '2.0.0' } };
  const bytes = new Blob([JSON.stringify(demand)], { type: 'application/json' });
  apiClient.defaults.adapter = refusing(426, bytes);
  await expect(apiClient.get('/invoice.pdf', { responseType: 'blob' })).rejects.toThrow();
  expect(versionGate).toMatchObject({ status: 'required', policy: { minimum_version: '2.0.0' } });
});

test('a deletion whose answer was lost has succeeded when its record is gone the next time', async () => {
  const gone = refusing(404, { code: 'NOT_FOUND' });
  apiClient.defaults.adapter = gone;
  await expect(apiClient.delete('/notes/1')).rejects.toThrow();
  apiClient.defaults.adapter = async (config) => {
    throw new AxiosError('Network Error', 'ERR_NETWORK', config);
  };
  await expect(apiClient.delete('/notes/1')).rejects.toThrow();
  apiClient.defaults.adapter = gone;
  await expect(apiClient.delete('/notes/1')).resolves.toMatchObject({ data: {} });
  await expect(apiClient.delete('/notes/2')).rejects.toThrow();
});
