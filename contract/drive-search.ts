import Type, { type Static } from 'typebox';
import { DriveNode } from './drive.ts';
import { FolderActivityRecord } from './drive-access.ts';
import { company, endpoint } from './endpoint.ts';
import { Id, Instant, nullable } from './shapes.ts';

export const documentKinds = [
  'invoice',
  'bill',
  'receipt',
  'contract',
  'offer',
  'proforma',
  'delivery_note',
  'credit_note',
  'debit_note',
  'bank_statement',
  'internal_act',
  'decision',
  'minutes',
  'dunning',
  'certificate',
  'payment_order',
  'tax_return',
  'travel_order',
  'warranty',
  'letter',
  'report',
  'other'
] as const;
export type DocumentKind = (typeof documentKinds)[number];

/** The passage that matched, as it stands in the document; it is text, whatever it looks like. */
const Snippet = Type.Array(Type.Object({ text: Type.String(), is_match: Type.Boolean() }));

const hit = {
  id: Id,
  name: Type.String(),
  parent_id: nullable(Id),
  workspace_id: Id,
  workspace: DriveNode.properties.workspace,
  /** The folders around it that the caller may see, the highest first. */
  folder_names: Type.Array(Type.String()),
  mime_type: Type.String(),
  /** How the caller reaches it: through a drive of the company or a folder of another one. */
  access_scope: Type.Enum(['workspace', 'shared']),
  doc_type: nullable(Type.Enum([...documentKinds])),
  /** Where the text was found; files without pages have none. */
  page: nullable(Type.Integer()),
  amount: nullable(Type.Number()),
  currency: Type.String(),
  invoice_number: Type.String(),
  snippet: Snippet
};

export const DriveSearchHit = Type.Object(hit);
export type DriveSearchHit = Static<typeof DriveSearchHit>;

export const searchDrive = endpoint('GET', '/drive/search', {
  access: company.drive(),
  query: Type.Object({
    q: Type.String({ maxLength: 400 }),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: Type.Object({
    results: Type.Array(DriveSearchHit),
    total: Type.Integer(),
    /** "names" while the text of the company's files isn't read yet. */
    mode: Type.Enum(['content', 'names'])
  })
});

export const AiSearchHit = Type.Object({
  ...hit,
  due_date: Type.String(),
  vendor: Type.String(),
  buyer: Type.String(),
  parties: Type.Array(Type.String()),
  /** Found by what the document is, and not by the words of the question. */
  is_semantic: Type.Boolean()
});
export type AiSearchHit = Static<typeof AiSearchHit>;

export const askDrive = endpoint('POST', '/drive/search/ai', {
  access: company.drive(),
  body: Type.Object({ query: Type.String({ pattern: '\\S', maxLength: 1000 }) }),
  answer: Type.Object({
    results: Type.Array(AiSearchHit),
    total: Type.Integer(),
    parsed: Type.Object({
      /** Conditions joined by " AND ", such as "doc_type = 'invoice' AND amount >= 1000". */
      filter: Type.String(),
      /** A field, with "-" in front for the largest or newest first; empty without an order. */
      sort: Type.String(),
      /** What remained of the question to look for in the text. */
      words: Type.String()
    }),
    /**
     * What was dropped because nothing met it all: fields, or "words" for the words looked for in the text. "payment":
     * asked for, but no document says whether it is paid.
     */
    loosened: Type.Array(Type.String())
  }),
  reads: true,
  audit: false
});

/** What was read out of a document. */
export const DocumentInsights = Type.Object({
  /** "unsupported": a file of this kind holds no text. */
  status: Type.Enum(['ready', 'processing', 'failed', 'unsupported']),
  /** By the fields of the search: doc_type, amount, currency, due_date, vendor … */
  extracted: Type.Record(Type.String(), Type.Unknown()),
  extracted_data: Type.Record(Type.String(), Type.Unknown())
});
export type DocumentInsights = Static<typeof DocumentInsights>;

export const getNodeInsights = endpoint('GET', '/drive/nodes/:nodeId/insights', {
  access: company.drive(),
  answer: DocumentInsights
});

/** What was done to a file, the newest first. */
export const listNodeTimeline = endpoint('GET', '/drive/nodes/:nodeId/timeline', {
  access: company.drive(),
  answer: Type.Object({
    timeline: Type.Array(
      Type.Object({
        id: Id,
        action: FolderActivityRecord.properties.action,
        /** As the file was called then. */
        node_name: Type.String(),
        actor_name: Type.String(),
        created_at: Instant
      })
    )
  })
});

/** Files that seem to belong to the same business, the surest first; `ai_confidence` goes from 0 to 1. */
export const listRelatedNodes = endpoint('GET', '/drive/nodes/:nodeId/related', {
  access: company.drive(),
  answer: Type.Object({
    relationships: Type.Array(Type.Object({ node: DriveNode, ai_confidence: Type.Number() }))
  })
});
