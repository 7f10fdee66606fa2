/*
 * Drives real `Letter` objects and the composer store against answers kept in memory, and checks
 * that drafts are neither doubled nor lost, that another window's changes are noticed, and that a
 * letter goes out complete or not at all. The default answers for saving, uploading and sending
 * share `draft`, which stands for the stored state, and `sent` collects what went out. Tests swap
 * single answers to bring about a refusal or a delay, then look at the letter, the store and the
 * recorded calls. Because this state is shared, it is set up afresh before each test.
 */
import { beforeEach, expect, test } from 'vitest';
import {
  createEmailDraft,
  deleteDraftAttachment,
  deleteEmailDraft,
  getEmailDraft,
  sendEmailDraft,
  updateEmailDraft,
  uploadDraftAttachment,
  type EmailDraft
} from '#contract/email-drafts.ts';
import { listEmailInboxes } from '#contract/email-inboxes.ts';
import { listEmailSignatures, listEmailTemplates } from '#contract/email-templates.ts';
import { getEmailMessage, getEmailMessageBody } from '#contract/email.ts';
import type { Body } from '#contract/endpoint.ts';
import { useAnswers } from '#core/answers.double.ts';
import { composerStore, type AnsweredMessage } from '#core/composers.svelte.ts';
import { confirmState } from '#core/confirm.svelte.ts';
import { refused } from '#core/refused-request.double.ts';
import { Letter } from './letter.svelte.ts';

const { answerTo, callsOf, loseNextAnswer, reset } = useAnswers();
let letter: Letter;
/** What the service has. */
let draft: EmailDraft | undefined;
let sent: EmailDraft[];

const petar = { name: 'Petar', email: 'petar@x.rs' };

/**
 * Plays the service's version check: 404 without a draft, 409 with the current draft where the
 * version differs, otherwise the changes are merged and the version rises by one. After a change
 * to version 1 the draft stands at 2, and another that still names 1 is refused. Tests also call
 * it directly to act as another window.
 */
function change(version: number | undefined, changes: object) {
  if (!draft) throw refused(404, { code: 'NOT_FOUND' });
  if (draft.version !== version) throw refused(409, { code: 'DRAFT_CHANGED', draft });
  return (draft = { ...draft, ...changes, version: draft.version + 1 });
}

// The store is emptied before `openCompose`, so that `entries[0]` is surely the new entry.
beforeEach(() => {
  reset();
  composerStore.clear();
  composerStore.openCompose({ inboxId: 'i' });
  letter = new Letter(composerStore.entries[0]!);
  letter.to = [petar];
  draft = undefined;
  sent = [];
  answerTo(createEmailDraft, ({ body }) => {
    const { to: _to, ...form } = body;
    // The number in the id comes from the calls so far, so a draft created a second time would
    // show up as `d2`.
    const stored = {
      id: `d${callsOf(createEmailDraft).length}`,
      version: 1,
      attachments: [],
      drive_nodes: [],
      send_error: '',
      send_state: 'draft'
    };
    return (draft = { ...stored, to: [petar], ...form } as unknown as EmailDraft);
  });
  answerTo(updateEmailDraft, ({ body }) => {
    const { to: _to, version, ...form } = body;
    return change(version, form);
  });
  // Whatever file is uploaded, the list becomes this one attachment under this one name, which the
  // test about stored names relies on.
  answerTo(uploadDraftAttachment, ({ body }) =>
    change(body.version, { attachments: [{ attachment_id: 'a', filename: 'a.pdf', size: 1 }] })
  );
  answerTo(sendEmailDraft, ({ body }) => {
    // Sending passes the version check too, so a letter that names an outdated version is refused
    // and never reaches `sent`.
    sent.push(change(body.version, {}));
    return { message_id: 'm', thread_id: 't', refused: [] };
  });
});

test('typing, uploading and sending at once leave one draft, and what goes out is complete', async () => {
  letter.body = 'Prve reči';
  // Not awaited, so that the files and further words arrive while the draft is still being
  // created.
  void letter.save();
  letter.addFiles([new File(['1'], 'a.pdf'), new File(['1'], 'a.pdf')]);
  letter.body = 'Prve i poslednje reči';
  await expect.poll(() => letter.waitingFiles.length).toBe(0);
  // Nothing saves this last sign before `send`, which has to store it itself.
  letter.body += '!';
  await letter.send();
  expect(sent).toMatchObject([{ body_html: 'Prve i poslednje reči!', attachments: [{ filename: 'a.pdf' }] }]);
  expect(callsOf(createEmailDraft)).toHaveLength(1);
  expect(callsOf(uploadDraftAttachment)).toHaveLength(1);
  expect(composerStore.entries).toEqual([]);
});

// The file is given as `popust 10%22.pdf` and stored as `a.pdf`. Were the two names compared, the
// letter would take the file for missing and refuse to go.
test('a file is there under whatever name the service has stored it', async () => {
  letter.addFiles([new File(['1'], 'popust 10%22.pdf')]);
  await expect.poll(() => letter.stored?.attachments).toHaveLength(1);
  expect(letter.whyNotSent).toBeUndefined();
});

test('an address is kept as soon as it is typed, and once', async () => {
  letter.typed.to = 'ana@x.rs';
  expect(await letter.save()).toBe(true);
  // The address moves from the typed text to the finished recipients. The service would see no
  // difference, so no update may follow, while `vera` is no address and stays behind as loose
  // words.
  letter.to = [petar, { name: '', email: 'ana@x.rs' }];
  letter.typed.to = 'vera';
  expect(await letter.save()).toBe(true);
  const [first, ...others] = callsOf(createEmailDraft);
  expect([first, others]).toMatchObject([{ body: { to: ['"Petar" <petar@x.rs>', 'ana@x.rs'] } }, []]);
  expect(callsOf(updateEmailDraft)).toEqual([]);
  expect(letter.hasLooseWords).toBe(true);
});

test('a slow mail server is waited for', async () => {
  let asked = 0;
  answerTo(sendEmailDraft, () => {
    asked += 1;
    // Two tries are told that the outcome is still unknown, the third succeeds. All must carry the
    // same `operation_id`, by which a repeated request can be told from a new letter.
    if (asked < 3)
      throw refused(409, { code: 'DRAFT_SEND_OUTCOME_UNKNOWN', draft: { ...draft, send_state: 'sending' } });
    return { message_id: 'm', thread_id: 't', refused: [] };
  });
  await letter.send();
  expect(composerStore.lastChange).toMatchObject({ sent: true });
  expect(new Set(callsOf(sendEmailDraft).map(({ body }) => body.operation_id)).size).toBe(1);
});

test('lost answers double nothing, and hide nothing', async () => {
  letter.body = 'Prvi pokušaj';
  loseNextAnswer();
  expect(await letter.save()).toBe(false);
  expect(letter.saveFault).not.toBe('');
  // The words change between the lost answer and the next try, yet there must be one draft, `d1`,
  // and it must hold the later words.
  letter.body = 'Drugi pokušaj';
  expect(await letter.save()).toBe(true);
  expect(draft).toMatchObject({ id: 'd1', body_html: 'Drugi pokušaj' });

  loseNextAnswer();
  await letter.send();
  // Whether the letter went out is unknown at this point, so it is locked until `resume` asks
  // again. One entry in `sent` shows that asking again did not send it twice.
  expect(letter.isLocked).toBe(true);
  await letter.resume();
  expect(sent).toHaveLength(1);
  expect(composerStore.lastChange).toMatchObject({ sent: true });
});

/** As somebody has begun to write it before the forwarded or answered message has come. */
async function beginForward({ isReply = false } = {}) {
  const message = { id: 'm', subject: 'Ponuda' };
  const replyTo = { messageId: 'm', recipients: [], cc: [], subject: 'Ponuda' } as unknown as AnsweredMessage;
  if (isReply) composerStore.openReply({ inboxId: 'i', replyTo });
  else composerStore.openForward({ inboxId: 'i', message });
  const forward = new Letter(composerStore.entries.at(-1)!);
  forward.to = [petar];
  answerTo(listEmailInboxes, () => ({ inboxes: [] }));
  for (const list of [listEmailTemplates, listEmailSignatures]) answerTo(list, () => []);
  // Holds the message back until a test calls `arrive` or `fail`, so that typing, saving and
  // sending can happen before it comes.
  const arrival = Promise.withResolvers<object>();
  answerTo(getEmailMessage, () => arrival.promise);
  // With `truncated` set, `quoteOf` reports that the quote is not whole, so a forward needs the
  // original attached as well.
  answerTo(getEmailMessageBody, () => ({
    body_html: '',
    body_text: 'Početak',
    body_size: 9,
    truncated: true
  }));
  // Handed back unawaited, since the message it asks for is still held back here.
  const opening = forward.open();
  forward.body = 'Pogledajte';
  await forward.save();
  const arrive = () => arrival.resolve({ from: 'ana@x.rs', from_name: '', to: [], cc: [], subject: '' });
  return { forward, opening, arrive, fail: () => arrival.reject(refused(500, {})) };
}

test('a letter is not sent without the message that it forwards, nor with a file that was taken out', async () => {
  const { forward, opening, fail } = await beginForward();
  const sending = forward.send();
  fail();
  await Promise.all([opening, sending]);
  expect([sent, forward.isQuoteMissing]).toEqual([[], true]);

  // The plain letter takes over from here, and its new draft replaces the forward's in `draft`.
  letter.addFiles([new File(['1'], 'a.pdf')]);
  await expect.poll(() => letter.waitingFiles.length).toBe(0);
  answerTo(deleteDraftAttachment, () => {
    throw refused(500, {});
  });
  // Not awaited, so `send` meets a removal that is still under way and then fails. Going out
  // anyway would take along a file the sender had removed.
  void letter.removeAttachment('a');
  await letter.send();
  expect(sent).toEqual([]);
});

test('a long message that comes late goes along whole, and sending waits for it', async () => {
  const { forward, arrive } = await beginForward();
  const sending = forward.send();
  expect(sent).toEqual([]);
  arrive();
  await sending;
  expect(callsOf(updateEmailDraft).filter(({ body }) => body.attach_original)).toHaveLength(1);
  expect(sent).toMatchObject([{ body_html: expect.stringContaining('Početak') }]);
});

test('where it is too large, the sender hears of it first', async () => {
  const { forward, arrive } = await beginForward();
  answerTo(updateEmailDraft, ({ body }) => {
    // Refuses the original alone; an update without it is stored as usual. The first `send`
    // therefore stops and sets `isOriginalCut`, and the second goes out without the original.
    if (body.attach_original) throw refused(413, { code: 'ATTACHMENT_LIMIT' });
    return change(body.version, { body_html: body.body_html });
  });
  const sending = forward.send();
  arrive();
  await sending;
  expect([sent, forward.isOriginalCut]).toEqual([[], true]);
  await forward.send();
  expect(sent).toHaveLength(1);
});

// `wholes` counts the updates that ask for the original over both windows. Where the mailbox was
// out of reach it is 2, the refused one and the later one; an answer to a message never asks for
// it.
test.each<[when: string, { hasCome?: true; isReply?: true; wholes: number }]>([
  ['before it has come', { wholes: 1 }],
  ['while the mailbox is out of reach', { hasCome: true, wholes: 2 }],
  ['of an answer', { isReply: true, wholes: 0 }]
])(
  'whoever closes the window %s finds the message when he goes on',
  async (_when, { hasCome, isReply, wholes }) => {
    const { forward, opening, arrive } = await beginForward({ isReply });
    if (hasCome) {
      const update = ({ body: { version, body_html } }: { body: Body<typeof updateEmailDraft> }) =>
        change(version, { body_html });
      answerTo(updateEmailDraft, (call) => {
        if (call.body.attach_original) throw refused(502, { code: 'MAIL_SERVER_UNREACHABLE' });
        return update(call);
      });
      arrive();
      await opening;
      // Replaced after `opening` has settled, so the refusal strikes the first window and the
      // later one gets through.
      answerTo(updateEmailDraft, update);
    }
    forward.stop();
    composerStore.clear();
    composerStore.openDraft(draft!.id, { inboxId: 'i' });
    const later = new Letter(composerStore.entries[0]!);
    answerTo(getEmailDraft, () => ({ ...draft, cc: [], bcc: [] }));
    void later.open();
    // Where the message has already come, this resolves a settled promise and does nothing.
    arrive();
    await expect.poll(() => later.quote).toContain('Početak');
    await later.send();
    expect(callsOf(updateEmailDraft).filter(({ body }) => body.attach_original)).toHaveLength(wholes);
    expect(sent).toMatchObject([{ body_html: expect.stringContaining('Početak') }]);
  }
);

test("another window's words are asked about, its files are not", async () => {
  letter.body = 'Moje';
  await letter.save();
  // The draft is now at version 2 while the letter still knows 1. Its save is refused, but since
  // just the files differ it tries again with 2 and brings the draft to 3, the version named by
  // the next change.
  change(1, { attachments: [{ attachment_id: 'a', filename: 'a.pdf', size: 1 }] });
  letter.body = 'Moje, dalje';
  expect(await letter.save()).toBe(true);

  change(3, { body_html: 'Tuđe' });
  letter.body = 'Moje, još dalje';
  expect(await letter.save()).toBe(false);
  // With the words in dispute nothing may be sent or overwritten until `keepMine` decides.
  await letter.send();
  expect([draft?.body_html, sent]).toEqual(['Tuđe', []]);
  letter.keepMine();
  await expect.poll(() => draft?.body_html).toBe('Moje, još dalje');
});

test('a file for a draft that is gone takes no words along', async () => {
  letter.body = 'Tekst';
  await letter.save();
  draft = undefined;
  letter.addFiles([new File(['1'], 'a.pdf')]);
  // The upload fails along with its draft, but the words must then be stored in a new one.
  await expect.poll(() => letter.hasFailedFile).toBe(true);
  await expect.poll(() => draft?.body_html).toBe('Tekst');
});

test('a letter whose mailbox is gone can be sent from another one, or discarded', async () => {
  letter.body = 'Tekst';
  answerTo(createEmailDraft, ({ body }) => {
    if (body.inbox_id === 'i') throw refused(404, { code: 'NOT_FOUND' });
    return (draft = { id: 'd', version: 1, attachments: [], ...body } as unknown as EmailDraft);
  });
  expect(await letter.save()).toBe(false);
  expect(letter.saveFault).toBe('email.composer.inboxGone');
  letter.inboxId = 'other';
  expect(await letter.save()).toBe(true);

  const second = new Letter(composerStore.entries[0]!);
  second.body = 'Drugi tekst';
  await second.save();
  // Kept unawaited, because discarding asks a question that the next line answers.
  const discarding = second.discard();
  await confirmState.confirm();
  await discarding;
  expect(composerStore.entries).toEqual([]);
});

test('a draft that is gone keeps what is typed, isn’t sent again, and counts as discarded', async () => {
  letter.body = 'Tekst';
  await letter.save();
  draft = undefined;
  letter.body = 'Tekst, dalje';
  // The click comes while what was typed is still being saved.
  void letter.save();
  await letter.send();
  expect(sent).toEqual([]);
  expect(draft).toMatchObject({ body_html: 'Tekst, dalje' });

  // A 404 on deletion means that the draft is already gone, so the entry is closed as if it had
  // been deleted.
  answerTo(deleteEmailDraft, () => {
    throw refused(404, { code: 'NOT_FOUND' });
  });
  const discarding = letter.discard();
  await confirmState.confirm();
  await discarding;
  expect(composerStore.entries).toEqual([]);
});
