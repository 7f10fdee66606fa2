import { expect, test, vi } from 'vitest';
import { refused } from '#core/refused-request.double.ts';
import { requestEvidenceUpload } from './request.ts';

test.each([
  ['finds the request in the second region', [404, 'rs'], 'rs'],
  ['asks nobody else where the first one answers', ['eu'], 'eu'],
  ['ends with a failure that says nothing of the request', [500], 500],
  ['ends with the last refusal where neither has it', [404, 404], 404]
])('%s', async (_promise, answers, outcome) => {
  const ask = vi.fn(async (_params: { region: string; token: string }) => {
    const answer = answers[ask.mock.calls.length - 1]!;
    if (typeof answer === 'number') throw refused(answer, {});
    return Promise.resolve(answer);
  });
  const found = requestEvidenceUpload('  ab/c? ', ask).catch(
    (error: { response: { status: number } }) => error.response.status
  );
  expect(await found).toBe(outcome);
  expect(ask.mock.calls.map(([{ region }]) => region)).toEqual(['eu', 'rs'].slice(0, answers.length));
  expect(ask.mock.calls[0]![0].token).toBe('ab/c?');
});
