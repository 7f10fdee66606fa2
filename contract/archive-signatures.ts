import Type, { type Static } from 'typebox';
import { company, endpoint } from './endpoint.ts';
import { Id, nullable } from './shapes.ts';

export const SignatureVerdict = Type.Enum(['TOTAL-PASSED', 'INDETERMINATE', 'TOTAL-FAILED']);

/** A signed PDF, and how long its signatures can still be proved. */
export const ExpiringSignature = Type.Object({
  id: Id,
  /** None for files of the drive that aren't archived. */
  document_id: nullable(Id),
  drive_node_id: nullable(Id),
  name: Type.String(),
  size_bytes: Type.Integer(),
  /** The archived document's type, or the folder of the drive. */
  place: Type.String(),
  signer_name: Type.String(),
  signature_count: Type.Integer(),
  verdict: SignatureVerdict,
  /** Date and time as they stand in the certificate. */
  signature_valid_until: Type.String(),
  timestamp_valid_until: Type.String(),
  /** The file has no time-stamp of its own yet: the date is that of the signer's certificate. */
  timestamp_is_placeholder: Type.Boolean(),
  /** Its time-stamp came when there was nothing left to prove. Only another signature helps. */
  is_stamped_late: Type.Boolean(),
  /** 0 on the last day. */
  days_left: Type.Integer()
});
export type ExpiringSignature = Static<typeof ExpiringSignature>;

/** All that can't be proved for longer than so many days; what lapses first comes first. */
export const listExpiringSignatures = endpoint('GET', '/document/expiring-signatures', {
  access: company.archive('archive-document'),
  query: Type.Object({ days: Type.Optional(Type.Integer({ minimum: 0, maximum: 100_000 })) }),
  answer: Type.Array(ExpiringSignature)
});
