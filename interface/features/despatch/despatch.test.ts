import { AxiosError, type AxiosResponse } from 'axios';
import { beforeEach, expect, test, vi } from 'vitest';
import {
  addDespatchDraft,
  addPaperDespatch,
  changeDespatchDraft,
  getDespatchAdvice,
  listSavedAddresses,
  previewDespatchNumber,
  sendDespatchAdvice,
  type DespatchAdvice,
  type PaperDespatchForm
} from '#contract/despatch-advices.ts';
import type { Endpoint } from '#contract/endpoint.ts';
import type { Invoice } from '#contract/invoices.ts';
import type { Partner } from '#contract/partners.ts';
import { listSellables } from '#contract/sellables.ts';
import { emptyParty } from '#domain/despatch.ts';
import { apiClient } from '#core/http.ts';
import { documentPanels } from '#features/documents/index.ts';
import { canFillDespatch } from './form/invoice-source.svelte.ts';
import { DespatchLines } from './form/lines.svelte.ts';
import { DespatchEditor } from './form/store.svelte.ts';
import { buildDespatchRow } from './list/rows.ts';
import { DespatchNumber } from './next-number.svelte.ts';
import { PaperNote } from './paper/store.svelte.ts';
import {
  buildDespatchActionRequest,
  checkDeliveryDate,
  createReceiptAdvice,
  stornoDespatchAdvice
} from './viewer/requests.ts';

const answers = new Map<
  Endpoint,
  (options: { body?: unknown; query?: { partner_id?: string } }) => unknown
>();
const call = vi.spyOn(apiClient, 'call');
beforeEach(() => {
  answers.clear();
  call.mockClear();
  call.mockImplementation(async (endpoint, options) => answers.get(endpoint)?.(options as never) as never);
});

const advice = {
  id: 'a',
  direction: 'OUT',
  doc_kind: 'DESPATCH',
  status: 'Sent',
  external_id: '17'
} satisfies DespatchAdvice;

const taken = (next_despatch_number: string) =>
  new AxiosError('', 'ERR_BAD_REQUEST', undefined, undefined, {
    data: { code: 'NUMBER_TAKEN', next_despatch_number },
    status: 409
  } as AxiosResponse);

test('a typed number survives every answer, one that was filled in moves on', async () => {
  const next = vi.fn().mockReturnValueOnce('OT-1').mockReturnValueOnce('OT-2').mockReturnValue('OT-3');
  answers.set(previewDespatchNumber, () => ({ next_despatch_number: next() }));
  const number = new DespatchNumber();
  await number.requestNextNumber('SALE');
  await number.requestNextNumber('RETURN');
  expect(number.value).toBe('OT-2');
  number.value = '77';
  await number.requestNextNumber('SALE');
  expect(number.heed(taken('OT-4'))).toBe(false);
  expect(number).toMatchObject({ value: '77', freeInstead: 'OT-4' });
});

test.each([
  [true, 'OT-4'],
  [false, 'OT-2']
])('a draft remembers who filled its number in: by the page %s', (isOffered, sent) => {
  const number = new DespatchNumber();
  number.restore('OT-2', isOffered);
  expect(number.heed(taken('OT-4'))).toBe(isOffered);
  expect(number.value).toBe(sent);
});

test('each kind has numbers of its own: an answer that comes late is none for the kind chosen since', async () => {
  const late = Promise.withResolvers<unknown>();
  answers.set(previewDespatchNumber, ({ body }) =>
    (body as { type: string }).type === 'SALE' ? late.promise : { next_despatch_number: 'PO-1' }
  );
  const number = new DespatchNumber();
  const first = number.requestNextNumber('SALE');
  await number.requestNextNumber('RETURN');
  late.resolve({ next_despatch_number: 'OT-1' });
  await first;
  expect(number.value).toBe('PO-1');

  void number.requestNextNumber('SALE');
  await number.arrived();
  expect(number.value).toBe('OT-1');
});

test('a draft that isn’t read yet is neither written over nor saved as another one', async () => {
  answers.set(getDespatchAdvice, () => new Promise(() => {}));
  answers.set(listSellables, () => []);
  const editor = new DespatchEditor();
  void editor.open('d1', new AbortController().signal);
  await editor.saveDraft();
  await editor.send();
  const asked = call.mock.calls.map(([endpoint]) => endpoint);
  expect(asked).toContain(getDespatchAdvice);
  expect(asked).not.toContain(addDespatchDraft);
  expect(asked).not.toContain(sendDespatchAdvice);
});

test('two people who change lines of one draft both find their changes in it', async () => {
  const form = { ...new DespatchEditor().toRecord(), posiljalac: emptyParty(), napomena: '' };
  const lines = (...quantities: string[]) =>
    quantities.map((kolicina, index) => ({ id: `${index}`, naziv_artikla: `Ulje ${index}`, kolicina }));
  const store = (version: number, stavke: object[]) =>
    answers.set(getDespatchAdvice, () => ({
      data: { id: 'd1', version, status: 'Draft', form_data: JSON.stringify({ ...form, stavke }) }
    }));
  answers.set(listSellables, () => []);
  store(1, lines('1', '1'));
  const editor = new DespatchEditor();
  await editor.open('d1', new AbortController().signal);
  editor.lines.change(editor.lines.rows[1]!, { kolicina: '9' });

  store(2, lines('7', '1', '1'));
  answers.set(changeDespatchDraft, () => {
    throw new AxiosError('', 'ERR_BAD_REQUEST', undefined, undefined, {
      data: { code: 'VERSION_CONFLICT' },
      status: 409
    } as AxiosResponse);
  });
  await editor.saveDraft();
  expect(editor.lines.rows.map(({ kolicina }) => kolicina)).toEqual(['7', '9', '1']);
});

test('an address that is written while the kept ones are loading stays', async () => {
  const kept = Promise.withResolvers<unknown>();
  answers.set(listSavedAddresses, () => kept.promise);
  const { delivery } = new DespatchEditor();
  const restoring = delivery.restore({ ...delivery.typed, ulica: 'Dolinska 18', grad: 'Vršac' });
  delivery.typed.ulica = 'Trg 1';
  kept.resolve([{ id: 's1', ulica: 'Dolinska 18', grad: 'Vršac' }]);
  await restoring;
  expect(delivery.address.ulica).toBe('Trg 1');
});

test('what belongs to a former receiver goes with him', async () => {
  answers.set(listSavedAddresses, ({ query }) =>
    query?.partner_id === 'p1'
      ? [
          {
            id: 's1',
            partner_id: 'p1',
            label: 'Rampa',
            ulica: 'Dolinska 18',
            grad: 'Vršac',
            is_default: true
          }
        ]
      : []
  );
  const editor = new DespatchEditor();
  const partner = { id: 'p1', firm_name: 'Vršac Metal', pib: '100948572', address: 'Put 41', city: 'Vršac' };
  editor.receiver.select(partner as Partner);
  await expect.poll(() => editor.toRecord().isporuka.ulica).toBe('Dolinska 18');
  editor.receiver.selectExternal({
    firm_name: 'Mlekara',
    pib: '101277440',
    mb: '',
    address: 'Trg 1',
    city: 'Požega',
    zip: '',
    country: 'RS',
    jbkjs: ''
  });
  expect(editor.toRecord()).toMatchObject({ isporuka: { ulica: 'Trg 1' }, primalac: { pib: '101277440' } });
  expect(editor.delivery).toMatchObject({ saved: [], canKeep: false });

  const enrichment = { diff: { jbkjs: '', city: 'Užice' }, nbsMissed: false };
  editor.receiver.applyEnrichment({ ...enrichment, partnerId: 'p1', pib: '100948572' });
  expect(editor.receiver.party.grad).toBe('Požega');
  editor.receiver.applyEnrichment({ ...enrichment, partnerId: null, pib: '101277440' });
  expect(editor.receiver).toMatchObject({ party: { grad: 'Užice' }, status: { fields: ['city', 'jbkjs'] } });
});

test('lines have a name, a quantity and an id of their own', () => {
  const lines = new DespatchLines();
  lines.changeEntry({ naziv_artikla: '  ' });
  expect(lines.addItemLine()).toBe(false);
  lines.load([
    { id: '1', naziv_artikla: 'Cement', kolicina: 0 },
    { id: '1', naziv_artikla: 'Kreč', kolicina: '2.5' }
  ]);
  expect(lines.rows.map(({ kolicina }) => kolicina)).toEqual(['1', '2.5']);
  expect(new Set(lines.rows.map(({ id }) => id)).size).toBe(2);
  lines.remove(lines.rows[0]!);
  expect(lines.rows[0]).toMatchObject({ naziv_artikla: 'Kreč', redni_broj: 1 });
});

test.each([
  ['sent', '', true],
  ['sent', 'Rejected', false],
  ['not_sef', '', true],
  ['draft', '', false]
])('goods leave for a "%s" invoice in the state "%s": %s', (status, exchange, isOffered) => {
  const invoice = { type: '380', status, e_invoice_status: exchange } as Invoice;
  expect(canFillDespatch(invoice)).toBe(isOffered);
});

test('a row says where the goods are and whose turn it is', () => {
  const textOf = (changes: Partial<DespatchAdvice>) =>
    buildDespatchRow({ ...advice, ...changes } as typeof advice, vi.fn()).status.text;
  expect(textOf({ transport_start_date: '2026-05-10T08:00:00Z' })).toBe('despatch.onTheRoad');
  expect(textOf({ status: 'Sideways' as never })).toBe('N/A');
  const nextOf = (changes = {}) => buildDespatchRow({ ...advice, ...changes } as typeof advice, vi.fn()).next;
  expect(nextOf()).toMatchObject({ text: 'preview.startTransport' });
  expect(nextOf({ transport_start_date: 'now' })).toBe('');
  // The buyer has answered, and the company decides on his receipt advice.
  expect(nextOf({ status: 'DeliveryConfirmed', receipt_id: 'r' })).toMatchObject({
    text: 'despatch.next.decideReceipt'
  });
});

test('a storno needs a reason, and an empty answer is no storno', async () => {
  const [onError, onSuccess] = [vi.fn(), vi.fn()];
  const request = buildDespatchActionRequest('storno-despatch-advice', advice);
  await stornoDespatchAdvice({ ...request, reason: '  ' }, onError, onSuccess);
  expect(onError).toHaveBeenCalledWith('Morate uneti razlog storniranja');
  expect(call).not.toHaveBeenCalled();
  expect(await stornoDespatchAdvice({ ...request, reason: ' Kvar ' }, onError, onSuccess)).toEqual({
    success: false
  });
  expect(call.mock.calls[0]![1]).toMatchObject({ body: { reason: ' Kvar ' } });
  expect(onSuccess).not.toHaveBeenCalled();
});

const item = { id: '1', quantity: '5.5', accepted: 5.5 };
test.each([
  [{ items: [] }, 'Prijemnica mora sadržati bar jednu stavku'],
  [{ items: [{ ...item, accepted: 5.6 }] }, 'despatch.moreThanSent'],
  [{ items: [item, { ...item, accepted: '1.2.3' }] }, 'despatch.enterAccepted'],
  [{ items: [{ ...item, accepted: -5 }] }, 'despatch.enterAccepted'],
  [{ receipt_advice_number: ' ' }, 'Morate uneti broj prijemnice'],
  [{ actual_delivery_date: '' }, 'Morate uneti datum prijema']
])('a receipt with %o is refused before it is sent', async (changes, reason) => {
  const onError = vi.fn();
  const request = {
    ...buildDespatchActionRequest('create-receipt-advice', advice),
    receipt_advice_number: 'P-1',
    actual_delivery_date: '2026-05-10',
    items: [item],
    ...changes
  };
  await createReceiptAdvice(request, onError, vi.fn());
  expect(onError).toHaveBeenCalledWith(reason);
  expect(call).not.toHaveBeenCalled();
});

test('goods are received today or before', () => {
  expect(checkDeliveryDate('2026-05-10', '2026-05-10')).toBeUndefined();
  expect(checkDeliveryDate('2026-05-11', '2026-05-10')).toMatch('budućnosti');
});

test('what was ordered on paper is delivered and costs, unless the line says otherwise', () => {
  const note = new PaperNote();
  note.changeEntry({ naziv: 'Letva', cena: '100' });
  note.addPaperLine();
  note.change(note.lines[0]!, { kolicina_trazena: '5' });
  expect(note.lines[0]!.iznos).toBe('500.00');
  note.change(note.lines[0]!, { kolicina_isporucena: '3' });
  expect(note.lines[0]!.iznos).toBe('300.00');
});

test('a note on paper stays open when the service has something against it', async () => {
  answers.set(addPaperDespatch, () => ({ error: 'Broj je zauzet' }));
  const note = new PaperNote();
  note.number.value = '12';
  note.buyer = { naziv: 'Pekara Zora' };
  note.changeEntry({ naziv: 'Brašno', kolicina_trazena: '5', cena: '10.10', jm: ' ' });
  expect(await note.savePaperNote()).toBe(false);
  expect(note.lines[0]).toMatchObject({ jm: 'kom', kolicina_isporucena: '5', iznos: '50.50' });
  const store = vi.fn().mockRejectedValueOnce(taken('OT-2')).mockReturnValue({ id: 'n' });
  answers.set(addPaperDespatch, ({ body }) => store((body as PaperDespatchForm).broj));
  note.number.value = '';
  note.number.fill('OT-1');
  await note.previewPaperNote();
  expect(documentPanels.tabs).toHaveLength(1);
  expect(await note.savePaperNote()).toBe(true);
  expect(store.mock.calls).toEqual([['OT-1'], ['OT-2']]);
  expect(documentPanels.tabs).toEqual([]);
});
