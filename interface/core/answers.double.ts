import { AxiosError } from 'axios';
import { vi } from 'vitest';
import type { Body, Endpoint, Params, Query } from '#contract/endpoint.ts';
import { apiClient } from './http.ts';
import { refused } from './refused-request.double.ts';

type Wish<E> = { params: Params<E>; query: Query<E>; body: Body<E> };

/**
 * Stands in for the service: each endpoint answers what the test says, and what it was called with is kept. An operation
 * is done once, as by the service.
 */
export function useAnswers() {
  const answers = new Map<Endpoint, (wish: never) => unknown>();
  const done = new Map<string, { wish: string; answer: unknown }>();
  let isLost = false;

  async function answer(endpoint: Endpoint, wish: unknown) {
    const id = (wish as { body?: { operation_id?: string } } | undefined)?.body?.operation_id;
    const known = id && done.get(`${id} ${endpoint.path}`);
    if (!known) {
      const given = await answers.get(endpoint)?.(wish as never);
      if (id) done.set(`${id} ${endpoint.path}`, { wish: JSON.stringify(wish), answer: given });
      return given;
    }
    if (known.wish !== JSON.stringify(wish)) throw refused(409, { code: 'OPERATION_CONFLICT' });
    return known.answer;
  }

  const call = vi.spyOn(apiClient, 'call').mockImplementation(async (endpoint, wish) => {
    const given = await answer(endpoint, wish);
    if (!isLost) return given as never;
    isLost = false;
    const data = JSON.stringify((wish as { body?: unknown } | undefined)?.body);
    throw new AxiosError('Network Error', 'ERR_NETWORK', { data } as never);
  });
  return {
    call,
    answerTo<E extends Endpoint>(endpoint: E, give: (wish: Wish<E>) => unknown) {
      answers.set(endpoint, give);
    },
    callsOf: <E extends Endpoint>(endpoint: E) =>
      call.mock.calls.flatMap(([called, wish]) => (called === endpoint ? [wish as unknown as Wish<E>] : [])),
    /** What is asked next is done, but nobody hears of it. */
    loseNextAnswer: () => void (isLost = true),
    reset() {
      answers.clear();
      done.clear();
      isLost = false;
      call.mockClear();
    }
  };
}
