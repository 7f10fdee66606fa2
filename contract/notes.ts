import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, OperationId, seen } from './shapes.ts';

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
  /** Empty where nobody knows any more who it was. */
  author_name: Type.String(),
  created_at: Instant,
  updated_at: Instant,
  version: Type.Integer()
});
export type Note = Static<typeof Note>;

const colleagues = { ...company(), membersOnly: true } as const;

/** The company's notes, the last changed first. */
export const listNotes = endpoint('GET', '/company/:companyId/notes', {
  access: colleagues,
  answer: Type.Array(Note)
});

export const createNote = endpoint('POST', '/company/:companyId/notes', {
  access: colleagues,
  body: Type.Object({ ...form, operation_id: Type.Optional(OperationId) }),
  answer: Note
});

export const updateNote = endpoint('PUT', '/company/:companyId/notes/:noteId', {
  access: colleagues,
  body: Type.Object({ ...form, ...seen }),
  answer: Note
});

export const deleteNote = endpoint('DELETE', '/company/:companyId/notes/:noteId', {
  access: colleagues,
  answer: Nothing
});
