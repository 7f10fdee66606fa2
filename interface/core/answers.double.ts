import { vi } from 'vitest';
import type { Body, Endpoint, Params, Query } from '#contract/endpoint.ts';
import { apiClient } from './http.ts';

type Wish<E> = { params: Params<E>; query: Query<E>; body: Body<E> };

/** Stands in for the service: each endpoint answers what the test says, and what it was called with is kept. */
export function useAnswers() {
  const answers = new Map<Endpoint, (wish: never) => unknown>();
  const call = vi
    .spyOn(apiClient, 'call')
    .mockImplementation(async (endpoint, wish) => (await answers.get(endpoint)?.(wish as never)) as never);
  return {
    call,
    answerTo<E extends Endpoint>(endpoint: E, give: (wish: Wish<E>) => unknown) {
      answers.set(endpoint, give);
    },
    callsOf: <E extends Endpoint>(endpoint: E) =>
      call.mock.calls.flatMap(([called, wish]) => (called === endpoint ? [wish as unknown as Wish<E>] : [])),
    reset() {
      answers.clear();
      call.mockClear();
    }
  };
}
