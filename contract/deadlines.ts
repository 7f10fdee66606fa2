import Type, { type Static } from 'typebox';
import { company, endpoint } from './endpoint.ts';
import { Day, Id, nullable } from './shapes.ts';

const mayArchive = company.archive('archive-document');

export const deadlineStates = ['open', 'completed', 'dismissed'] as const;
const State = Type.Enum([...deadlineStates]);
export type DeadlineState = Static<typeof State>;

/** So many days before its date people can be reminded of a deadline. */
export const reminderDays = [30, 14, 7, 3, 1, 0] as const;
const Reminders = Type.Array(Type.Enum([...reminderDays]), { maxItems: reminderDays.length });

/** A date that a document of the company sets. */
export const DocumentDeadline = Type.Object({
  id: Id,
  /** What must be done by then: an entry of the registry book says it itself. */
  kind: Type.Enum(['registry', 'payment', 'expiry']),
  title: Type.String(),
  date: Day,
  state: State,
  /** The file of the drive in which it was read, or that the entry is about. */
  node_id: nullable(Id),
  node_name: Type.Optional(Type.String()),
  /** The archived document whose file it is. */
  document_id: nullable(Id),
  /** Its entry in the registry book: the year, and the number as people write it. */
  registry_year: nullable(Type.Integer()),
  registry_number: Type.String(),
  /** Days before the date, the longest first. */
  reminders: Reminders
});
export type DocumentDeadline = Static<typeof DocumentDeadline>;

/** Open ones begin with the nearest, the others with the latest. */
export const listDeadlines = endpoint('GET', '/company/:companyId/deadlines', {
  access: mayArchive,
  query: Type.Object({
    state: Type.Optional(State),
    /** Where the next part begins, as the part before has said. */
    from: Type.Optional(Type.String({ pattern: '^\\d{1,9}$' }))
  }),
  answer: Type.Object({ deadlines: Type.Array(DocumentDeadline), next: nullable(Type.String()) })
});

/** An entry of the registry book is resolved with its deadline. */
export const setDeadlineState = endpoint('PUT', '/company/:companyId/deadlines/:deadlineId/state', {
  access: mayArchive,
  body: Type.Object({ state: State }),
  answer: DocumentDeadline
});
export const setDeadlineReminders = endpoint('PUT', '/company/:companyId/deadlines/:deadlineId/reminders', {
  access: mayArchive,
  /** `known` are those that the caller has seen: what a colleague has changed since then stays. */
  body: Type.Object({ reminders: Reminders, known: Type.Optional(Reminders) }),
  answer: DocumentDeadline
});
