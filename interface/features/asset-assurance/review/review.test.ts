import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { decideDocumentLink, listDocumentLinks, listEntityProposals } from '#contract/assurance-documents.ts';
import {
  adoptFieldClaim,
  createFieldClaim,
  listEntityFields,
  listFieldClaims,
  listReviewValues,
  resolveField,
  type FieldClaim
} from '#contract/assurance-values.ts';
import { useAnswers } from '#core/answers.double.ts';
import { refused } from '#core/refused-request.double.ts';
import { FieldDesk } from './desk.svelte.ts';
import type { ReviewField } from './fields.ts';
import { mergeQueue, ReviewQueue, type QueueItem } from './queue.svelte.ts';

const { answerTo, callsOf, loseNextAnswer, reset } = useAnswers();
beforeAll(() => void vi.stubGlobal('window', new EventTarget()));
afterAll(() => void vi.unstubAllGlobals());

const rent = {
  id: 'p1:lease.rent',
  entityId: 'p1',
  fieldKey: 'lease.rent',
  dataType: 'money',
  version: 3,
  claimId: 'annex'
} as ReviewField;
const claim = (id: string, amount: number) =>
  ({ id, version: 1, normalized_value: { amount, currency: 'EUR' }, provenance: {} }) as FieldClaim;

async function sit() {
  const follow = vi.fn((_: ReviewField) => '');
  const desk = new FieldDesk('portfolio', { decided: follow });
  await desk.open(rent);
  return { desk, follow };
}

const decided = (version: number) => ({ resolution: { state: 'verified', version, resolved_value: null } });

const decidedByOthers = (amount: number) =>
  answerTo(listEntityFields, () => ({
    entity: { id: 'p1', display_name: 'Lokal 2', entity_type: 'lease' },
    items: [
      {
        definition: { field_key: 'lease.rent', data_type: 'money' },
        resolution: { state: 'verified', version: 4, resolved_value: { amount, currency: 'EUR' } }
      }
    ]
  }));

beforeEach(() => {
  reset();
  answerTo(adoptFieldClaim, () => decided(4));
  answerTo(resolveField, () => decided(4));
  answerTo(listFieldClaims, () => ({ items: [claim('lease', 1200), claim('annex', 1150)] }));
});

test('a colleague was faster: his decision is loaded and said, and what was typed counts with the next try', async () => {
  const { desk, follow } = await sit();
  desk.reason = 'Aneks važi';
  answerTo(adoptFieldClaim, ({ body }) => {
    if (body.expected_version !== 4) throw refused(409, { code: 'VERSION_CONFLICT' });
    return decided(5);
  });
  decidedByOthers(1200);
  expect(await desk.confirm()).toBe(false);
  expect(desk).toMatchObject({
    error: 'assetAssurance.fieldReview.decidedMeanwhile',
    reason: 'Aneks važi',
    claim: { id: 'annex' }
  });
  expect(await desk.confirm()).toBe(true);
  expect(follow.mock.calls).toMatchObject([[{ id: rent.id, version: 5 }]]);
  const [first, second] = callsOf(adoptFieldClaim).map(({ body }) => body.operation_id);
  expect(first).not.toBe(second);
});

test('a colleague has confirmed the same value a moment ago: the reviewer goes on', async () => {
  const { desk, follow } = await sit();
  answerTo(adoptFieldClaim, () => {
    throw refused(409, { code: 'VERSION_CONFLICT' });
  });
  decidedByOthers(1150);
  expect([await desk.confirm(), desk.error]).toEqual([true, '']);
  expect(follow.mock.calls).toMatchObject([[{ id: rent.id, version: 4 }]]);
});

test('what was typed of one field is there again after a look at another, and is asked about until it is decided', async () => {
  const { desk } = await sit();
  desk.enterOther();
  desk.type({ text: '1300' });
  desk.reason = 'Dogovoreno';
  await desk.open({ ...rent, id: 'p1:lease.end', fieldKey: 'lease.end' });
  expect([desk.reason, desk.entry, desk.holdsDraft()]).toEqual(['', undefined, true]);
  await desk.open(rent);
  expect(desk).toMatchObject({ reason: 'Dogovoreno', entry: { text: '1300' }, claim: undefined });
  expect(await desk.ruleOut()).toBe(true);
  expect(desk.holdsDraft()).toBe(false);
});

test('whoever has gone on before the answer came keeps what he writes there', async () => {
  const { desk } = await sit();
  desk.reason = 'Aneks važi';
  const confirming = desk.confirm();
  const end = { ...rent, id: 'p1:lease.end', fieldKey: 'lease.end' };
  await desk.open(end);
  desk.reason = 'Produženo';
  expect(await confirming).toBe(true);
  expect(desk).toMatchObject({ field: { id: end.id }, reason: 'Produženo', error: '' });
  expect(callsOf(adoptFieldClaim)[0]!.body).toMatchObject({ resolution_reason: 'Aneks važi' });
  await desk.open(rent);
  expect(desk.reason).toBe('');
});

test('the same decision after a lost answer is the same wish', async () => {
  const { desk } = await sit();
  loseNextAnswer();
  expect([await desk.confirm(), await desk.confirm()]).toEqual([false, true]);
  const [first, second] = callsOf(adoptFieldClaim);
  expect(first).toEqual(second);
});

test('a value of one’s own is taken as it is written here, with a reason', async () => {
  const { desk } = await sit();
  answerTo(createFieldClaim, () => claim('own', 1175.5));
  desk.enterOther();
  desk.type({ text: '1.175,50', currency: 'eur' });
  expect(await desk.confirm()).toBe(false);
  expect([desk.lacksReason, callsOf(createFieldClaim)]).toEqual([true, []]);
  desk.reason = 'Usmeni dogovor';
  expect(await desk.confirm()).toBe(true);
  expect(callsOf(createFieldClaim)[0]!.body).toMatchObject({
    raw_value: '1.175,50',
    normalized_value: { amount: 1175.5, currency: 'EUR' },
    provenance: { reason: 'Usmeni dogovor' }
  });
  expect(callsOf(adoptFieldClaim)[0]!.body.controlling_claim_id).toBe('own');
});

test('that a value doesn’t apply needs a reason, and names no value', async () => {
  const { desk } = await sit();
  expect(await desk.ruleOut()).toBe(false);
  desk.reason = ' Nema zakupca ';
  expect(await desk.ruleOut()).toBe(true);
  expect(callsOf(resolveField).map(({ body }) => body)).toMatchObject([
    { controlling_claim_id: '', resolution_reason: 'Nema zakupca', state: 'not_applicable' }
  ]);
});

test('what a person has confirmed changes only by a choice, also one by number before the values are there', async () => {
  const decided = {
    ...rent,
    state: 'verified',
    resolved: { amount: 1200, currency: 'EUR' },
    claimId: ''
  } as const;
  const desk = new FieldDesk('portfolio', { decided: () => '' });
  await desk.open(decided);
  expect(desk.claim?.id).toBe('lease');
  const loading = desk.open({ ...decided, id: 'p2:lease.rent' });
  desk.chooseByNumber(2);
  await loading;
  expect(desk.claim?.id).toBe('annex');
});

test('a link that was confirmed by mistake can be refused at once', async () => {
  const links = [{ id: 'a', version: 4, document_title: 'Dopis', entity: {} }];
  answerTo(listDocumentLinks, () => ({ items: links, next_cursor: '', total: links.length }));
  answerTo(listEntityProposals, () => ({ items: [], counts: {} }));
  answerTo(listReviewValues, () => ({ items: [], total: 0 }));
  answerTo(decideDocumentLink, () => void links.pop());
  const queue = new ReviewQueue('portfolio');
  await queue.load();
  const shown = () => queue.current as Extract<QueueItem, { kind: 'link' }>;
  await queue.decideLink(shown().link, 'confirm');
  expect(shown()).toMatchObject({ isDone: true, decision: 'confirm' });
  await queue.decideLink(shown().link, 'reject');
  expect(callsOf(decideDocumentLink).map(({ body }) => [body.decision, body.expected_version])).toEqual([
    ['confirm', 4],
    ['reject', 5]
  ]);
});

test('the queue keeps its order under the reviewer while others work on it', () => {
  const item = (id: string, isDone?: boolean) =>
    ({ id, group: id[0]!, heading: '', kind: 'value', ...(isDone && { isDone }) }) as QueueItem;
  const shown = [item('a1', true), item('a2'), item('a3'), item('b1')];
  // a2 is before the reviewer, and settled by a colleague as a3 is.
  const merged = mergeQueue(shown, [item('c1'), item('b1'), item('a4')], 'a2');
  expect(merged.map(({ id }) => id)).toEqual(['a1', 'a2', 'a4', 'b1', 'c1']);
});
