import Type, { type Static } from 'typebox';
import { AiSearchHit } from './drive-search.ts';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Invoice, InvoiceSearch, InvoiceSearchResult } from './invoices.ts';
import { permissionKeys } from './permissions.ts';
import { Id, Instant } from './shapes.ts';

// The pages of an accountant firm, over all of its clients. Each client is read with the rights that he has given. For
// companies of another type they answer 403.

export const AccountantClient = Type.Object({
  company_id: Id,
  name: Type.String(),
  pib: Type.String(),
  city: Type.String(),
  region: Type.Enum(['rs', 'eu']),
  /** Received invoices that wait for a decision. */
  pending_invoices: Type.Integer(),
  /** Deadlines of the archive that have passed. */
  overdue_deadlines: Type.Integer(),
  total_invoices: Type.Integer(),
  since: Instant
});
export type AccountantClient = Static<typeof AccountantClient>;

export const getAccountantPortfolio = endpoint('GET', '/knjigovodja/portfolio', {
  access: company(),
  answer: Type.Object({ clients: Type.Array(AccountantClient) })
});

/** The link by which a company makes this firm its accountant. */
export const getAccountantInviteLink = endpoint('GET', '/knjigovodja/invite-link', {
  access: company(),
  answer: Type.Object({ url: Type.String() })
});

/** Ends the firm's work for a client; the client's records stay his. */
export const endAccountantClient = endpoint('DELETE', '/knjigovodja/clients/:clientId', {
  access: company('users-manipulation'),
  answer: Nothing
});

const { company: _other, sales_type: salesType, search, type, status, ...filters } = InvoiceSearch.properties;

export const searchClientInvoices = endpoint('GET', '/knjigovodja/invoices/search', {
  access: company(),
  query: Type.Object({
    sales_type: salesType,
    search,
    type,
    status,
    ...filters,
    /** The name of a client. */
    company: Type.Optional(Type.String({ maxLength: 300 })),
    /** The company on the other side of the invoice. */
    client_company: Type.Optional(Type.String({ maxLength: 300 }))
  }),
  answer: Type.Object({
    type_counts: InvoiceSearchResult.properties.type_counts,
    status_counts: InvoiceSearchResult.properties.status_counts,
    client_companies: InvoiceSearchResult.properties.companies,
    owner_companies: Type.Array(Type.Object({ name: Type.String(), count: Type.Integer() })),
    total_items: Type.Integer(),
    data: Type.Array(
      Type.Object({ ...Invoice.properties, owner_company_id: Id, owner_company: Type.String() })
    )
  })
});

export const searchClientDocuments = endpoint('GET', '/knjigovodja/documents/search', {
  access: company(),
  query: Type.Object({
    q: Type.String({ pattern: '\\S', maxLength: 400 }),
    /** One client alone. */
    client_id: Type.Optional(Id)
  }),
  answer: Type.Object({
    results: Type.Array(
      Type.Object({
        ...AiSearchHit.properties,
        company_id: Id,
        company_name: Type.String(),
        doc_date: Type.String()
      })
    )
  })
});

// ---- The client's side

/** What an invitation of a firm offers, for a signed-in administrator of the company that he chooses. */
export const getAccountantInvitation = endpoint('GET', '/knjigovodja/invitations/:accountantToken', {
  access: company('*'),
  secretParams: ['accountantToken'],
  answer: Type.Object({
    firm_name: Type.String(),
    firm_pib: Type.String(),
    permissions: Type.Array(Type.Enum([...permissionKeys])),
    /** The firm that does it today, and whose access would end. */
    replaces: Type.String()
  })
});

export const acceptAccountantInvitation = endpoint('POST', '/knjigovodja/invitations/:accountantToken', {
  access: company('*'),
  secretParams: ['accountantToken'],
  answer: Nothing
});

/** Ends the access of the company's accountant firm. */
export const endAccountantAccess = endpoint('DELETE', '/company/:companyId/accountant', {
  access: company('users-manipulation'),
  answer: Nothing
});
