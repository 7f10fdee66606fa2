import Type, { type Static } from 'typebox';
import { anyone, Bytes, company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, MailResults, Name, nullable, OperationId } from './shapes.ts';

const targets = { node_id: Type.Optional(Id), document_id: Type.Optional(Id), invoice_id: Type.Optional(Id) };

const Recipient = Type.Object({
  name: Name({ maxLength: 200 }),
  email: Type.String({ format: 'email', maxLength: 254 })
});
const Recipients = Type.Array(Recipient, { maxItems: 50 });
const Message = Type.String({ maxLength: 2000 });

/** A link by which people without an account reach one file, document or invoice. */
export const ShareLink = Type.Object({
  id: Id,
  /** One of the three is set. */
  node_id: nullable(Id),
  document_id: nullable(Id),
  invoice_id: nullable(Id),
  invoice_artifact: Type.String(),
  name: Type.String(),
  /** What the document itself is called; of several, the first. */
  document_name: Type.String(),
  message: Type.String(),
  allow_download: Type.Boolean(),
  watermark: Type.Boolean(),
  /** False once it is withdrawn, expired or used up, and while its file lies in the trash. */
  is_active: Type.Boolean(),
  has_password: Type.Boolean(),
  expires_at: nullable(Instant),
  max_views: nullable(Type.Integer()),
  views: Type.Integer(),
  /** The public address to hand out. */
  url: Type.String(),
  created_at: Instant,
  created_by_name: Type.String(),
  /** How many people it was sent to by mail. */
  deliveries: Type.Integer()
});
export type ShareLink = Static<typeof ShareLink>;

/** The link, and how it went for each of those who should get it by mail. */
const MailedShareLink = Type.Object({ ...ShareLink.properties, recipients: MailResults });

/** Password, expiry and limit hold from the first moment on: the address is shown only afterwards. */
export const createShareLink = endpoint('POST', '/share/links', {
  access: company(),
  body: Type.Object({
    ...targets,
    invoice_artifact: Type.Optional(Type.String({ maxLength: 40 })),
    allow_download: Type.Boolean(),
    watermark: Type.Boolean(),
    /** In days. */
    expires_in: Type.Integer({ minimum: 1, maximum: 3650 }),
    name: Type.Optional(Name({ maxLength: 255 })),
    password: Type.Optional(Type.String({ minLength: 4, maxLength: 200 })),
    max_views: Type.Optional(Type.Integer({ minimum: 1, maximum: 100_000 })),
    message: Type.Optional(Message),
    /** Those who get the link by mail at once. */
    recipients: Type.Optional(Recipients),
    operation_id: Type.Optional(OperationId)
  }),
  answer: MailedShareLink
});

/** Administrators see the company's links, others their own. The newest first. */
export const listShareLinks = endpoint('GET', '/share/links', {
  access: company(),
  query: Type.Object({
    q: Type.Optional(Type.String({ maxLength: 200 })),
    node_id: Type.Optional(Id),
    page: Type.Optional(Type.Integer({ minimum: 1, maximum: 10_000 })),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: Type.Object({ links: Type.Array(ShareLink), total: Type.Integer() })
});

export const sendShareLink = endpoint('POST', '/share/links/:shareLinkId/send', {
  access: company(),
  body: Type.Object({
    recipients: Recipients,
    message: Type.Optional(Message),
    operation_id: Type.Optional(OperationId)
  }),
  answer: MailedShareLink
});

/** Withdraws it: from then on its address leads nowhere. */
export const withdrawShareLink = endpoint('DELETE', '/share/links/:shareLinkId', {
  access: company(),
  answer: Nothing
});

// ---- What a stranger sees

const ShareId = { secretParams: ['shareId'], audit: false } as const;

export const PublicShare = Type.Object({
  kind: Type.Enum(['file', 'digest', 'backup', 'fiscal_receipt']),
  document_name: Type.String(),
  mime_type: Type.String(),
  size_bytes: Type.Integer(),
  /** The company that shares it. */
  company_name: Type.String(),
  message: Type.String(),
  expires_at: nullable(Instant),
  allow_download: Type.Boolean(),
  /** How the page can show the content in place. */
  preview: Type.Enum(['pdf', 'image', 'unsupported']),
  /** Of a digest: its documents, each with its own content. */
  documents: Type.Array(
    Type.Object({ id: Id, name: Type.String(), mime_type: Type.String(), size_bytes: Type.Integer() })
  ),
  fiscal_receipt: nullable(
    Type.Object({
      number: Type.Optional(Type.String()),
      seller: Type.String(),
      issued_at: Type.String(),
      total: Type.Number(),
      currency: Type.String(),
      items: Type.Array(
        Type.Object({
          name: Type.String(),
          quantity: Type.Number(),
          price: Type.Number(),
          total: Type.Number()
        })
      )
    })
  ),
  backup_meta: nullable(Type.Object({ total_files: Type.Integer(), total_bytes: Type.Integer() }))
});
export type PublicShare = Static<typeof PublicShare>;

/**
 * Without a pass it says nothing but whether a password is needed. 404 SHARE_NOT_FOUND, 410 SHARE_EXPIRED, SHARE_EMPTY where
 * its files were deleted, SHARE_RESTS while the company is disabled.
 */
export const getPublicShare = endpoint('GET', '/share/public/:shareId', {
  access: anyone,
  query: Type.Object({ pass: Type.Optional(Type.String({ maxLength: 200 })) }),
  answer: Type.Object({ has_password: Type.Boolean(), share: nullable(PublicShare) }),
  ...ShareId
});

/**
 * Opens the link, which counts as one view, and gives a pass for its preview and downloads. Links without a password
 * are opened so, too. 403 with WRONG_PASSWORD, 429 with TOO_MANY_TRIES and Retry-After. Whoever brings a pass of his own
 * gets that one, and spends no second view after a lost answer.
 */
export const openPublicShare = endpoint('POST', '/share/public/:shareId/unlock', {
  access: anyone,
  body: Type.Object({
    password: Type.Optional(Type.String({ maxLength: 200 })),
    pass: Type.Optional(Type.String({ minLength: 32, maxLength: 200 }))
  }),
  answer: Type.Object({ pass: Type.String(), pass_expires_at: Instant, share: PublicShare }),
  ...ShareId
});

/** Without `download` the preview, which only PDF files and pictures have. */
export const getPublicContent = endpoint('GET', '/share/public/:shareId/content', {
  access: anyone,
  query: Type.Object({
    pass: Type.String({ maxLength: 200 }),
    download: Type.Optional(Type.Boolean()),
    /** One document of a digest; without it the whole digest comes as a ZIP. */
    document_id: Type.Optional(Id)
  }),
  answer: Bytes,
  ...ShareId
});
