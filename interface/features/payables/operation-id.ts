import { isAxiosError } from 'axios';
import { ApFailure } from './failures.ts';

/** Names one wish towards the accounts. A weaker source of chance could name two alike, so without one it fails. */
export function newApOperationId(prefix = 'ap') {
  const source = globalThis.crypto as Partial<Crypto> | undefined;
  if (typeof source?.randomUUID === 'function') return `${prefix}:${source.randomUUID()}`;
  const words = source?.getRandomValues?.(new Uint32Array(4));
  if (!words?.some((word) => word !== 0)) {
    throw new Error('Secure random identifier generation is unavailable');
  }
  return `${prefix}:${[...words].map((word) => word.toString(16).padStart(8, '0')).join('')}`;
}

/** Wishes by their names: one whose answer got lost is sent again as the same one, and isn't fulfilled twice. */
export class Wishes {
  readonly #ids = new Map<string, string>();

  async send<Answer>(wish: string, call: (operationId: string) => Promise<Answer>) {
    const id = this.#ids.get(wish) ?? newApOperationId();
    this.#ids.set(wish, id);
    try {
      const answer = await call(id);
      this.#ids.delete(wish);
      return answer;
    } catch (error) {
      if (isAnswered(error)) this.#ids.delete(wish);
      throw error;
    }
  }
}

/** Only with a code does the service itself say that it has done nothing. */
function isAnswered(error: unknown) {
  const cause = error instanceof ApFailure ? error.cause : error;
  return isAxiosError<{ code?: string } | undefined>(cause) && Boolean(cause.response?.data?.code);
}
