import Type, { type Static } from 'typebox';
import { changeOf, entityTypes } from './asset-assurance.ts';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, nullable, OperationId } from './shapes.ts';

/** What must exist for each building, unit or lease. */
export const PortfolioRequirement = Type.Object({
  requirement_type: Type.Enum(['document', 'value']),
  /** The document type and its field, such as "insurance.valid_until"; "" for a document without a date. */
  field_key: Type.String({ maxLength: 160 }),
  data_type: Type.String({ maxLength: 20 }),
  /** The key of the document's type. */
  document_category: Type.String({ maxLength: 80 }),
  document_link_role: Type.String({ maxLength: 40 }),
  label: Type.String({ minLength: 1, maxLength: 200 }),
  entity_types: Type.Array(Type.Enum([...entityTypes]), { minItems: 1, maxItems: entityTypes.length }),
  /** Set where a date that comes near is a deadline: "renewal", "inspection", "expiry". */
  deadline_obligation_type: Type.String({ maxLength: 40 }),
  expiry_warning_days: nullable(Type.Integer({ minimum: 0, maximum: 3650 }))
});
export type PortfolioRequirement = Static<typeof PortfolioRequirement>;

/** One version of a checklist. It holds for all portfolios of its country. */
export const Rulebook = Type.Object({
  id: Id,
  /** The checklist whose version this is. */
  key: Id,
  name: Type.String(),
  country_code: Type.String(),
  /** "retired": an applied version after which another came. */
  status: Type.Enum(['draft', 'active', 'retired']),
  version: Type.Integer(),
  approved_at: nullable(Instant),
  created_at: Instant,
  updated_at: Instant,
  rules: Type.Object({ requirements: Type.Array(PortfolioRequirement) }),
  /** Rises with each save of a draft. */
  revision: Type.Integer()
});
export type Rulebook = Static<typeof Rulebook>;

const rulebooks = '/company/:companyId/asset-assurance/rulebooks';
const deciding = { access: company('asset-assurance-rulebooks-manage') };

export const listRulebooks = endpoint('GET', rulebooks, {
  access: company.portfolio('asset-assurance-read'),
  answer: Type.Object({ items: Type.Array(Rulebook) })
});

/** A checklist has one draft at most: without a key it begins a new one, with one it changes or begins its draft. */
export const saveRulebookDraft = endpoint('POST', rulebooks, {
  ...deciding,
  body: Type.Object({
    key: Type.Optional(Id),
    name: Type.String({ minLength: 1, maxLength: 200 }),
    country_code: Type.String({ pattern: '^[A-Z]{2}$' }),
    requirements: Type.Array(PortfolioRequirement, { minItems: 1, maxItems: 300 }),
    /** Of the draft that the user saw; 0 where there was none. */
    expected_revision: Type.Integer(),
    /** The newest version that the user saw: a draft may have been applied since, or thrown away. */
    seen_id: Type.Optional(Id),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Rulebook
});

/** The draft holds from now on, and all places are compared with it. */
export const applyRulebook = endpoint('POST', `${rulebooks}/:rulebookId/application`, {
  ...deciding,
  body: Type.Object({ expected_revision: Type.Integer(), operation_id: changeOf.operation_id }),
  answer: Rulebook
});

/** Only a draft. */
export const discardRulebook = endpoint('DELETE', `${rulebooks}/:rulebookId`, {
  ...deciding,
  answer: Nothing
});
