import Type, { type Static } from 'typebox';
import { company, endpoint, signedIn } from './endpoint.ts';
import { Id, OperationId } from './shapes.ts';

/** What an assistant can be allowed to do with the files and portfolios that it reaches. */
export const assistantTools = ['find_files', 'read_file', 'save_file', 'see_portfolios'] as const;
export type AssistantTool = (typeof assistantTools)[number];

/** A folder that an assistant reaches, with all inside it. */
export const McpAccessGrant = Type.Object({
  workspace_id: Id,
  node_id: Id,
  /** 1 to read, 3 to write too. */
  allow_mask: Type.Enum([1, 3]),
  applies_to_children: Type.Literal(true)
});
export type McpAccessGrant = Static<typeof McpAccessGrant>;

/** What of a portfolio it can be shown: buildings and what lies in them, open tasks, and what papers say. */
export const portfolioParts = ['places', 'tasks', 'values'] as const;
export type PortfolioPart = (typeof portfolioParts)[number];
export const AssurancePortfolioGrant = Type.Object({
  portfolio_ids: Type.Array(Id, { maxItems: 200 }),
  parts: Type.Array(Type.Enum([...portfolioParts]), { maxItems: portfolioParts.length })
});
export type AssurancePortfolioGrant = Static<typeof AssurancePortfolioGrant>;

const Redirect = Type.Object({ redirect_to: Type.String() });

/** Holds all that the assistant has asked for. */
const AuthorizationId = Type.String({ minLength: 1, maxLength: 16_000 });

/** An assistant that asks for access. 404 REQUEST_GONE once it was answered, or after ten minutes. */
export const getAuthorization = endpoint('GET', '/oauth/authorization', {
  access: signedIn,
  query: Type.Object({ request: AuthorizationId }),
  answer: Type.Object({
    client_name: Type.String(),
    /** Where its user returns to: all that is known of a program, which names itself as it likes. */
    client_address: Type.String()
  })
});

export const approveAuthorization = endpoint('POST', '/oauth/authorization/approve', {
  access: company(),
  body: Type.Object({
    request: AuthorizationId,
    company_id: Id,
    tools: Type.Array(Type.Enum([...assistantTools]), { minItems: 1, maxItems: assistantTools.length }),
    drive_grants: Type.Array(McpAccessGrant, { maxItems: 200 }),
    portfolios: Type.Optional(AssurancePortfolioGrant),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Redirect
});

export const denyAuthorization = endpoint('POST', '/oauth/authorization/deny', {
  access: signedIn,
  body: Type.Object({ request: AuthorizationId }),
  answer: Redirect
});
