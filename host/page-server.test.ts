import { expect, test, vi } from 'vitest';
import { answerPageRequest } from './page-server.ts';

vi.mock('electron', () => import('./electron.double.ts'));

const ask = (path: string, range?: string) =>
  answerPageRequest(new Request(`app://updater/${path}`, { headers: range ? { range } : {} }));

test.each([
  ['index.html', 200],
  ['none.html', 404],
  ['..%2f..%2fpackage.json', 404],
  ['%E0%A4%A', 404]
])('%s answers %i', async (path, status) => {
  expect((await ask(path)).status).toBe(status);
});

test('a part of a file is answered as such, so that videos can be moved through', async () => {
  const answer = await ask('index.html', 'bytes=2-8');
  expect(answer.status).toBe(206);
  expect(answer.headers.get('content-range')).toMatch(/^bytes 2-8\/\d+$/);
  expect(await answer.text()).toBe('doctype');
});
