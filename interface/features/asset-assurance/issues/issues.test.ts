import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { assignIssue, getIssue, listIssues, type PortfolioIssue } from '#contract/assurance-issues.ts';
import { useAnswers } from '#core/answers.double.ts';
import { refused } from '#core/refused-request.double.ts';
import { IssueList } from './issue-list.svelte.ts';
import { IssueWork } from './issue-work.svelte.ts';
import { toLocal, toMoment } from './moments.ts';
import { dueStateOf } from './words.ts';

const service = useAnswers();
const { signal } = new AbortController();

// Without a zone the text is local time, so today is 18 June wherever the tests run. Only Date is
// faked; real timers keep running.
beforeEach(() => vi.useFakeTimers({ now: new Date('2026-06-18T20:30'), toFake: ['Date'] }));
afterEach(() => {
  vi.useRealTimers();
  service.reset();
});

test.each([
  ['2026-06-17T23:00', 'overdue'],
  // Late in the evening it is still today, whatever the clock in Greenwich says.
  ['2026-06-18T00:10', 'today'],
  ['2026-06-19T00:10', 'upcoming'],
  ['2026-06-28T23:50', 'upcoming'],
  ['2026-06-29T00:10', 'later'],
  [null, 'none']
])('a date of %s is %s', (due, state) => {
  const due_at = due && new Date(due).toISOString();
  // Calendar days count, not hours: 28 June is 10 days off and still upcoming, while 29 June,
  // twenty minutes later, is 11 and therefore later.
  expect(dueStateOf({ due_at, closed_at: null })).toBe(state);
  // A missing date is looked at before closing, so a closed task without one gives none and not
  // done.
  expect(dueStateOf({ due_at, closed_at: '2026-06-18T08:00:00Z' })).toBe(due ? 'done' : 'none');
});

test('a day and time are sent as the moment that they are here, and shown as they were typed', () => {
  expect(toMoment('')).toBe('');
  // Months count from 0 here, so 4 is May.
  expect(toMoment('2026-05-01T09:30')).toBe(new Date(2026, 4, 1, 9, 30).toISOString());
  expect(toLocal(toMoment('2026-05-01T00:00'))).toBe('2026-05-01T00:00');
});

const issue = (id: string, version = 1) => ({ id, version, issue_type: 'missing_value' }) as PortfolioIssue;
const counts = { open: 3, deadlines: 0, completed: 0 };

test('the first tasks stand at once, and what fails later leaves them and says that they aren’t all', async () => {
  const list = new IssueList('1');
  service.answerTo(listIssues, ({ query }) => {
    if (!query?.cursor) return { items: [issue('a'), issue('b')], next_cursor: '2', counts };
    // Runs while the second page is being asked for, so the first page must be in the list by
    // then.
    expect(list.issues).toHaveLength(2);
    if (query.cursor === '2') return { items: [issue('b'), issue('c')], next_cursor: '4', counts };
    throw refused(500, {});
  });
  await list.load({ view: 'open', entityId: '' }, signal);
  // Both pages hold b, yet it may appear only once.
  expect(list.issues.map(({ id }) => id)).toEqual(['a', 'b', 'c']);
  // The refused third page shows in isPartial alone; error stays empty because there are tasks to
  // show.
  expect([list.isPartial, list.isLoading, list.error]).toEqual([true, false, '']);
});

test('after a conflict the next try is for the task as it is now', async () => {
  const onchange = vi.fn();
  const work = new IssueWork('a', onchange);
  let version = 1;
  const detail = () => ({
    issue: issue('a', version),
    reminders: [],
    evidence_requests: [],
    proofs: [],
    events: []
  });
  service.answerTo(getIssue, detail);
  service.answerTo(assignIssue, ({ body }) => {
    // Accepts a change only for the version it holds, then raises it by one.
    if (body!.expected_version !== version) throw refused(409, { code: 'VERSION_CONFLICT' });
    version += 1;
    return detail();
  });
  await work.load();
  // The work still holds version 1 from its load, so the next assignment is refused until it is
  // renewed.
  version = 4;
  const form = { owner_id: '7', due: '' };
  expect(await work.assign(form)).toBe(false);
  expect(work.decision.fault).toMatchObject({ isConflict: true });
  await work.renew();
  expect(work.decision.fault).toBeUndefined();
  expect(await work.assign(form)).toBe(true);
  expect(onchange).toHaveBeenLastCalledWith(expect.objectContaining({ issue: issue('a', 5) }));

  // The answer of an earlier look comes late.
  version = 4;
  // The service answers with 4 while the work holds 5, and the older answer must not replace it.
  await work.load();
  expect(work.issue?.version).toBe(5);
});
