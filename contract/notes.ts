import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, OperationId } from './shapes.ts';

const form = {
  title: Type.String({ pattern: '\\S', maxLength: 200 }),
  text: Type.String({ maxLength: 20_000 }),
  color: Type.String({ maxLength: 30 })
};

export const NoteForm = Type.Object(form);
export type NoteForm = Static<typeof NoteForm>;

export const Note = Type.Object({
  ...form,
  id: Id,
  /** Empty when the author's account is gone. */
  author_name: Type.String(),
  created_at: Instant,
  updated_at: Instant,
  version: Type.Integer()
});
export type Note = Static<typeof Note>;

/** The company's notes, the last changed first. */
export const listNotes = endpoint('GET', '/company/:companyId/notes', {
  access: company(),
  answer: Type.Array(Note)
});

export const createNote = endpoint('POST', '/company/:companyId/notes', {
  access: company(),
  body: Type.Object({ ...form, operation_id: Type.Optional(OperationId) }),
  answer: Note
});

export const updateNote = endpoint('PUT', '/company/:companyId/notes/:noteId', {
  access: company(),
  /** With the version that the user saw, a change by somebody else meanwhile is refused. */
  body: Type.Object({ ...form, version: Type.Optional(Type.Integer()) }),
  answer: Note
});

export const deleteNote = endpoint('DELETE', '/company/:companyId/notes/:noteId', {
  access: company(),
  answer: Nothing
});
