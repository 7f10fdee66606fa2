import { afterEach, expect, test, vi } from 'vitest';
import { handBackConnection, newConnectionState, waitForConnection } from './connections.ts';

afterEach(() => vi.unstubAllGlobals());

/** Where a provider sends the user back to. */
function comeBack(answer: Record<string, string>) {
  vi.stubGlobal('location', { search: `?${new URLSearchParams(answer)}` });
  vi.stubGlobal('window', { close: () => {} });
  handBackConnection();
}

test.each([
  ['the code of a consent', { code: 'c1' }, { code: 'c1' }],
  ['that the user said no', { error: 'access_denied', error_description: 'No.' }, { error: 'access_denied' }],
  [
    'why it was refused',
    { error: 'org_internal', error_description: 'Only staff.' },
    { error: 'Only staff.' }
  ],
  ['that nothing came', {}, { error: '' }]
])('the button that waits hears %s', async (_what, answer, heard) => {
  const [mine, another] = [vi.fn(), vi.fn()];
  const state = newConnectionState('calendar', 'google_calendar');
  const stopWaiting = [
    waitForConnection(state, mine),
    waitForConnection(newConnectionState('calendar', 'google_calendar'), another)
  ];
  comeBack({ ...answer, state });
  await expect.poll(() => mine).toHaveBeenCalledWith(heard);
  expect(another).not.toHaveBeenCalled();
  for (const stop of stopWaiting) stop();
});
