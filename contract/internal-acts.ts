import Type, { type Static } from 'typebox';
import { Bytes, company, endpoint } from './endpoint.ts';
import { Day, Id, Instant, Name, OperationId } from './shapes.ts';

const archive = company.archive('archive-document');

/** A signed decision that says who signs the company's archive, and with which certificate. */
export const InternalAct = Type.Object({
  id: Id,
  name: Type.String(),
  /** The last day of its certificate. */
  valid_until: Day,
  created_at: Instant,
  content_type: Type.String()
});
export type InternalAct = Static<typeof InternalAct>;

/** The newest first. */
export const listInternalActs = endpoint('GET', '/company/:companyId/interni-aktovi', {
  access: archive,
  answer: Type.Array(InternalAct)
});

const ActNumber = Type.String({ pattern: '\\S', maxLength: 60 });

export const checkActNumber = endpoint('POST', '/company/interni-akt/check-act-number', {
  access: archive,
  body: Type.Object({ company_id: Id, act_number: ActNumber }),
  answer: Type.Object({ exists: Type.Boolean() }),
  reads: true,
  audit: false
});

/**
 * The signed PDF stands in the part "file". Its certificate counts for the archive from now on, so it must have signed
 * the act itself: 422 NOT_SIGNED otherwise. 409 ACT_NUMBER_TAKEN where another act has the number.
 */
export const createInternalAct = endpoint('POST', '/company/:companyId/interni-aktovi', {
  access: archive,
  files: 1,
  body: Type.Object({
    act_number: ActNumber,
    person_name: Name({ pattern: '\\S', maxLength: 200 }),
    person_position: Type.String({ pattern: '\\S', maxLength: 200 }),
    serial_number: Type.String({ minLength: 1, maxLength: 100 }),
    operation_id: Type.Optional(OperationId)
  }),
  answer: InternalAct
});

export const getInternalActPdf = endpoint('GET', '/company/interni-akt/:actId/pdf', {
  access: archive,
  answer: Bytes
});
