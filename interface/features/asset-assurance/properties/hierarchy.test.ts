/*
 * Checks that the hierarchy keeps what it shows through paging, failures and answers that come too
 * late. Answers are set for each endpoint and can be replaced midway, which lets a test change the
 * service between two calls.
 */
import { afterEach, expect, test } from 'vitest';
import { getEntityTree, listEntities, type PortfolioEntity } from '#contract/asset-assurance.ts';
import { getEntityDossier } from '#contract/assurance-values.ts';
import { useAnswers } from '#core/answers.double.ts';
import { PropertyHierarchy } from './hierarchy.svelte.ts';

const service = useAnswers();
afterEach(service.reset);

const place = (id: string) => ({ id }) as PortfolioEntity;
const idsOf = ({ tree }: PropertyHierarchy) => tree.items.map(({ id }) => id);
/** An answer that comes when the test says so. */
function late<Answer>() {
  // The promise runs its function at once, so `arrive` is set before it is returned; the
  // exclamation mark tells the type checker so.
  let arrive!: (answer: Answer) => void;
  return { answer: new Promise<Answer>((resolve) => (arrive = resolve)), arrive };
}
const part = (ids: string[], next_cursor = '') => ({
  entity: place('mill'),
  items: ids.map(place),
  path: [],
  next_cursor
});

test('more of a long list is added to it, and a failure takes nothing away', async () => {
  const hierarchy = new PropertyHierarchy('p');
  // The first part leads to "next". `loadMore` sends that cursor back, gets "b" and puts it behind
  // "a".
  service.answerTo(getEntityTree, ({ query }) => (query.cursor ? part(['b'], '') : part(['a'], 'next')));
  await hierarchy.open('mill');
  await hierarchy.loadMore();
  expect(idsOf(hierarchy)).toEqual(['a', 'b']);

  service.answerTo(getEntityTree, () => Promise.reject(new Error('down')));
  // A refresh asks from the start again. Its failure sets only the error, so both loaded items
  // stay.
  await hierarchy.refresh();
  expect([idsOf(hierarchy), hierarchy.error]).toEqual([['a', 'b'], 'assetAssurance.errors.unavailable']);
});

test('a late answer never stands under the name of another place', async () => {
  const hierarchy = new PropertyHierarchy('p');
  const slow = late();
  service.answerTo(getEntityDossier, ({ params }) => ({ entity: place(params.entityId) }));
  service.answerTo(getEntityTree, () => slow.answer);
  const first = hierarchy.open('mill');
  service.answerTo(listEntities, () => ({ items: [place('mill'), place('hall')], next_cursor: '' }));
  // Opening the top aborts the request for the mill, which is still waiting, and clears the
  // dossier. With no place opened, no new dossier is asked for.
  await hierarchy.open('');
  slow.arrive(part(['a']));
  // Waiting for the first call gives the late answer its chance to overwrite the list before the
  // result is looked at.
  await first;
  expect([hierarchy.shownId, idsOf(hierarchy), hierarchy.dossier]).toEqual(['', ['mill', 'hall'], undefined]);
});
