import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ipcRenderer } from '../host/electron.double.ts';
import { ask, subscribe } from './messages.ts';

vi.mock('electron', () => import('../host/electron.double.ts'));

const sent = vi.spyOn(ipcRenderer, 'send').mockImplementation(() => {});
const reply = (answer: unknown, requestId: unknown) =>
  ipcRenderer.emit('save-for-signing-response', {}, answer, requestId);
const lastId = () => sent.mock.lastCall!.at(-1);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a reply after its time-out neither counts nor disturbs the next request', async () => {
  const late = ask('save-for-signing', { fileBuffer: new Uint8Array() }, 100);
  const lateId = lastId();
  const failure = expect(late).rejects.toThrow('IPC save-for-signing timed out after 100ms');
  await vi.advanceTimersByTimeAsync(100);
  await failure;

  const next = ask('save-for-signing', { fileBuffer: new Uint8Array() });
  reply('late', lateId);
  await vi.advanceTimersByTimeAsync(1_000_000);
  reply('next', lastId());
  expect(await next).toBe('next');
});

test('unsubscribing removes one callback, and doing it twice harms no other', () => {
  const [first, second] = [vi.fn(), vi.fn()];
  const stop = subscribe('error', first);
  subscribe('error', second);
  stop();
  stop();
  ipcRenderer.emit('error', {}, { message: 'a' });
  expect(first).not.toHaveBeenCalled();
  expect(second).toHaveBeenCalledExactlyOnceWith({ message: 'a' });
});
