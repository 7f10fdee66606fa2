import Type, { type Static } from 'typebox';
import { retentionKinds } from '#domain/retention.ts';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Day, Id, nullable, OperationId, seen, Written } from './shapes.ts';

const Name = Type.String({ pattern: '\\S', maxLength: 300 });
const Text = Type.String({ maxLength: 500 });
const mayArchive = company.archive('archive-document');
/** These addresses name no company, so it stands in the body. The record itself decides. */
const ofCompany = { company_id: Type.Optional(Id) };

const typeFields = {
  name: Name,
  /** In months; 0 for every kind of retention without a period. */
  saving_duration: Type.Integer({ minimum: 0, maximum: 12_000 }),
  klasifikaciona_oznaka: Text,
  broj_saglasnosti: Text,
  rok_cuvanja_tip: Type.Enum([...retentionKinds]),
  rok_cuvanja_uslov: Text
};

/** A kind of document with the rule that says how long such documents are kept. */
export const DocumentSubgroup = Type.Object({ id: Id, group_id: Id, ...typeFields, version: Type.Integer() });
export type DocumentSubgroup = Static<typeof DocumentSubgroup>;

export const DocumentGroup = Type.Object({
  id: Id,
  name: Type.String(),
  /** The service maintains it: nobody renames it, or adds, edits or moves its types. */
  is_system: Type.Boolean(),
  subgroups: Type.Array(DocumentSubgroup)
});
export type DocumentGroup = Static<typeof DocumentGroup>;

/** Names that belong to system groups. */
export const reservedGroupNames = ['sef', 'biznisoft'];

export const listDocumentGroups = endpoint('GET', '/company/:companyId/document-groups', {
  access: mayArchive,
  answer: Type.Array(DocumentGroup)
});
export const addDocumentGroup = endpoint('POST', '/company/:companyId/document-groups', {
  access: mayArchive,
  body: Type.Object({ name: Name, operation_id: Type.Optional(OperationId) }),
  answer: Type.Object({ id: Id })
});
export const renameDocumentGroup = endpoint('PUT', '/company/document-groups/:groupId', {
  access: mayArchive,
  body: Type.Object({ name: Type.String({ minLength: 3, maxLength: 50, pattern: '\\S' }), ...ofCompany }),
  answer: Nothing
});
export const addDocumentSubgroup = endpoint('POST', '/company/:companyId/document-subgroups', {
  access: mayArchive,
  body: Type.Object({ group_id: Id, ...typeFields, operation_id: Type.Optional(OperationId) }),
  answer: Written
});
export const editDocumentSubgroup = endpoint('PUT', '/company/document-subgroups/:subgroupId', {
  access: mayArchive,
  body: Type.Object({ ...typeFields, ...ofCompany, ...seen }),
  answer: Written
});
export const moveDocumentSubgroup = endpoint('PUT', '/company/document-subgroups/:subgroupId/move', {
  access: mayArchive,
  body: Type.Object({ new_group_id: Id, ...ofCompany }),
  answer: Nothing
});

/** Groups of types that a company can take over, and which of them suit its trade. */
export const DocumentCatalogue = Type.Object({
  groups: Type.Array(Type.Object({ name: Type.String(), subgroups: Type.Array(Type.Object(typeFields)) })),
  templates: Type.Array(
    Type.Object({
      id: Type.Enum(['trade', 'services', 'building', 'transport', 'catering', 'production']),
      /** By the group's name; an empty list stands for all of its types. */
      preselected: Type.Record(Type.String(), Type.Array(Type.String()))
    })
  )
});
export type DocumentCatalogue = Static<typeof DocumentCatalogue>;

export const getDocumentCatalogue = endpoint('GET', '/company/:companyId/document-groups/catalogue', {
  access: mayArchive,
  answer: DocumentCatalogue
});
/** A type that the company has already only gets the code that it lacks. */
export const importDocumentTypes = endpoint('POST', '/company/:companyId/document-groups/import', {
  access: mayArchive,
  body: Type.Object({
    types: Type.Array(Type.Object({ group: Name, name: Name }), { minItems: 1, maxItems: 1000 })
  }),
  answer: Nothing
});

/** A shelf, cabinet or box. */
export const StorageUnit = Type.Object({
  id: Id,
  name: Type.String(),
  /** What was archived on paper and lies in it. */
  document_count: Type.Integer(),
  last_added: nullable(Day)
});
export type StorageUnit = Static<typeof StorageUnit>;

/** A place where paper is kept. */
export const StorageLocation = Type.Object({
  id: Id,
  name: Type.String(),
  address: Type.String(),
  storages: Type.Array(StorageUnit),
  version: Type.Integer()
});
export type StorageLocation = Static<typeof StorageLocation>;

const locationForm = { name: Name, address: Text };

export const listStorageLocations = endpoint('GET', '/company/:companyId/storage-locations', {
  access: mayArchive,
  answer: Type.Array(StorageLocation)
});
/** Places refuse a name that another one has, with NAME_TAKEN; units too, within their place. */
export const addStorageLocation = endpoint('POST', '/company/:companyId/storage-locations', {
  access: mayArchive,
  body: Type.Object({ ...locationForm, operation_id: Type.Optional(OperationId) }),
  answer: Written
});
export const editStorageLocation = endpoint('PUT', '/company/:companyId/storage-locations/:locationId', {
  access: mayArchive,
  body: Type.Object({ ...locationForm, ...seen }),
  answer: Written
});
/** Refused with NOT_EMPTY while it has units. */
export const deleteStorageLocation = endpoint('DELETE', '/company/:companyId/storage-locations/:locationId', {
  access: mayArchive,
  answer: Nothing
});
export const addStorageUnit = endpoint('POST', '/company/:companyId/storage-locations/:locationId/units', {
  access: mayArchive,
  body: Type.Object({ name: Name, operation_id: Type.Optional(OperationId) }),
  answer: Type.Object({ id: Id })
});
export const editStorageUnit = endpoint('PUT', '/company/:companyId/storage-units/:unitId', {
  access: mayArchive,
  body: Type.Object({ name: Name }),
  answer: Nothing
});
export const moveStorageUnit = endpoint('PUT', '/company/:companyId/storage-units/:unitId/move', {
  access: mayArchive,
  body: Type.Object({ location_id: Id }),
  answer: Nothing
});
/** Refused with NOT_EMPTY while documents lie in it. */
export const deleteStorageUnit = endpoint('DELETE', '/company/:companyId/storage-units/:unitId', {
  access: mayArchive,
  answer: Nothing
});
