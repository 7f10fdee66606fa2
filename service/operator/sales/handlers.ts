import { v7 as newId } from 'uuid';
import {
  addCard,
  addColumn,
  addNote,
  changeCard,
  changeColumn,
  changeNote,
  createBoard,
  deleteBoard,
  deleteCard,
  deleteColumn,
  getBoard,
  getCardDetail,
  listBoards,
  moveCard,
  moveColumn,
  type CardNote,
  type KanbanBoard,
  type KanbanCard,
  type KanbanColumn
} from '#contract/admin-boards.ts';
import { nameOf, personSql } from '../../core/access.ts';
import type { Database } from '../../core/database.ts';
import { dayLength } from '../../core/days.ts';
import { handle } from '../../core/handle.ts';
import { notFound, Refusal } from '../../core/refusal.ts';
import './tables.ts';

// ---- Boards

handle(listBoards, ({ db }) => ({
  items: db.all<KanbanBoard>(
    `SELECT id, name, (SELECT count(*) FROM sales_columns WHERE board_id = boards.id) AS column_count,
       (SELECT count(*) FROM sales_cards JOIN sales_columns ON sales_columns.id = column_id
        WHERE board_id = boards.id) AS card_count
     FROM sales_boards boards ORDER BY created_at DESC, id DESC`
  )
}));

/** One after the other, as they lead from a prospect to a customer. */
const firstColors = ['blue', 'orange', 'teal', 'red', 'green'];

handle(createBoard, ({ db, body, now }) => {
  const id = newId();
  db.insert('sales_boards', { id, name: required(body.name), created_at: now });
  for (const [place, name] of body.columns.entries()) {
    const color = firstColors[place % firstColors.length]!;
    db.insert('sales_columns', { id: newId(), board_id: id, name: required(name), color, place });
  }
  return { id };
});

function required(text: string) {
  const name = text.trim();
  if (!name) throw new Refusal(400, 'INVALID_REQUEST', 'A name is missing', { details: { field: 'name' } });
  return name;
}

function findBoard(db: Database, id: string) {
  const board = db.one<{ id: string; name: string }>('SELECT id, name FROM sales_boards WHERE id = :id', {
    id
  });
  if (!board) throw notFound('This board');
  return board;
}

handle(getBoard, ({ db, params }) => {
  const board = findBoard(db, params.boardId);
  const columns = db.all<Omit<KanbanColumn, 'cards'>>(
    'SELECT id, name, color FROM sales_columns WHERE board_id = :id ORDER BY place, id',
    { id: board.id }
  );
  const cards = db.all<KanbanCard & { column_id: string }>(
    `SELECT cards.id, column_id, cards.version, title, subject_type, linked_company_id, linked_user_id,
       lead_company_name, lead_email, lead_phone, lead_pib,
       coalesce(c.name, '') AS linked_company_name, coalesce(c.pib, '') AS linked_company_pib,
       ${personSql('u')} AS linked_user_name,
       (SELECT count(*) FROM sales_notes WHERE card_id = cards.id) AS note_count
     FROM sales_cards cards JOIN sales_columns ON sales_columns.id = column_id
     LEFT JOIN companies c ON c.id = linked_company_id LEFT JOIN users u ON u.id = linked_user_id
     WHERE board_id = :id ORDER BY cards.place, cards.id`,
    { id: board.id }
  );
  const inColumn = Map.groupBy(cards, ({ column_id: id }) => id);
  return {
    ...board,
    columns: columns.map((column) => ({
      ...column,
      cards: (inColumn.get(column.id) ?? []).map(({ column_id: _column, ...card }) => card)
    }))
  };
});

handle(deleteBoard, ({ db, params }) => {
  db.run('DELETE FROM sales_boards WHERE id = :id', { id: findBoard(db, params.boardId).id });
});

// ---- Columns

function requireColumn(db: Database, boardId: string, id: string) {
  const isThere = db.one('SELECT 1 FROM sales_columns WHERE id = :id AND board_id = :boardId', {
    id,
    boardId
  });
  if (!isThere) throw notFound('This column');
}

handle(addColumn, ({ db, params, body }) => {
  const { id: boardId } = findBoard(db, params.boardId);
  const id = newId();
  db.run(
    `INSERT INTO sales_columns (id, board_id, name, color, place)
     SELECT :id, :boardId, :name, :color, coalesce(max(place) + 1, 0) FROM sales_columns WHERE board_id = :boardId`,
    { id, boardId, name: required(body.name), color: body.color }
  );
  return { id };
});

handle(changeColumn, ({ db, params, body }) => {
  requireColumn(db, params.boardId, params.columnId);
  db.update('sales_columns', params.columnId, { name: required(body.name), color: body.color });
});

handle(deleteColumn, ({ db, params: { boardId, columnId } }) => {
  requireColumn(db, boardId, columnId);
  db.run('DELETE FROM sales_columns WHERE id = :columnId', { columnId });
});

handle(moveColumn, ({ db, params, body }) => {
  requireColumn(db, params.boardId, params.columnId);
  const columns = db.all<{ id: string }>(
    'SELECT id FROM sales_columns WHERE board_id = :boardId ORDER BY place, id',
    { boardId: params.boardId }
  );
  for (const [place, id] of placed(columns, params.columnId, body.before_id).entries())
    db.update('sales_columns', id, { place });
});

/** The others in their order, and this one before the one that was named. That one may have gone elsewhere meanwhile. */
function placed(all: { id: string }[], id: string, beforeId: string | null) {
  const others = all.map((other) => other.id).filter((other) => other !== id);
  const place = beforeId === null ? -1 : others.indexOf(beforeId);
  return others.toSpliced(place < 0 ? others.length : place, 0, id);
}

// ---- Cards

type CardRow = {
  id: string;
  version: number;
  linked_company_id: string | null;
  linked_user_id: string | null;
};

function findCard(db: Database, { boardId, cardId }: { boardId: string; cardId: string }) {
  const card = db.one<CardRow>(
    `SELECT sales_cards.id, sales_cards.version, linked_company_id, linked_user_id
     FROM sales_cards JOIN sales_columns ON sales_columns.id = column_id
     WHERE sales_cards.id = :cardId AND board_id = :boardId`,
    { boardId, cardId }
  );
  if (!card) throw notFound('This card');
  return card;
}

type CardFields = Pick<KanbanCard, 'subject_type' | 'linked_company_id' | 'linked_user_id'>;

/** A card follows one account, of the kind that it names. */
function refuseWrongLink(db: Database, card: CardFields) {
  const { subject_type: type, linked_company_id: companyId, linked_user_id: userId } = card;
  if (type === 'company' ? userId : companyId)
    throw new Refusal(400, 'INVALID_REQUEST', 'This card follows another kind of account');
  const isThere =
    (!companyId ||
      db.one('SELECT 1 FROM companies WHERE id = :companyId AND ended_at IS NULL', { companyId })) &&
    (!userId || db.one('SELECT 1 FROM users WHERE id = :userId AND ended_at IS NULL', { userId }));
  if (!isThere) throw notFound('This account');
}

handle(addCard, ({ db, params, body }) => {
  const { operation_id: _operation, column_id: columnId, ...card } = body;
  requireColumn(db, params.boardId, columnId);
  refuseWrongLink(db, card);
  const last = db.one<{ place: number | null }>(
    'SELECT max(place) AS place FROM sales_cards WHERE column_id = :columnId',
    { columnId }
  );
  const id = newId();
  db.insert('sales_cards', { id, column_id: columnId, place: (last?.place ?? -1) + 1, ...card });
  return { id };
});

handle(changeCard, ({ db, params, body }) => {
  const { id, version } = findCard(db, params);
  const { operation_id: _operation, version: seen = version, ...card } = body;
  refuseWrongLink(db, card);
  db.updateVersion('sales_cards', id, seen, card);
});

handle(deleteCard, ({ db, params }) => {
  db.run('DELETE FROM sales_cards WHERE id = :id', { id: findCard(db, params).id });
});

handle(moveCard, ({ db, params, body }) => {
  const card = findCard(db, params);
  requireColumn(db, params.boardId, body.column_id);
  db.update('sales_cards', card.id, { column_id: body.column_id });
  const cards = db.all<{ id: string }>(
    'SELECT id FROM sales_cards WHERE column_id = :columnId ORDER BY place, id',
    { columnId: body.column_id }
  );
  for (const [place, id] of placed(cards, card.id, body.before_id).entries())
    db.update('sales_cards', id, { place });
});

// ---- What is known of it

type Account = { email: string; last_active_at: string | null; knj_name: string };

handle(getCardDetail, ({ db, params, now }) => {
  const { id, linked_company_id: companyId, linked_user_id: userId } = findCard(db, params);
  const account = companyId
    ? db.one<Account>(
        `SELECT email, last_active_at, coalesce((
           SELECT firms.name FROM accountant_clients JOIN companies firms ON firms.id = accountant_id
           WHERE client_id = companies.id AND accountant_clients.ended_at IS NULL
         ), '') AS knj_name FROM companies WHERE id = :companyId`,
        { companyId }
      )
    : db.one<Account>("SELECT email, last_active_at, '' AS knj_name FROM users WHERE id = :userId", {
        userId
      });
  const lastAt = account?.last_active_at;
  return {
    linked: account ? { email: account.email, knj_name: account.knj_name } : null,
    activity: lastAt
      ? { days_since_activity: Math.floor((Date.parse(now) - Date.parse(lastAt)) / dayLength) }
      : null,
    notes: db.all<CardNote>(
      `SELECT ${noteColumns} FROM sales_notes WHERE card_id = :id ORDER BY created_at DESC, id DESC`,
      { id }
    )
  };
});

const noteColumns = 'id, text, author_name, created_at';

handle(addNote, ({ db, caller, params, body, now }) => {
  const card = findCard(db, params);
  const note = { id: newId(), text: required(body.text), author_name: nameOf(caller), created_at: now };
  db.insert('sales_notes', { ...note, card_id: card.id });
  return note;
});

handle(changeNote, ({ db, params, body }) => {
  const card = findCard(db, params);
  const note = db.one<CardNote>(
    `SELECT ${noteColumns} FROM sales_notes WHERE id = :noteId AND card_id = :cardId`,
    { noteId: params.noteId, cardId: card.id }
  );
  if (!note) throw notFound('This note');
  const text = required(body.text);
  db.update('sales_notes', note.id, { text });
  return { ...note, text };
});
