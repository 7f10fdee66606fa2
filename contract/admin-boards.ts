import Type, { type Static } from 'typebox';
import { endpoint, Nothing, operator } from './endpoint.ts';
import { Id, Instant, nullable, OperationId, seen } from './shapes.ts';

const access = operator;
const Name = Type.String({ minLength: 1, maxLength: 120 });
const operation_id = Type.Optional(OperationId);

/** A board on which operators follow their prospects and customers. */
export const KanbanBoard = Type.Object({
  id: Id,
  name: Type.String(),
  column_count: Type.Integer(),
  card_count: Type.Integer()
});
export type KanbanBoard = Static<typeof KanbanBoard>;

export const listBoards = endpoint('GET', '/admin/boards', {
  access,
  answer: Type.Object({ items: Type.Array(KanbanBoard) })
});
export const createBoard = endpoint('POST', '/admin/boards', {
  access,
  /** Columns are named in the operator's language, which the page knows. */
  body: Type.Object({ name: Name, columns: Type.Array(Name, { maxItems: 10 }), operation_id }),
  answer: Type.Object({ id: Id })
});

// ---- One board

const one = '/admin/boards/:boardId';

const cardFields = {
  title: Type.String({ maxLength: 200 }),
  subject_type: Type.Enum(['company', 'user']),
  /** With one of both the card follows an account; without, it is a lead. */
  linked_company_id: nullable(Id),
  linked_user_id: nullable(Id),
  lead_company_name: Type.String({ maxLength: 200 }),
  lead_email: Type.String({ maxLength: 200 }),
  lead_phone: Type.String({ maxLength: 60 }),
  lead_pib: Type.String({ maxLength: 40 })
};
export const KanbanCard = Type.Object({
  id: Id,
  ...cardFields,
  linked_company_name: Type.String(),
  linked_company_pib: Type.String(),
  linked_user_name: Type.String(),
  version: Type.Integer(),
  note_count: Type.Integer()
});
export type KanbanCard = Static<typeof KanbanCard>;

/** Cards and columns come in the order in which they are shown. */
export const KanbanColumn = Type.Object({
  id: Id,
  name: Type.String(),
  /** An id of the page's palette. */
  color: Type.String(),
  cards: Type.Array(KanbanCard)
});
export type KanbanColumn = Static<typeof KanbanColumn>;

export const getBoard = endpoint('GET', one, {
  access,
  answer: Type.Object({ id: Id, name: Type.String(), columns: Type.Array(KanbanColumn) })
});

/** With all of its columns, cards and notes. */
export const deleteBoard = endpoint('DELETE', one, { access, answer: Nothing });

const column = { name: Name, color: Type.String({ maxLength: 20 }) };
export const addColumn = endpoint('POST', `${one}/columns`, {
  access,
  body: Type.Object({ ...column, operation_id }),
  answer: Type.Object({ id: Id })
});
export const changeColumn = endpoint('PUT', `${one}/columns/:columnId`, {
  access,
  body: Type.Object(column),
  answer: Nothing
});

export const deleteColumn = endpoint('DELETE', `${one}/columns/:columnId`, { access, answer: Nothing });

/** The one before which it comes; null for the end. */
const before_id = nullable(Id);
export const moveColumn = endpoint('PUT', `${one}/columns/:columnId/place`, {
  access,
  body: Type.Object({ before_id }),
  answer: Nothing
});

export const addCard = endpoint('POST', `${one}/cards`, {
  access,
  body: Type.Object({ ...cardFields, column_id: Id, operation_id }),
  answer: Type.Object({ id: Id })
});
export const changeCard = endpoint('PUT', `${one}/cards/:cardId`, {
  access,
  body: Type.Object({ ...cardFields, ...seen }),
  answer: Nothing
});
export const deleteCard = endpoint('DELETE', `${one}/cards/:cardId`, { access, answer: Nothing });
export const moveCard = endpoint('PUT', `${one}/cards/:cardId/place`, {
  access,
  body: Type.Object({ column_id: Id, before_id }),
  answer: Nothing
});

export const CardNote = Type.Object({
  id: Id,
  text: Type.String(),
  author_name: Type.String(),
  created_at: Instant
});
export type CardNote = Static<typeof CardNote>;

/** What is known of the account that a card follows, and the notes on it, the newest first. */
export const getCardDetail = endpoint('GET', `${one}/cards/:cardId`, {
  access,
  answer: Type.Object({
    linked: nullable(Type.Object({ email: Type.String(), knj_name: Type.String() })),
    /** Null for a lead, and for who was never here. */
    activity: nullable(Type.Object({ days_since_activity: Type.Integer() })),
    notes: Type.Array(CardNote)
  })
});

const text = Type.String({ minLength: 1, maxLength: 4000 });
export const addNote = endpoint('POST', `${one}/cards/:cardId/notes`, {
  access,
  body: Type.Object({ text, operation_id }),
  answer: CardNote
});
export const changeNote = endpoint('PUT', `${one}/cards/:cardId/notes/:noteId`, {
  access,
  body: Type.Object({ text }),
  answer: CardNote
});
