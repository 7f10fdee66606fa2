/*
 * Checks the Peppol store, the send form and the helpers for failures and wording against a
 * service double instead of a network. Before each test the double gets answers for a working
 * connection and a receiver who can receive, and a test replaces just the answer it is about.
 * Expected texts are translation keys, as translate gives them back here.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import {
  getPeppolStatus,
  listOwnParticipants,
  listPeppolDocuments,
  sendPeppolInvoice,
  validateInvoiceRecipient
} from '#contract/peppol.ts';
import { useAnswers } from '#core/answers.double.ts';
import { coreApi } from '#core/core-api.ts';
import { refused } from '#core/refused-request.double.ts';
import { toastStore } from '#core/toasts.svelte.ts';
import { explainFailure, listErrors } from './failures.ts';
import { PeppolStore } from './peppol.svelte.ts';
import { SendForm } from './send-form.svelte.ts';
import { sentFileName, writeAmount, writeDay } from './words.ts';

const service = useAnswers();
/**
 * Complete and active, so nextStep finds nothing left to do; tests spread it and blank one field
 * to get an unfinished one.
 */
const connection = { id: 'c1', participant_scheme: '9949', participant_id: 'SI81234567', status: 'active' };
const receiver = { receiver_scheme: '9914', receiver_id: 'ATU61847205' };

beforeEach(() => {
  service.reset();
  // The toasts live in a store shared by all tests, and one of them reads the first toast shown.
  toastStore.shown = [];
  vi.spyOn(coreApi, 'getCompanyID').mockReturnValue('1');
  service.answerTo(getPeppolStatus, () => ({ connection, provider: { configured: true } }));
  service.answerTo(listOwnParticipants, () => ({ participants: [] }));
  service.answerTo(listPeppolDocuments, () => ({ documents: [], total_items: 0 }));
  service.answerTo(validateInvoiceRecipient, () => ({ can_receive: true, reason: '', capabilities: [] }));
  service.answerTo(sendPeppolInvoice, () => ({}));
});

/**
 * Gives a form whose receiver has already been checked, because send refuses without a valid check
 * of the current receiver.
 */
async function formFor(request: typeof receiver & { invoice_id: string }) {
  const form = new SendForm(new PeppolStore());
  Object.assign(form.request, request);
  await form.checkReceiver();
  return form;
}
/** A proxy between page and service answers so, too. */
const lost = (body: unknown) => refused(502, '', { data: JSON.stringify(body) });
/**
 * The keys in the order of the calls, those that failed included.
 */
const keys = () => service.callsOf(sendPeppolInvoice).map(({ body }) => body.idempotency_key);

test('after a lost answer the same wish keeps its key, and another one gets its own', async () => {
  const form = await formFor({ invoice_id: 'i1', ...receiver });
  service.answerTo(sendPeppolInvoice, ({ body }) => Promise.reject(lost(body)));
  await form.send();
  // The user hears that nobody knows whether it was sent, and that it is safe to press again.
  expect(toastStore.shown[0]?.message).toContain('errors.repeatIsSafe');
  // The form must stay filled after a failure: the next send compares the request with the last
  // one to decide whether the key is kept.
  expect(form.request.invoice_id).toBe('i1');
  await form.send();
  // Another invoice changes the serialized request, so send starts a new Operation and with it a
  // new key.
  form.request.invoice_id = 'i2';
  await form.send();
  const [first, second, third] = keys();
  expect(second).toBe(first);
  expect(third).not.toBe(first);
});

test('what was heard of one receiver says nothing of another', async () => {
  const form = await formFor({ invoice_id: 'i1', ...receiver });
  expect(form.isChecked).toBe(true);
  let answer = (_: unknown) => {};
  // Holds the answer back, so that the receiver can be changed while the check is still under way.
  service.answerTo(validateInvoiceRecipient, () => new Promise((resolve) => (answer = resolve)));
  const checking = form.checkReceiver();
  form.request.receiver_id = 'ATU66120947';
  answer({ can_receive: true, reason: '', capabilities: [] });
  // Awaited only after the answer was given; earlier, the test would wait for ever.
  await checking;
  expect(form.isChecked).toBe(false);
  await form.send();
  // The late "can receive" was dropped as outdated, so send stops before it calls the service.
  expect(keys()).toEqual([]);
});

test('an invoice never keeps the receiver that was found for another one', () => {
  const form = new SendForm(new PeppolStore());
  // No participant can be derived from this buyer, so choose has nothing to propose.
  const unknownBuyer = { client_country: 'XX', client_pib: '' };
  const receiverNow = () => `${form.request.receiver_scheme}:${form.request.receiver_id}`;
  form.choose({ client_country: 'AT', client_pib: 'ATU61847205' });
  expect(receiverNow()).toBe('9914:ATU61847205');
  form.choose(unknownBuyer);
  // The receiver still equals the one proposed for the Austrian buyer, so it is cleared and ":"
  // becomes the last proposal.
  expect(receiverNow()).toBe(':');
  Object.assign(form.request, receiver, { receiver_id: 'typed' });
  form.choose(unknownBuyer);
  // "9914:typed" differs from the last proposal ":", so it counts as typed by the user and stays.
  expect(receiverNow()).toBe('9914:typed');
});

test('a receiver who can’t receive without saying why isn’t available', async () => {
  service.answerTo(validateInvoiceRecipient, () => ({ can_receive: false, reason: '', capabilities: [] }));
  const form = await formFor({ invoice_id: 'i1', ...receiver });
  // An empty reason falls back to recipientUnavailable instead of leaving a key without an ending.
  expect([form.check, form.message]).toEqual(['invalid', 'peppol.send.recipientUnavailable']);
});

test('an unfinished connection opens its settings, but only the first time', async () => {
  // Without a participant number nextStep answers 'participant', and the store isn't ready.
  const unfinished = { ...connection, participant_id: '' };
  service.answerTo(getPeppolStatus, () => ({ connection: unfinished, provider: { configured: true } }));
  const page = new PeppolStore();
  await page.load();
  expect(page.view).toBe('settings');
  page.view = 'documents';
  // The status is known from the first load, so the view chosen in between is left alone.
  await page.load();
  expect(page.view).toBe('documents');
});

test.each([
  [403, {}, 'permissionDenied'],
  [500, {}, 'generic'],
  [403, { code: 'PEPPOL_NOT_CONFIGURED' }, 'notConfigured'],
  [404, { code: 'NOT_FOUND' }, 'notFound']
])('a refusal with %i and %o is told as "%s"', (status, data, suffix) => {
  // The first two rows carry no code and are told by status; in the others the code decides, even
  // with a 403.
  expect(explainFailure(refused(status, data))).toBe(`peppol.errors.${suffix}`);
});

test.each([
  [null, []],
  ['{"message":"no"}', ['message: no']],
  ['plain words', ['plain words']],
  [
    ['one', { message: 'two' }, { error: 'three' }, { rule: 4 }],
    ['one', 'two', 'three', '{"rule":4}']
  ],
  [{ total: 12, id: 'missing' }, ['total: 12', 'id: missing']],
  [7, ['7']]
])('errors given as %o are lines', (errors, lines) => {
  // Entries of a list lose their message or error key, while a plain object keeps its keys: {
  // total: 12 } gives "total: 12".
  expect(listErrors(errors)).toEqual(lines);
});

test.each([
  [`attachment; filename="old.xml"; filename*=UTF-8''ra%C4%8Dun.xml`, 'račun.xml'],
  ['attachment; filename="plain.xml"', 'plain.xml'],
  [undefined, undefined]
])('of %o the file’s name is %s', (header, name) => {
  // The encoded name wins over the plain one when the header has both, as only it can carry the
  // "č".
  expect(sentFileName(header)).toBe(name);
});

test('amounts and days are written whatever a partner has sent', () => {
  // formatMoney has no answer for "EURO", so the amount is written with two decimals and the
  // currency as it came.
  expect(writeAmount({ amount: '12.5', currency: 'EURO' })).toBe('12.50 EURO');
  expect(writeAmount({ amount: '12.5' })).toBe('-');
  // A missing amount counts as 0. Only the beginning is compared, which leaves the currency's form
  // open.
  expect(writeAmount({ currency: 'EUR' })).toMatch(/^0,00/);
  expect([writeDay(''), writeDay('soon')]).toEqual(['-', '-']);
  expect(writeDay('2026-03-02')).toContain('02');
});
