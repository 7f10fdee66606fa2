import { expect, test } from 'vitest';
import { getBoard, moveCard, type KanbanCard } from '#contract/admin-boards.ts';
import { useAnswers } from '#core/answers.double.ts';
import { SalesBoard } from './board.svelte.ts';

const service = useAnswers();

test('a card that is moved stays where it was put, whatever the board is asked meanwhile', async () => {
  const card = { id: 'card' } as KanbanCard;
  let columnId = 'new';
  service.answerTo(getBoard, () => ({
    name: 'Prodaja',
    columns: ['new', 'called'].map((id) => ({ id, cards: id === columnId ? [card] : [] }))
  }));
  const stored = Promise.withResolvers<void>();
  service.answerTo(moveCard, async ({ body }) => {
    await stored.promise;
    columnId = body.column_id;
  });
  const board = new SalesBoard('b');
  await board.load();
  const place = () => board.columns!.find(({ cards }) => cards.length > 0)?.id;

  const before = board.load();
  const moving = board.moveCard(card, 'called');
  await Promise.all([before, board.load()]);
  expect(place()).toBe('called');
  stored.resolve();
  await moving;
  expect(place()).toBe('called');
  expect(service.callsOf(getBoard)).toHaveLength(3);
});
