import { isAxiosError } from 'axios';

/**
 * One wish of the user, such as "this invoice". The service knows it by its id and does it once, however
 * often it is sent, so after a lost answer pressing again is safe.
 */
export class Operation<Sent> {
  readonly id = crypto.randomUUID();
  /** What was sent without an answer: the service may have stored it. */
  unanswered: Sent | undefined;

  async send<Answer>(sent: Sent, call: () => Promise<Answer>) {
    try {
      const answer = await call();
      this.unanswered = undefined;
      return answer;
    } catch (error) {
      this.unanswered = isUnanswered(error) ? sent : undefined;
      throw error;
    }
  }
}

/** Only with a code does the service itself say that nothing was stored. */
const isUnanswered = (error: unknown) =>
  !isAxiosError<{ code?: string } | undefined>(error) || !error.response?.data?.code;

/** Whether it isn't known if something was done that may be sent again without being done twice. */
export const isSafelyRepeated = (error: unknown) =>
  isAxiosError(error) && isUnanswered(error) && knowsRepetition(error.config?.data);

const knowsRepetition = (sent: unknown) =>
  sent instanceof FormData
    ? sent.has('operation_id')
    : typeof sent === 'string' && /"(operation_id|version)":/.test(sent);
