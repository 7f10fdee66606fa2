import Type, { type Static, type TSchema } from 'typebox';
import { numberingTypes } from '#domain/invoice-types.ts';
import type { NumberingSettings } from '#domain/numbering.ts';
import { company, endpoint } from './endpoint.ts';
import { Day } from './shapes.ts';

export const StoredNumbering = Type.Object({
  pattern: Type.Array(
    Type.Union([
      Type.Object({ id: Type.Enum(['prefix', 'number', 'year', 'month']) }),
      Type.Object({ value: Type.String({ maxLength: 20 }) })
    ]),
    { maxItems: 20 }
  ),
  digits: Type.Enum([0, 2, 3, 4, 5]),
  first_number: Type.Integer({ minimum: 1, maximum: 999_999_999 }),
  restarts_yearly: Type.Boolean(),
  prefixes: Type.Partial(Type.Record(Type.Enum([...numberingTypes]), Type.String({ maxLength: 20 }))),
  version: Type.Integer()
} satisfies Record<keyof NumberingSettings | 'version', TSchema>);
export type StoredNumbering = Static<typeof StoredNumbering>;

export const getNumbering = endpoint('GET', '/company/:companyId/numbering', {
  access: company.settings(),
  answer: StoredNumbering
});

/** A pattern without its counter is refused (422, COUNTER_MISSING). */
export const changeNumbering = endpoint('PUT', '/company/:companyId/numbering', {
  access: company.settings('settings-access'),
  body: StoredNumbering,
  answer: StoredNumbering
});

const { version: _version, ...Settings } = StoredNumbering.properties;

/** What each type of document would get next with these settings, before they are saved; refused like saving them. */
export const previewNumbering = endpoint('POST', '/company/:companyId/numbering/preview', {
  access: company.settings('settings-access'),
  reads: true,
  audit: false,
  body: Type.Object(Settings),
  answer: Type.Array(
    Type.Object({
      type: Type.Enum([...numberingTypes]),
      next_invoice_number: Type.String(),
      /** The type has numbers already, and its count wouldn't go on from them. */
      begins_anew: Type.Boolean()
    })
  )
});

/** The number that an invoice of this type and day would get now. It is given for good only when the invoice is created. */
export const previewNextNumber = endpoint('POST', '/company/:companyId/next-invoice-number', {
  access: company.invoices(),
  reads: true,
  audit: false,
  body: Type.Object({ type: Type.Enum([...numberingTypes]), day: Type.Optional(Day) }),
  answer: Type.Object({ next_invoice_number: Type.String() })
});
