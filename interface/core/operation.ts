import { isAxiosError, type AxiosRequestConfig } from 'axios';
import { toastStore } from './toasts.svelte.ts';

/**
 * One wish of the user, such as "this invoice", and the next one after its answer. The service knows each by its id and
 * does it once, however often it is sent, so after a lost answer pressing again is safe.
 */
export class Operation<Sent> {
  #id: string = crypto.randomUUID();
  /** What was sent without an answer: the service may have done it. */
  #unanswered: Sent[] = [];

  /** The last of them. */
  get unanswered() {
    return this.#unanswered.at(-1);
  }

  /**
   * `change` is for what the user has changed after a lost answer, where the service had done what was sent before. It
   * gets that answer, and brings the record to where the user wants it. Without it the call fails with
   * "OPERATION_CONFLICT": the user hears that his changes weren't done, and his next try is a new wish.
   */
  async send<Answer>(
    sent: Sent,
    call: (sent: Sent, operationId: string) => Promise<Answer>,
    change?: (first: Answer, firstSent: Sent) => Promise<Answer>
  ): Promise<Answer> {
    try {
      return await this.#try(sent, call);
    } catch (error) {
      if (!isDoneOtherwise(error)) throw error;
      // Only now is it known that it had arrived. Sent again sooner, it could do what the user has just corrected.
      const done = change && (await this.#recall(call));
      if (done) return change(done.answer, done.sent);
      this.#startAnew();
      throw error;
    }
  }

  async #try<Answer>(sent: Sent, call: (sent: Sent, operationId: string) => Promise<Answer>) {
    if (this.#unanswered.length > 0) toastStore.withdraw(['errors.resultUnknown', 'errors.repeatIsSafe']);
    try {
      const answer = await call(sent, this.#id);
      this.#startAnew();
      return answer;
    } catch (error) {
      if (isUnanswered(error)) this.#unanswered.push(sent);
      throw error;
    }
  }

  /** Sends again what had no answer; the service knows the one that it has done. */
  async #recall<Answer>(call: (sent: Sent, operationId: string) => Promise<Answer>) {
    for (const sent of [...this.#unanswered]) {
      try {
        return { sent, answer: await this.#try(sent, call) };
      } catch (error) {
        if (!isDoneOtherwise(error)) throw error;
      }
    }
  }

  #startAnew() {
    this.#id = crypto.randomUUID();
    this.#unanswered = [];
  }
}

const isDoneOtherwise = (error: unknown) =>
  isAxiosError<{ code?: string } | undefined>(error) && error.response?.data?.code === 'OPERATION_CONFLICT';

/** Only with a code does the service itself say that nothing was stored. */
export const isUnanswered = (error: unknown) =>
  !isAxiosError<{ code?: string } | undefined>(error) || !error.response?.data?.code;

/** Whether it isn't known if something was done that may be sent again without being done twice. */
export const isSafelyRepeated = (error: unknown) =>
  isAxiosError(error) && isUnanswered(error) && bearsRepetition(error.config ?? {});

/** What says how a record shall be does nothing more the second time; what adds something is known by its id. */
const bearsRepetition = ({ method = '', isRepeatable, data }: AxiosRequestConfig) =>
  isRepeatable || /^(put|patch|delete)$/i.test(method) || isMarked(data);

const isMarked = (sent: unknown) =>
  sent instanceof FormData
    ? sent.has('operation_id')
    : typeof sent === 'string' && /"(operation_id|idempotency_key|version)":/.test(sent);
