/*
 * Drives a MailboxStore with set answers in place of the mail service and checks what it shows
 * when answers come late, out of order, refused or not at all. Each test begins with the same
 * inbox and two threads, which `beforeEach` puts straight into the store. Where order matters,
 * `waiting` holds the answers back and the test releases them by their place in `open`. The others
 * set an answer for an endpoint and look at the rows, messages and calls afterwards.
 */
import { beforeEach, expect, test } from 'vitest';
import {
  getEmailMessageBody,
  getEmailThreadMessages,
  listEmailThreads,
  moveEmailThread,
  setEmailThreadLabels,
  setEmailThreadRead,
  type EmailMessage,
  type EmailThread
} from '#contract/email.ts';
import { listEmailInboxes, type EmailInbox } from '#contract/email-inboxes.ts';
import { useAnswers } from '#core/answers.double.ts';
import { refused } from '#core/refused-request.double.ts';
import { MailboxStore } from './mailbox-store.svelte.ts';

const { answerTo, callsOf, loseNextAnswer, reset } = useAnswers();
let store: MailboxStore;

/**
 * Two unread of three messages: the counts expected further down are worked out from these
 * defaults.
 */
const thread = (id: string, change: Partial<EmailThread> = {}) =>
  ({ id, inbox_id: 'i', unread_count: 2, message_count: 3, labels: ['Ponude'], ...change }) as EmailThread;
const message = (id: string, thread_id: string, is_read = false) =>
  ({ id, thread_id, inbox_id: 'i', is_read, attachments: [] }) as unknown as EmailMessage;
const body = { body_html: '', body_text: 'Tekst', truncated: false, body_size: 5 };

/** Answers when the test says so, in any order. */
function waiting<Answer>() {
  // Kept in the order of the calls. A promise runs its executor at once, so an entry is here as
  // soon as `ask` has been called.
  const open: { give: (answer: Answer) => void; refuse: () => void }[] = [];
  const ask = () =>
    new Promise<Answer>((give, fail) => open.push({ give, refuse: () => fail(refused(500)) }));
  return { open, ask };
}
/**
 * A timer fires only after the promise callbacks that are already queued, so the store has dealt
 * with a released answer by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

beforeEach(() => {
  reset();
  store = new MailboxStore();
  store.inboxes = [{ id: 'i', unread_count: 5 } as EmailInbox];
  store.list.rows = [thread('a'), thread('b')];
  store.list.isLoading = false;
});

test('who opens another thread sees that one, whichever answer comes last', async () => {
  const { open, ask } = waiting();
  answerTo(getEmailThreadMessages, ask);
  void store.openThread('a');
  void store.openThread('b');
  // The later request is answered first, and the answer for `a` comes when `b` is already open. It
  // must not replace the messages of `b`.
  open[1]!.give({ messages: [message('b1', 'b', true)], last_message_body: { ...body, message_id: 'b1' } });
  open[0]!.give({ messages: [message('a1', 'a')] });
  await settled();
  expect(store.messages.map(({ id }) => id)).toEqual(['b1']);
  expect(store.bodies.get('b1')).toMatchObject({ status: 'success', body_text: 'Tekst' });
  // Neither call is needed: the text came along as `last_message_body`, and `b1` was already read.
  expect(callsOf(getEmailMessageBody)).toEqual([]);
  expect(callsOf(setEmailThreadRead)).toEqual([]);
});

test('an answer that comes while one reads brings its text along', async () => {
  store.openThreadId = 'a';
  store.messages = [message('a1', 'a', true)];
  answerTo(listEmailInboxes, () => ({ inboxes: store.inboxes }));
  answerTo(listEmailThreads, () => ({ threads: [thread('a', { message_count: 2 })], next_cursor: null }));
  // Of the answers set here, this one alone holds the text of `a2`, so finding it in `bodies`
  // shows that the refresh took it over.
  answerTo(getEmailThreadMessages, () => ({
    messages: [message('a1', 'a', true), message('a2', 'a', true)],
    last_message_body: { ...body, message_id: 'a2' }
  }));
  await store.refresh();
  expect(store.bodies.get('a2')).toMatchObject({ body_text: 'Tekst' });
});

test('a text is asked for once, and no failure takes the place of one that came', async () => {
  const { open, ask } = waiting();
  answerTo(getEmailMessageBody, ask);
  const both = [store.loadBody('a1'), store.loadBody('a1')];
  // The second call joins the request under way instead of sending its own.
  expect(open).toHaveLength(1);
  // `force` asks again although the first request is still open, which makes it `open[1]`.
  const anew = store.loadBody('a1', { force: true });
  open[1]!.give(body);
  await anew;
  // The older request fails after the newer text has come. `both` must still resolve, and the
  // entry must stay a success.
  open[0]!.refuse();
  await Promise.all(both);
  expect(store.bodies.get('a1')).toMatchObject({ status: 'success', body_text: 'Tekst' });
});

test('read marks show at once and are written one after the other', async () => {
  const { open, ask } = waiting();
  answerTo(setEmailThreadRead, ask);
  const wishes = [store.markThreadRead('a'), store.markThreadRead('a', false)];
  // Both wishes show before an answer. Reading takes 2 from the thread and the inbox (5 to 3);
  // unreading then counts the whole thread, 3 messages, so the inbox goes from 3 to 6.
  expect(store.list.rows[0]!.unread_count).toBe(3);
  expect(store.inboxes![0]!.unread_count).toBe(6);
  // The second wish waits for the first answer, so that the two can't reach the service in the
  // wrong order.
  expect(open).toHaveLength(1);
  open[0]!.give(undefined);
  await settled();
  expect(callsOf(setEmailThreadRead).map((wish) => wish.body.read)).toEqual([true, false]);
  // The first wish was taken and the second is refused. The row therefore goes back to 0, not to
  // the 2 it had before both.
  open[1]!.refuse();
  await expect(Promise.all(wishes)).rejects.toThrow();
  // What the service has taken last holds.
  expect(store.list.rows[0]!.unread_count).toBe(0);
});

test('what the service refuses is as it was', async () => {
  answerTo(setEmailThreadRead, () => Promise.reject(refused(500)));
  answerTo(setEmailThreadLabels, () => Promise.reject(refused(500)));
  // One message read and one not: putting the thread back needs the earlier mark of each message,
  // not one mark for them all.
  store.messages = [message('a1', 'a', true), message('a2', 'a')];
  await expect(store.markThreadRead('a')).rejects.toThrow();
  await expect(store.assignLabel('a', 'Hitno')).rejects.toThrow();
  expect(store.list.rows[0]).toMatchObject({ unread_count: 2, labels: ['Ponude'] });
  expect(store.messages.map(({ is_read }) => is_read)).toEqual([true, false]);
});

test('a thread whose move had no answer isn’t said to be where it was', async () => {
  answerTo(moveEmailThread, () => undefined);
  // The request goes out but its answer is lost, so the move may have happened. The store doesn't
  // throw here and leaves the row out.
  loseNextAnswer();
  await store.moveThread('a', 'trash');
  expect(store.list.rows.map(({ id }) => id)).toEqual(['b']);
});

test('a look for news reads as much as is shown, each thread once', async () => {
  store.list.rows = Array.from({ length: 130 }, (_, place) => thread(String(place)));
  answerTo(listEmailThreads, ({ query: { limit = 0, cursor = '0' } }) => {
    const from = Number(cursor);
    // What came meanwhile has moved the next page by one.
    const first = from > 0 ? from - 1 : 0;
    // Asked for 100 it gives 0 to 99, and then for 30 it gives 99 to 128. As 99 is there twice,
    // only 129 differ, and a third call for 1 brings 129.
    const threads = Array.from({ length: limit }, (_, place) => thread(String(first + place)));
    return { threads, next_cursor: String(from + limit) };
  });
  await store.list.load({ quietly: true });
  expect(callsOf(listEmailThreads).map(({ query }) => query.limit)).toEqual([100, 30, 1]);
  expect(new Set(store.list.rows.map(({ id }) => id)).size).toBe(130);
});
