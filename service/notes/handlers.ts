import { v7 as newId } from 'uuid';
import { createNote, deleteNote, listNotes, updateNote, type Note, type NoteForm } from '#contract/notes.ts';
import { personSql } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { addQuickAction } from '../workspace/quick-actions.ts';
import './tables.ts';

const notesSql = `
  SELECT notes.id, title, text, color, ${personSql()} AS author_name,
    notes.created_at, updated_at, version
  FROM notes LEFT JOIN users ON users.id = author_id WHERE company_id = :companyId`;

handle(listNotes, ({ db, company }) =>
  db.all<Note>(`${notesSql} ORDER BY updated_at DESC, notes.id DESC`, { companyId: company.id })
);

handle(createNote, ({ db, company, user, body, now }) => {
  const id = newId();
  const record = { id, company_id: company.id, author_id: user.id, created_at: now, updated_at: now };
  db.insert('notes', { ...record, ...fieldsOf(body) });
  return findNote(db, company.id, id);
});

handle(updateNote, ({ db, company, params, body, now }) => {
  const note = findNote(db, company.id, params.noteId);
  db.updateVersion('notes', note.id, body.version ?? note.version, { ...fieldsOf(body), updated_at: now });
  return findNote(db, company.id, note.id);
});

handle(deleteNote, ({ db, company, params }) => {
  const deleted = db.run('DELETE FROM notes WHERE id = :id AND company_id = :companyId', {
    id: params.noteId,
    companyId: company.id
  });
  if (!deleted) throw notFound('This note');
});

addQuickAction({ id: 'notes', membersOnly: true });

const fieldsOf = ({ title, text, color }: NoteForm) => ({ title, text, color });

function findNote(db: Database, companyId: string, id: string) {
  const note = db.one<Note>(`${notesSql} AND notes.id = :id`, { companyId, id });
  if (!note) throw notFound('This note');
  return note;
}
