import Type, { type Static } from 'typebox';
import { entityTypes, type EntityType } from '#domain/property-places.ts';
import { company, endpoint } from './endpoint.ts';
import { Day, Id, Instant, Name, nullable, OperationId } from './shapes.ts';

/**
 * Portfolios of properties, and in each a tree of places: buildings, their units, and leases. What follows from their
 * papers stands in the neighbouring files: `assurance-documents.ts`, `assurance-values.ts`, `assurance-issues.ts`,
 * `assurance-rulebooks.ts`, `assurance-settings.ts` and `assurance-imports.ts`.
 */
export const portfolios = '/company/:companyId/asset-assurance/portfolios';
export const portfolio = `${portfolios}/:portfolioId` as const;

/** For reading, also by support staff who were let into the portfolio. */
export const reading = { access: company.portfolio('asset-assurance-read') };
export const managing = { access: company.portfolio('asset-assurance-manage') };
/** What belongs to the company's own people alone. */
export const managers = { access: company('asset-assurance-manage') };

/** The end of a list has no `next_cursor`. */
export const cursorQuery = {
  cursor: Type.Optional(Type.String({ maxLength: 200 })),
  limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 500 }))
};
export const next_cursor = Type.String();

/** A change names the version that the user saw; 409 where somebody has changed it since. */
export const changeOf = { expected_version: Type.Integer(), operation_id: Type.Optional(OperationId) };

export const Portfolio = Type.Object({
  id: Id,
  name: Type.String(),
  country_code: Type.String(),
  base_currency: Type.String(),
  /** Its kinds of documents are in force. */
  is_published: Type.Boolean(),
  building_count: Type.Integer(),
  /** Whether the caller may take lists and reports along. */
  can_export: Type.Boolean(),
  /** Whether he can open its papers in the drive, too; support staff work in the portfolio alone. */
  has_drive: Type.Boolean(),
  /** Whether he may change what is read: whoever may see all that it looks through. */
  can_set_reading: Type.Boolean(),
  created_at: Instant,
  version: Type.Integer()
});
export type Portfolio = Static<typeof Portfolio>;

export const listPortfolios = endpoint('GET', portfolios, {
  ...reading,
  answer: Type.Object({ items: Type.Array(Portfolio) })
});

export const getPortfolio = endpoint('GET', portfolio, { ...reading, answer: Portfolio });

/**
 * Without a folder all of the company's drives are watched, which only administrators choose. 403 FOLDER_REQUIRED.
 * 409 NAME_TAKEN, FOREIGN_FOLDER.
 */
export const createPortfolio = endpoint('POST', portfolios, {
  ...managers,
  body: Type.Object({
    name: Name({ minLength: 1, maxLength: 120 }),
    base_currency: Type.String({ pattern: '^[A-Z]{3}$' }),
    folder_id: nullable(Id),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Portfolio
});

// ---- Places

export { entityTypes, type EntityType };

const address = {
  address_line: Type.String({ maxLength: 200 }),
  postal_code: Type.String({ maxLength: 20 }),
  city: Type.String({ maxLength: 120 }),
  country_code: Type.String({ maxLength: 2 })
};

export const PortfolioEntity = Type.Object({
  id: Id,
  entity_type: Type.Enum([...entityTypes]),
  parent_id: nullable(Id),
  display_name: Type.String(),
  /** By which another system knows it; unique among those that came from there. */
  reference: Type.String(),
  status: Type.Enum(['active', 'archived']),
  /** Land register or cadastre, such as "1482/3, KO Vračar". */
  registry_reference: Type.String(),
  unit_reference: Type.String(),
  /** A word of the user's, such as "Poslovna zgrada". */
  asset_class: Type.String(),
  ...address,
  /** The whole address in one line; a unit's is that of its building. */
  address: Type.String(),
  latitude: nullable(Type.Number()),
  longitude: nullable(Type.Number()),
  valid_from: nullable(Day),
  valid_to: nullable(Day),
  child_count: Type.Integer(),
  version: Type.Integer()
});
export type PortfolioEntity = Static<typeof PortfolioEntity>;

/** All of one type, by name; archived ones last. `reference` finds a single one, by its id or by the other system's. */
export const listEntities = endpoint('GET', `${portfolio}/entities`, {
  ...reading,
  query: Type.Object({
    entity_type: Type.Optional(Type.Enum([...entityTypes])),
    reference: Type.Optional(Type.String({ maxLength: 200 })),
    search: Type.Optional(Type.String({ maxLength: 200 })),
    ...cursorQuery
  }),
  answer: Type.Object({ items: Type.Array(PortfolioEntity), next_cursor })
});

const Step = Type.Object({ id: Id, display_name: Type.String(), entity_type: Type.Enum([...entityTypes]) });

/** What lies directly below a place, and the place itself; without one, the top. `path` are its ancestors, top first. */
export const getEntityTree = endpoint('GET', `${portfolio}/entity-tree`, {
  ...reading,
  query: Type.Object({ parent_id: Type.Optional(Id), ...cursorQuery }),
  answer: Type.Object({
    entity: nullable(PortfolioEntity),
    items: Type.Array(PortfolioEntity),
    path: Type.Array(Step),
    next_cursor
  })
});
export type EntityTreePage = Static<typeof getEntityTree.answer>;

const facts = {
  display_name: Name({ minLength: 1, maxLength: 200 }),
  reference: Type.String({ maxLength: 120 }),
  registry_reference: Type.String({ maxLength: 120 }),
  unit_reference: Type.String({ maxLength: 60 }),
  asset_class: Type.String({ maxLength: 120 }),
  ...address,
  latitude: nullable(Type.Number({ minimum: -90, maximum: 90 })),
  longitude: nullable(Type.Number({ minimum: -180, maximum: 180 })),
  valid_from: nullable(Day),
  valid_to: nullable(Day)
};
export const EntityFacts = Type.Object(facts);
export type EntityFacts = Static<typeof EntityFacts>;

/**
 * Buildings stand at the top, units in buildings or in units, leases in buildings or units: 409 WRONG_PARENT. 409
 * REFERENCE_TAKEN. 409 PARENT_ARCHIVED: nothing in use lies in what isn't, also after moving or bringing back.
 */
export const createEntity = endpoint('POST', `${portfolio}/entities`, {
  ...managing,
  body: Type.Object({
    entity_type: Type.Enum([...entityTypes]),
    parent_id: nullable(Id),
    ...facts,
    operation_id: Type.Optional(OperationId)
  }),
  answer: PortfolioEntity
});

export const updateEntity = endpoint('PUT', `${portfolio}/entities/:entityId`, {
  ...managing,
  body: Type.Object({ ...facts, status: Type.Enum(['active', 'archived']), ...changeOf }),
  answer: PortfolioEntity
});

/** 409 WRONG_PARENT, also for a place below itself. */
export const moveEntity = endpoint('PUT', `${portfolio}/entities/:entityId/parent`, {
  ...managing,
  body: Type.Object({ parent_id: nullable(Id), ...changeOf }),
  answer: PortfolioEntity
});

// ---- Overview

/** How far a place's documents are: "none" without any, "failed" where one can't be read. */
export const reviewStates = ['none', 'reviewed', 'needsReview', 'failed'] as const;
export type ReviewState = (typeof reviewStates)[number];

/** A building as the map shows it, and how far its documents are. */
export const BuildingReadiness = Type.Object({
  id: Id,
  display_name: Type.String(),
  /** In one line. */
  address: Type.String(),
  city: Type.String(),
  country_code: Type.String(),
  latitude: nullable(Type.Number()),
  longitude: nullable(Type.Number()),
  state: Type.Enum([...reviewStates]),
  /** Its documents, and those of its units and leases. */
  total: Type.Integer(),
  processed: Type.Integer(),
  failed: Type.Integer(),
  open_issues: Type.Integer()
});
export type BuildingReadiness = Static<typeof BuildingReadiness>;

export const PortfolioSnapshot = Type.Object({
  buildings: Type.Integer(),
  units: Type.Integer(),
  leases: Type.Integer(),
  /** The counts of the portfolio's navigation. */
  open_issues: Type.Integer(),
  deadlines: Type.Integer(),
  pending_review: Type.Integer(),
  /** When the requirements were last compared with what there is. */
  checked_at: nullable(Instant)
});
export type PortfolioSnapshot = Static<typeof PortfolioSnapshot>;

export const getPortfolioOverview = endpoint('GET', `${portfolio}/overview`, {
  ...reading,
  answer: Type.Object({
    /** All that are in use, by name. */
    building_readiness: Type.Array(BuildingReadiness),
    snapshot: PortfolioSnapshot,
    /** The address of the map's pictures, with {z}, {x} and {y} in it; "" where the service has none. */
    map_tiles: Type.String()
  })
});

/** The figures alone, for the navigation. */
export const getPortfolioSnapshot = endpoint('GET', `${portfolio}/snapshot`, {
  ...reading,
  answer: PortfolioSnapshot
});
