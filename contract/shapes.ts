import Type, { type Static, type TSchema, type TStringOptions } from 'typebox';
import { oneLine } from '#domain/one-line.ts';

/** Field forms that records of all families share. */
export const Id = Type.String({ minLength: 1, maxLength: 64 });
/**
 * Names one wish of the user. Sent again, it gets the first answer and does nothing; another wish under the same id is
 * refused with OPERATION_CONFLICT.
 */
export const OperationId = Id;
/** For a record's change. With the version that the user saw, a change by somebody else meanwhile is refused. */
export const seen = { version: Type.Optional(Type.Integer()), operation_id: Type.Optional(OperationId) };
/** Of a record in a list: its long texts were left out, and come once it is opened. */
export const cut = { is_cut: Type.Optional(Type.Boolean()) };
/** Where a record was written, and the version that it has now. */
export const Written = Type.Object({ id: Id, version: Type.Integer() });
/** A calendar day, never a moment: YYYY-MM-DD. */
export const Day = Type.String({ format: 'date' });
/** A moment with its offset, ISO 8601. */
export const Instant = Type.String({ minLength: 20, maxLength: 40 });
/** An exact amount as text, "1248.30": never a binary fraction. */
export const Money = Type.String({ pattern: '^-?\\d{1,15}(\\.\\d{1,6})?$' });
/** What people, companies and things are called. Line breaks go when it is saved: others read it in their mail. */
export const Name = (options: TStringOptions & { maxLength: number }) =>
  Type.Decode(Type.String(options), oneLine);
/** A list's page, from 1. Beyond the limit the database could no longer count the rows before it. */
export const PageNumber = Type.Integer({ minimum: 1, maximum: 1_000_000 });
export const RegionName = Type.Enum(['rs', 'eu']);
export type Region = 'rs' | 'eu';
export const LanguageName = Type.Enum(['sr', 'en', 'de', 'sl']);
export type Language = Static<typeof LanguageName>;

/**
 * What became of a mail to one address. "failed": nobody has it, so it can be sent again. "unknown": the server never said
 * whether it has it.
 */
export const MailStatus = Type.Enum(['sent', 'failed', 'unknown']);
export type MailStatus = Static<typeof MailStatus>;
/** How it went for each of several addresses. */
export const MailResults = Type.Array(Type.Object({ email: Type.String(), email_status: MailStatus }));
export type MailResults = Static<typeof MailResults>;

export const nullable = <Schema extends TSchema>(schema: Schema) => Type.Union([schema, Type.Null()]);
