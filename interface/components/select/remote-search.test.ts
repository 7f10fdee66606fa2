import { expect, test } from 'vitest';
import { RemoteSearch } from './remote-search.svelte.ts';

/** Answers each question when the test wants it to. */
function useSearch() {
  const asked: { text: string; answer: (items: string[]) => void; fail: () => void }[] = [];
  const search = new RemoteSearch<string>({
    search: (text, _signal, known) =>
      new Promise((resolve, reject) =>
        asked.push({
          text: `${text}${known || ''}`,
          answer: (items) => resolve({ items, hasMore: true }),
          fail: () => reject(new Error('no answer'))
        })
      ),
    toOption: (item) => ({ value: item, label: item }),
    errorText: () => 'failed'
  });
  return { search, asked };
}

test('an answer to an older text changes nothing', async () => {
  const { search, asked } = useSearch();
  const [older, newer] = [search.search('a'), search.search('ab')];
  asked[1]!.answer(['abc']);
  await newer;
  asked[0]!.answer(['a']);
  await older;
  expect(search.select).toMatchObject({ options: [{ value: 'abc' }], searchLoading: false });
});

test('searching, failed and found are three states; a retry asks the same', async () => {
  const { search, asked } = useSearch();
  const first = search.search('a');
  expect(search.select).toMatchObject({ searchLoading: true, remoteErrorText: undefined });
  asked[0]!.fail();
  await first;
  expect(search.select).toMatchObject({ searchLoading: false, remoteErrorText: 'failed', options: [] });

  const second = search.retry();
  asked[1]!.answer(['a1']);
  await second;
  const more = search.loadMore();
  asked[2]!.answer(['a2']);
  await more;
  expect(asked.map(({ text }) => text)).toEqual(['a', 'a', 'a1']);
  expect(search.select).toMatchObject({
    remoteErrorText: undefined,
    options: [{ value: 'a1' }, { value: 'a2' }]
  });
});
