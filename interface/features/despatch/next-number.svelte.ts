import { isAxiosError } from 'axios';
import { previewDespatchNumber } from '#contract/despatch-advices.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope } from '#core/request-scope.ts';

/** A document's number: the next one, until somebody types another. */
export class DespatchNumber {
  value = $state('');
  /** The last one that the page has filled in by itself. */
  #filled = $state('');
  /** The number that was refused, and the next free one. */
  #taken = $state.raw({ number: '', next: '' });
  readonly #requests = createRequestScope();
  #arrival: Promise<unknown> | undefined;
  readonly isFilled = $derived.by(() => this.value !== '' && this.value.trim() === this.#filled);

  readonly freeInstead = $derived.by(() =>
    this.#taken.number === this.value.trim() ? this.#taken.next : ''
  );

  /** Failures are ignored: the number can be typed. Each kind counts by itself, so only the last one asked for counts. */
  async requestNextNumber(type: string) {
    if (!type) return;
    const { signal, isCurrent } = this.#requests.begin();
    const call = apiClient.call(previewDespatchNumber, { body: { type }, signal }).catch(() => undefined);
    this.#arrival = call;
    const answer = await call;
    if (isCurrent() && answer?.next_despatch_number) this.fill(answer.next_despatch_number);
  }

  /** Whoever is quicker than the service neither lacks a number nor sends that of another kind. */
  async arrived() {
    if (!this.value.trim() || this.isFilled) await this.#arrival;
  }

  /**
   * Another document may have taken the number meanwhile. One that the page has filled in moves on, and the document
   * can be sent again at once; one that was typed stays, for its writer to change. Answers whether it has moved.
   */
  heed(error: unknown) {
    const answer = isAxiosError<{ code?: string; next_despatch_number?: string }>(error)
      ? error.response?.data
      : undefined;
    const next = answer?.code === 'NUMBER_TAKEN' && answer.next_despatch_number;
    if (!next) return false;
    const { isFilled } = this;
    if (isFilled) this.fill(next);
    else this.#taken = { number: this.value.trim(), next };
    return isFilled;
  }

  /** The number of a draft, which remembers whether the page has filled it in. */
  restore(number: string, isOffered: boolean) {
    this.value = number;
    this.#filled = isOffered ? number.trim() : '';
  }

  /** A number that was typed stays; the next one may also be the one that a draft was given. */
  fill(next: string) {
    if (this.value.trim() && !this.isFilled && this.value !== next) return;
    this.value = next;
    this.#filled = next;
  }
}
