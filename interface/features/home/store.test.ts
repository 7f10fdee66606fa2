import { expect, test } from 'vitest';
import { getControlCenter } from '#contract/home.ts';
import { useAnswers } from '#core/answers.double.ts';
import { refused } from '#core/refused-request.double.ts';
import { ControlCenter } from './store.svelte.ts';

const { answerTo } = useAnswers();

test('a home that is closed to the user shows nothing older, and one that he has left says nothing', async () => {
  answerTo(getControlCenter, () => ({}));
  const home = new ControlCenter();
  const { signal } = new AbortController();
  await home.load('a', signal);
  expect(home.data).toBeDefined();

  answerTo(getControlCenter, () => Promise.reject(refused(403)));
  await home.load('a', AbortSignal.abort());
  expect(home).toMatchObject({ isClosed: false, hasFailed: false });
  await home.load('a', signal);
  expect(home).toMatchObject({ isClosed: true, hasFailed: false, data: undefined });
});
