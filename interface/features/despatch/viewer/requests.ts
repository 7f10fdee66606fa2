/*
 * Builds and sends the requests that act on a despatch advice or its receipt advice: cancelling,
 * starting transport, receiving, and creating, accepting or rejecting a receipt. A form gets a
 * prefilled request from the builders, the user fills in what is empty, and the matching function
 * checks it before handing the call to one shared sender. That sender turns each ending into the
 * same outcome shape, so a caller can keep its form open when success is false. Messages go
 * through the two reporters that the caller passes in.
 */
import {
  acceptReceiptAdvice as acceptEndpoint,
  cancelDespatchAdvice,
  createReceiptAdvice as createReceiptEndpoint,
  receiveDespatchAdvice as receiveEndpoint,
  rejectReceiptAdvice as rejectEndpoint,
  startDespatchTransport,
  type DespatchAdvice
} from '#contract/despatch-advices.ts';
import type { Body } from '#contract/endpoint.ts';
import { isReceivable } from '#domain/despatch.ts';
import { isAbove, exact } from '#domain/money.ts';
import { coreApi } from '#core/core-api.ts';
import { failureReason, isCancelled, statusOf, type PlainMessageKey } from '#core/failures.ts';
import { localDay } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { isSafelyRepeated } from '#core/operation.ts';
import { toastStore } from '#core/toasts.svelte.ts';
import { despatchFailures } from '../failures.ts';

/**
 * A bare text is a refusal made here, before anything was sent. The object form comes from a call
 * that failed and adds the status and the reason.
 */
type Problem = string | { text: string; statusCode?: number; details?: string };
type OnError = (problem: Problem) => unknown;
type OnSuccess = (text: string) => unknown;
/**
 * `data` comes only with success and `error` only from a call that threw. A refused request and an
 * empty answer carry neither.
 */
type Outcome = { success: boolean; data?: DespatchAdvice; error?: unknown };

/** What names the document in every request. A repetition with the same operation id is done once. */
const named = ({ id, api_document_id, external_id }: DespatchAdvice) => ({
  id,
  company_id: coreApi.getCompanyID() ?? '',
  api_document_id,
  external_id,
  operation_id: crypto.randomUUID() as string
});

/**
 * The operation id and the times are fixed when a request is built, not when it is sent. Sending
 * the same object again therefore repeats the same operation, while building a new one starts
 * another.
 */
const builders = {
  'storno-despatch-advice': (advice: DespatchAdvice) => ({ ...named(advice), reason: '' }),
  'start-despatch-advice': (advice: DespatchAdvice) => ({
    ...named(advice),
    start_time: new Date().toISOString()
  }),
  'physically-receive-despatch-advice': (advice: DespatchAdvice) => ({
    ...named(advice),
    receive_time: new Date().toISOString()
  }),
  'create-receipt-advice': (advice: DespatchAdvice) => {
    // A receipt is a document of its own, so the advice's id must not travel as `id`. It moves to
    // `despatch_advice_id`, and the other names stay as they are.
    const { id, ...names } = named(advice);
    return {
      ...names,
      despatch_advice_id: id,
      receipt_advice_number: '',
      note: '',
      actual_delivery_date: '',
      items: [] as ReceiptItem[]
    };
  }
};
type Builders = typeof builders;
export type DespatchActionKey = keyof Builders;
export type DespatchActionRequest<Key extends DespatchActionKey> = ReturnType<Builders[Key]>;

/** Nothing for a key that is no action. */
export const buildDespatchActionRequest = <Key extends DespatchActionKey>(key: Key, advice: DespatchAdvice) =>
  (Object.hasOwn(builders, key) ? builders[key](advice) : undefined) as DespatchActionRequest<Key>;

/** A line of a receipt advice while it is being written. */
export type ReceiptItem = {
  id: string;
  /**
   * What was sent, kept as text. It is compared with `accepted` but isn't part of the body that
   * creates the receipt.
   */
  quantity: string;
  /** A text is what the user typed and nobody can read as a number. */
  accepted: number | string;
};

/** What is wrong with the quantity that has arrived. */
export function findReceivedFault({ quantity, accepted }: ReceiptItem): PlainMessageKey | undefined {
  // Unreadable text is caught first, so the comparison below only ever gets a number that isn't
  // negative. Zero passes this check.
  if (typeof accepted === 'string' || accepted < 0) return 'despatch.enterAccepted';
  return isReceivable(quantity, accepted) ? undefined : 'despatch.moreThanSent';
}

/** Goods are received once they are there. */
export function checkDeliveryDate(text: string, today = localDay()) {
  // Both tests are needed: the pattern turns away other spellings that Date.parse may accept, and
  // the parse turns away '2025-13-01', which fits the pattern but has no such month.
  if (!/^\d{4}-\d\d-\d\d$/.test(text) || Number.isNaN(Date.parse(text))) return 'Morate uneti datum prijema';
  // Dates written year first sort as text in the order of time, so '2025-03-10' > '2025-03-09'
  // holds without parsing. `today` has to be in the same form, and today itself is allowed.
  return text > today ? 'Datum prijema ne može biti u budućnosti' : undefined;
}

/** Sends one request. Only an answer with the document counts: an empty one means that nothing was done. */
async function send(
  call: () => Promise<DespatchAdvice>,
  texts: { done: string; failed: string },
  onError: OnError,
  onSuccess: OnSuccess
): Promise<Outcome> {
  // Uses the very text that a failure reports below, so the message of an earlier try doesn't
  // stand beside the result of this one.
  toastStore.withdraw([texts.failed]);
  try {
    const data = await call();
    if (!data) return { success: false };
    onSuccess(texts.done);
    return { success: true, data };
  } catch (error) {
    // A cancelled call is no news to the user, so nothing is reported, yet the outcome still says
    // that it didn't succeed.
    if (!isCancelled(error)) {
      // An error without a status, or with status 0, is reported as 500. Where repeating is safe,
      // the details say so instead of giving the reason.
      onError({
        text: texts.failed,
        statusCode: statusOf(error) || 500,
        details: isSafelyRepeated(error)
          ? translate('errors.repeatIsSafe')
          : failureReason(error, despatchFailures)
      });
    }
    return { success: false, error };
  }
}

/**
 * Reports a fault found before sending and gives the failed outcome, so that a check can return it
 * directly.
 */
function refuse(onError: OnError, problem: string): Outcome {
  onError(problem);
  return { success: false };
}

/**
 * The builder leaves the reason empty, so an untouched form is refused here, as is one with only
 * spaces.
 */
export function stornoDespatchAdvice(
  request: DespatchActionRequest<'storno-despatch-advice'>,
  onError: OnError,
  onSuccess: OnSuccess
) {
  if (!request.reason.trim()) return refuse(onError, 'Morate uneti razlog storniranja');
  return send(
    () => apiClient.call(cancelDespatchAdvice, { params: { adviceId: request.id }, body: request }),
    { done: 'Otpremnica je stornirana', failed: 'Greška pri storniranju otpremnice' },
    onError,
    onSuccess
  );
}

export const startTransport = (
  request: DespatchActionRequest<'start-despatch-advice'>,
  onError: OnError,
  onSuccess: OnSuccess
) =>
  send(
    () => apiClient.call(startDespatchTransport, { params: { adviceId: request.id }, body: request }),
    { done: 'Prevoz je pokrenut', failed: 'Greška pri pokretanju prevoza' },
    onError,
    onSuccess
  );

export const receiveDespatchAdvice = (
  request: DespatchActionRequest<'physically-receive-despatch-advice'>,
  onError: OnError,
  onSuccess: OnSuccess
) =>
  send(
    () => apiClient.call(receiveEndpoint, { params: { adviceId: request.id }, body: request }),
    { done: 'Otpremnica je fizički primljena', failed: 'Greška pri fizičkom prijemu otpremnice' },
    onError,
    onSuccess
  );

/**
 * The checks run from the lines to the number to the date, and the first fault ends them, so the
 * user hears of one thing at a time.
 */
export function createReceiptAdvice(
  request: DespatchActionRequest<'create-receipt-advice'>,
  onError: OnError,
  onSuccess: OnSuccess
) {
  const items = Array.isArray(request.items) ? request.items : [];
  if (items.length === 0) return refuse(onError, 'Prijemnica mora sadržati bar jednu stavku');
  // A good line gives undefined, so this finds the first faulty line's message. If the second of
  // three lines holds 'abc', the result is 'despatch.enterAccepted', whatever the third holds.
  const wrong = items.map(findReceivedFault).find((found) => found !== undefined);
  if (wrong) return refuse(onError, translate(wrong));
  if (!request.receipt_advice_number.trim()) return refuse(onError, 'Morate uneti broj prijemnice');
  const day = (request.actual_delivery_date ?? '').trim();
  const fault = checkDeliveryDate(day);
  if (fault) return refuse(onError, fault);
  // The trimmed day that was checked is the one sent, and each line shrinks to its id and accepted
  // quantity. Texts were refused above, so Number() changes no value here.
  const body: Body<typeof createReceiptEndpoint> = {
    ...request,
    actual_delivery_date: day,
    items: items.map(({ id, accepted }) => ({ id, accepted: Number(accepted) }))
  };
  return send(
    () => apiClient.call(createReceiptEndpoint, { body }),
    { done: 'Prijemnica je uspešno kreirana', failed: 'Greška pri kreiranju prijemnice' },
    onError,
    onSuccess
  );
}

/**
 * Without an operation id from the caller none is sent. Who wants a repetition to count as the
 * same operation has to pass the same id again.
 */
export const acceptReceiptAdvice = (
  { id }: { id: string },
  onError: OnError,
  onSuccess: OnSuccess,
  operationId?: string
) =>
  send(
    () =>
      apiClient.call(acceptEndpoint, {
        params: { adviceId: id },
        body: { id, company_id: coreApi.getCompanyID() ?? undefined, operation_id: operationId }
      }),
    { done: 'Prijemnica je prihvaćena', failed: 'Greška pri prihvatanju prijemnice' },
    onError,
    onSuccess
  );

/**
 * Takes the request as the caller made it, and adds neither a company nor an operation id.
 */
export function rejectReceiptAdvice(
  request: { id: string; reason: string; operation_id?: string },
  onError: OnError,
  onSuccess: OnSuccess
) {
  if (!request.reason.trim()) return refuse(onError, 'Morate uneti razlog odbijanja');
  return send(
    () => apiClient.call(rejectEndpoint, { params: { adviceId: request.id }, body: request }),
    { done: 'Prijemnica je odbijena', failed: 'Greška pri odbijanju prijemnice' },
    onError,
    onSuccess
  );
}

/** The quantity that isn't taken, as the receipt's form names it beside the line. */
export const isPartlyAccepted = ({ quantity, accepted }: ReceiptItem) =>
  isAbove(exact(quantity), exact(accepted));
