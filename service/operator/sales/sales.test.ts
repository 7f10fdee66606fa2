import { expect, test } from 'vitest';
import {
  addCard,
  addNote,
  changeCard,
  changeNote,
  createBoard,
  deleteBoard,
  deleteCard,
  deleteColumn,
  getBoard,
  getCardDetail,
  moveCard,
  moveColumn
} from '#contract/admin-boards.ts';
import { deleteAdminCompany } from '#contract/admin-companies.ts';
import { useService } from '../../core/service.double.ts';

const { person, companyId } = useService();

const lead = {
  ...{ subject_type: 'company' as const, linked_company_id: null, linked_user_id: null },
  ...{ lead_company_name: '', lead_email: '', lead_phone: '', lead_pib: '' }
};

test('cards and columns stand where they were put, and a card outlives the company that it follows', async () => {
  const { call } = await person('operator', 'Sava');
  const { id: boardId } = await call(createBoard, {
    body: { name: ' Proleće ', columns: ['Novi', 'Kupci'] }
  });
  const params = { boardId };
  const board = async () => {
    const { name, columns } = await call(getBoard, { params });
    return [name, ...columns.map((column) => [column.name, ...column.cards.map(({ title }) => title)])];
  };
  const [first, last] = (await call(getBoard, { params })).columns.map(({ id }) => id);
  const ids: string[] = [];
  for (const title of ['A', 'B', 'C'])
    ids.push((await call(addCard, { params, body: { ...lead, title, column_id: first! } })).id);
  const move = (cardId: string, column_id: string, before_id: string | null) =>
    call(moveCard, { params: { boardId, cardId }, body: { column_id, before_id } });
  await move(ids[2]!, first!, ids[0]!);
  await move(ids[1]!, last!, null);
  await move(ids[0]!, last!, ids[1]!);
  await call(moveColumn, { params: { boardId, columnId: last! }, body: { before_id: first! } });
  expect(await board()).toEqual(['Proleće', ['Kupci', 'A', 'B'], ['Novi', 'C']]);

  const company = { ...lead, title: 'Triglav', linked_company_id: companyId('Triglav'), column_id: first! };
  const { id: cardId } = await call(addCard, { params, body: company });
  const note = await call(addNote, { params: { boardId, cardId }, body: { text: 'Zvati u petak' } });
  await call(changeNote, { params: { boardId, cardId, noteId: note.id }, body: { text: 'Zvati u sredu' } });
  await call(deleteAdminCompany, { params: { companyId: companyId('Triglav') } });
  const { columns } = await call(getBoard, { params });
  expect(columns[1]!.cards.at(-1)).toMatchObject({
    ...{ linked_company_id: null, lead_company_name: 'Triglav Oprema d.o.o.', note_count: 1 }
  });
  expect(await call(getCardDetail, { params: { boardId, cardId } })).toMatchObject({
    ...{ linked: null, activity: null },
    notes: [{ text: 'Zvati u sredu', author_name: 'Vesna Operator' }]
  });

  const changed = { ...lead, title: 'Triglav, Kranj' };
  const change = (version: number) =>
    call(changeCard, { params: { boardId, cardId }, body: { ...changed, version } });
  await change(1);
  expect(await change(1)).toMatchObject({ code: 'VERSION_CONFLICT' });

  await call(deleteCard, { params: { boardId, cardId } });
  await call(deleteColumn, { params: { boardId, columnId: last! } });
  expect(await board()).toEqual(['Proleće', ['Novi', 'C']]);

  const { call: milica } = await person('milica.saric', 'Sava');
  expect(await milica(getBoard, { params })).toMatchObject({ code: 'FORBIDDEN' });
  await call(deleteBoard, { params });
  expect(await call(getBoard, { params })).toMatchObject({ code: 'NOT_FOUND' });
});
