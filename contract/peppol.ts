import Type, { type Static } from 'typebox';
import { peppolDocumentStatuses } from '#domain/peppol.ts';
import { Bytes, company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, Money, OperationId, PageNumber } from './shapes.ts';

const Scheme = Type.String({ maxLength: 10 });
const ParticipantId = Type.String({ maxLength: 60 });

export const PeppolStatus = Type.Object({
  /** Everything is empty where the company has none. */
  connection: Type.Object({
    id: Type.String(),
    participant_scheme: Scheme,
    participant_id: ParticipantId,
    status: Type.Enum(['', 'inactive', 'active'])
  }),
  /** Whether this service has an access point, through which alone the network can be reached. */
  provider: Type.Object({ configured: Type.Boolean() })
});
export type PeppolStatus = Static<typeof PeppolStatus>;

const base = '/company/:companyId/peppol';
const access = company('integrations-manage');

export const getPeppolStatus = endpoint('GET', base, { access, answer: PeppolStatus });

const Participant = Type.Object({ scheme: Scheme, id: ParticipantId });

/** The numbers under which the company itself can take part. */
export const listOwnParticipants = endpoint('GET', `${base}/participants`, {
  access,
  answer: Type.Object({ participants: Type.Array(Participant) })
});

/** Another number needs a new activation. 409 PEPPOL_PARTICIPANT_TAKEN: each number belongs to one company. */
export const configurePeppol = endpoint('PUT', `${base}/connection`, {
  access,
  body: Type.Object({ participant_scheme: Scheme, participant_id: ParticipantId }),
  answer: PeppolStatus
});

/** From then on others find the company in the network's directory. */
export const activatePeppol = endpoint('POST', `${base}/connection/activate`, {
  access,
  answer: PeppolStatus
});

/** The company leaves the directory, and its number is free for another access point. Its documents stay. */
export const disconnectPeppol = endpoint('DELETE', `${base}/connection`, { access, answer: Nothing });

/** Why a participant can't be sent an invoice. */
export const recipientReasons = ['recipientUnavailable', 'invoicesUnsupported', 'ownParticipant'] as const;

export const PeppolRecipientCheck = Type.Object({
  can_receive: Type.Boolean(),
  reason: Type.Enum(['', ...recipientReasons]),
  capabilities: Type.Array(Type.Object({ description: Type.String(), process_id: Type.String() }))
});
export type PeppolRecipientCheck = Static<typeof PeppolRecipientCheck>;

export const validateInvoiceRecipient = endpoint('GET', `${base}/recipient`, {
  access,
  query: Type.Object({ scheme: Scheme, id: ParticipantId }),
  answer: PeppolRecipientCheck
});

const document = {
  id: Id,
  direction: Type.Enum(['inbound', 'outbound']),
  /** The number of the invoice. */
  document_reference: Type.String(),
  sender_scheme: Scheme,
  sender_id: ParticipantId,
  receiver_scheme: Scheme,
  receiver_id: ParticipantId,
  /** The other company, by the name in the document. */
  counterparty_name: Type.String(),
  document_date: Type.String(),
  amount: Money,
  currency: Type.String(),
  status: Type.Enum([...peppolDocumentStatuses]),
  /** It has come, and waits among the invoices to be checked and imported. */
  awaits_review: Type.Boolean()
};
export const PeppolDocument = Type.Object(document);
export type PeppolDocument = Static<typeof PeppolDocument>;

export const PeppolDocumentDetail = Type.Object({
  document: Type.Object({
    ...document,
    created_at: Instant,
    /** What the provider or the receiver said last, in their own words. */
    status_message: Type.String(),
    evidence_available: Type.Boolean()
  }),
  processing: Type.Object({
    /** Why it stands still, or is tried again. */
    last_error_code: Type.String(),
    /** What the provider finds wrong in the document, in whatever form it answers. */
    validation_errors: Type.Unknown()
  }),
  /** The newest first. */
  events: Type.Array(
    Type.Object({ at: Instant, status: Type.Enum([...peppolDocumentStatuses]), message: Type.String() })
  )
});
export type PeppolDocumentDetail = Static<typeof PeppolDocumentDetail>;

/** The newest first. */
export const listPeppolDocuments = endpoint('GET', `${base}/documents`, {
  access,
  query: Type.Object({
    page: Type.Optional(PageNumber),
    per_page: Type.Optional(Type.Integer({ minimum: 1, maximum: 200 })),
    /** Words of the number, the other company's name or its identifier. */
    q: Type.Optional(Type.String({ maxLength: 200 })),
    direction: Type.Optional(Type.Enum(['', 'inbound', 'outbound'])),
    status: Type.Optional(Type.Enum(['', ...peppolDocumentStatuses]))
  }),
  answer: Type.Object({ documents: Type.Array(PeppolDocument), total_items: Type.Integer() })
});

export const getPeppolDocument = endpoint('GET', `${base}/documents/:peppolDocumentId`, {
  access,
  answer: PeppolDocumentDetail
});

export const PeppolInvoice = Type.Object({
  id: Id,
  invoice_number: Type.String(),
  client_firm_name: Type.String(),
  client_country: Type.String(),
  client_pib: Type.String(),
  amount: Money,
  currency: Type.String()
});
export type PeppolInvoice = Static<typeof PeppolInvoice>;

/** What can be sent: issued invoices abroad that nobody has, or is about to get; the newest first. */
export const listSendableInvoices = endpoint('GET', `${base}/invoices`, {
  access,
  query: Type.Object({ q: Type.Optional(Type.String({ maxLength: 200 })) }),
  answer: Type.Object({ invoices: Type.Array(PeppolInvoice) })
});

export const PeppolSendRequest = Type.Object({
  invoice_id: Id,
  receiver_scheme: Scheme,
  receiver_id: ParticipantId,
  /** Names the wish to send this invoice to this receiver. Sent again under it, nothing is sent twice. */
  idempotency_key: OperationId
});
export type PeppolSendRequest = Static<typeof PeppolSendRequest>;

/**
 * 409 PEPPOL_NOT_CONFIGURED, 422 PEPPOL_RECIPIENT_UNSUPPORTED, 409 ACTION_NOT_AVAILABLE for an invoice that is no
 * issued foreign one, or is already on its way to this receiver.
 */
export const sendPeppolInvoice = endpoint('POST', `${base}/documents`, {
  access,
  body: PeppolSendRequest,
  answer: PeppolDocument
});

/** Tries again what has failed; 409 ACTION_NOT_AVAILABLE for all else. */
export const retryPeppolDocument = endpoint('POST', `${base}/documents/:peppolDocumentId/retry`, {
  access,
  answer: PeppolDocument
});

/** Asks the access point for news of a sent document. */
export const refreshPeppolDocument = endpoint('POST', `${base}/documents/:peppolDocumentId/refresh`, {
  access,
  audit: false,
  answer: PeppolDocument
});

/** The XML as it was sent or received. */
export const getPeppolContent = endpoint('GET', `${base}/documents/:peppolDocumentId/content`, {
  access,
  answer: Bytes
});

/** The access point's word on the delivery, as JSON. */
export const getPeppolEvidence = endpoint('GET', `${base}/documents/:peppolDocumentId/evidence`, {
  access,
  answer: Bytes
});
