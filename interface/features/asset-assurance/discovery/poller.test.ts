/*
 * Checks how the discovery poller paces itself, whom it tells and when it stays silent. Each test
 * gives start a queue of answers, calls refresh by hand in place of a real timer, then reads the
 * recorded delay and the mocked callbacks. An answer is used up by each fetch, so the queue must
 * hold as many as the test will ask for.
 */
import { expect, test, vi } from 'vitest';
import type { DiscoveryStatus } from '#contract/assurance-documents.ts';
import { createDiscoveryPoller } from './poller.ts';

const idle: DiscoveryStatus = {
  document_scope: 'company',
  folder: null,
  is_paused: false,
  counts: { files_total: 3, files_processing: 0, files_pending_recognition: 0, files_failed: 0 },
  last_job: null
};
const reading = { ...idle, counts: { ...idle.counts, files_processing: 2 } };
/**
 * The same numbers with their keys in reverse. The poller sorts the counts before comparing, so
 * this must not pass for a change.
 */
const reordered = {
  ...idle,
  counts: Object.fromEntries(Object.entries(idle.counts).reverse())
} as typeof idle;

/** A poller whose timer is run by hand. */
function start(
  answers: (DiscoveryStatus | Error)[],
  options: { accepts?: boolean[]; isVisible?: () => boolean } = {}
) {
  const next: { run?: () => void; delay?: number } = {};
  // Once accepts is used up, shift gives undefined, which counts as accepted: only a plain false
  // makes the poller tell again.
  const heard = { onStatus: vi.fn(), onChange: vi.fn(() => options.accepts?.shift()), onError: vi.fn() };
  const fetchStatus = vi.fn(async (_: AbortSignal) => {
    const answer = answers.shift()!;
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const poller = createDiscoveryPoller({
    fetchStatus,
    ...heard,
    isVisible: options.isVisible,
    setTimer: (run, delay) => Object.assign(next, { run, delay }),
    clearTimer: () => Object.assign(next, { run: undefined, delay: undefined })
  });
  return { poller, next, fetchStatus, ...heard };
}

test.each<[string, DiscoveryStatus | Error, number]>([
  ['asks slowly while nothing happens', idle, 15_000],
  ['asks quickly while files are read', reading, 5000],
  ['waits a little after a failure', new Error('503'), 10_000],
  ['waits a little after a cancelled request', new DOMException('', 'AbortError'), 10_000]
])('%s', async (_promise, answer, delay) => {
  const { poller, next, onError } = start([answer]);
  await poller.refresh();
  expect(next.delay).toBe(delay);
  expect(onError).toHaveBeenCalledTimes(answer instanceof Error && answer.name === 'Error' ? 1 : 0);
});

test('tells of changes alone, and again until the page has followed', async () => {
  // The first idle is refused, so the pause is 5000 and the second idle is told again and
  // accepted. The reordered one matches it and stays untold; reading differs. That makes four
  // answers heard, but three changes.
  const { poller, next, onChange, onStatus } = start([idle, idle, reordered, reading], { accepts: [false] });
  await poller.refresh();
  expect(next.delay).toBe(5000);
  for (let times = 0; times < 3; times += 1) await poller.refresh();
  expect(onStatus).toHaveBeenCalledTimes(4);
  expect(onChange.mock.calls.map(([status]: unknown[]) => status)).toEqual([idle, idle, reading]);
});

test('asks nothing for a hidden page, and nothing twice at a time', async () => {
  let isVisible = false;
  const { poller, next, fetchStatus } = start([idle, idle], { isVisible: () => isVisible });
  await poller.refresh();
  // A hidden page still sets the slow timer, or polling would never resume once it is shown.
  expect([fetchStatus.mock.calls.length, next.delay]).toEqual([0, 15_000]);
  isVisible = true;
  await Promise.all([poller.refresh(), poller.refresh()]);
  expect(fetchStatus).toHaveBeenCalledOnce();
});

test('ends its request and its timer when it is stopped', async () => {
  const { poller, next, fetchStatus, onStatus } = start([idle]);
  // Not awaited, so that stop meets a request under way. The fake fetch ignores the signal and
  // answers anyway; the poller itself must drop that answer.
  const asked = poller.refresh();
  poller.stop();
  await asked;
  await poller.refresh();
  expect(fetchStatus.mock.calls[0]![0].aborted).toBe(true);
  expect([next.run, onStatus.mock.calls.length, fetchStatus.mock.calls.length]).toEqual([undefined, 0, 1]);
});
