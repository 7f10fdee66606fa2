/*
 * Declares the requests with which an operator looks after companies, from list and creation to
 * roles, access, usage, maintenance jobs and accountants. Each declaration binds a method and a
 * path to the schemas of what goes in and comes out, and the exported types are derived from those
 * schemas, so a changed field reaches both at once. Requests about one company build on `one`,
 * while access is granted, changed and removed by a pair of ids in the body. Role requests borrow
 * their schemas from people.ts: a change there alters the operator's side too. Jobs are started by
 * one request and followed by another with the same kind.
 */
import Type, { type Static } from 'typebox';
import { ActivityEvent } from './admin-activity.ts';
import { Month } from './admin-usage.ts';
import { moduleNames } from './company.ts';
import { endpoint, Nothing, operator } from './endpoint.ts';
import {
  changeRole,
  changeRoleDrive,
  CompanyUser,
  createRole,
  EndedWays,
  endWaysIn,
  KnownRole,
  listPermissions,
  listRoleDrives,
  listRoles,
  listWaysIn
} from './people.ts';
import { permissionKeys } from './permissions.ts';
import { Id, Instant, Name, nullable, OperationId, PageNumber, RegionName } from './shapes.ts';

/**
 * Every declaration below takes this constant by shorthand, so another value here changes who may
 * call all of them.
 */
const access = operator;

// ---- All companies

export const AdminCompanyRow = Type.Object({
  id: Id,
  name: Type.String(),
  pib: Type.String(),
  city: Type.String(),
  region: RegionName,
  type: Type.String(),
  disabled: Type.Boolean(),
  user_count: Type.Integer(),
  accountant_name: Type.String(),
  last_active_at: nullable(Instant),
  created_at: Instant
});
export type AdminCompanyRow = Static<typeof AdminCompanyRow>;

/**
 * Each name is also a field of AdminCompanyRow, so the list can be ordered only by what a row
 * shows. `as const` keeps the literal names for the type; the spread in the query makes a mutable
 * copy of the readonly tuple.
 */
export const companyOrders = [
  'name',
  'disabled',
  'pib',
  'city',
  'user_count',
  'accountant_name',
  'last_active_at',
  'created_at'
] as const;

/**
 * Every part of the query may be left out, and the schema sets no defaults, so whoever answers has
 * to choose them. `state` is a word where the row has a boolean: leaving it out asks for both
 * kinds. A `per_page` of 0 or 101 is refused. The number of pages follows from `total`: 250
 * companies at 100 a page make three.
 */
export const listAdminCompanies = endpoint('GET', '/admin/companies', {
  access,
  query: Type.Object({
    search: Type.Optional(Type.String({ maxLength: 200 })),
    state: Type.Optional(Type.Enum(['enabled', 'disabled'])),
    order_by: Type.Optional(Type.Enum([...companyOrders])),
    is_descending: Type.Optional(Type.Boolean()),
    page: Type.Optional(PageNumber),
    per_page: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: Type.Object({ items: Type.Array(AdminCompanyRow), total: Type.Integer() })
});

/** Nobody works there yet. 400 INVALID_TAX_IDENTIFIER, 409 COMPANY_IDENTIFIER_CONFLICT. */
export const createAdminCompany = endpoint('POST', '/admin/companies', {
  access,
  body: Type.Object({
    name: Name({ maxLength: 200 }),
    pib: Type.String({ maxLength: 40 }),
    country: Type.String({ maxLength: 2 }),
    city: Name({ maxLength: 120 }),
    /** An accountant firm that keeps its books. */
    knjigovodja_id: nullable(Id),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Type.Object({ id: Id })
});

/**
 * Three answers build on these fields: the detail of a company, the list of accountants and the
 * list of an accountant's clients. In the last one they describe the client, not the accountant,
 * so a field added here must make sense for both.
 */
export const AdminAccountant = Type.Object({ id: Id, name: Type.String(), pib: Type.String() });
export type AdminAccountant = Static<typeof AdminAccountant>;

// ---- One company

const one = '/admin/companies/:companyId';

/**
 * Not an extension of AdminCompanyRow: the counts are in `usage` of the detail answer, and the
 * accountant is given by id instead of name. Reading and creating differ for that id: here it is
 * absent when there is none, while createAdminCompany expects null.
 */
export const AdminCompany = Type.Object({
  id: Id,
  name: Type.String(),
  pib: Type.String(),
  mb: Type.String(),
  address: Type.String(),
  city: Type.String(),
  zip: Type.String(),
  country: Type.String(),
  phone: Type.String(),
  email: Type.String(),
  type: Type.String(),
  region: RegionName,
  disabled: Type.Boolean(),
  /** Absent for a company that keeps its books itself. */
  knjigovodja_id: Type.Optional(Id),
  created_at: Instant,
  last_active_at: nullable(Instant)
});
export type AdminCompany = Static<typeof AdminCompany>;

/**
 * The path also fits "/admin/companies/knjigovodje", which listAccountants uses, so the literal
 * segment has to win over `:companyId`. `sef_in_order` has three outcomes: true, false, and null
 * without a link. Test for null before treating it as a boolean, or a company without a link looks
 * like one whose link is broken.
 */
export const getAdminCompany = endpoint('GET', one, {
  access,
  answer: Type.Object({
    company: AdminCompany,
    knjigovodje: Type.Array(AdminAccountant),
    /** When the company has last taken its data along; null where it never has. */
    last_export_at: nullable(Instant),
    usage: Type.Object({
      users: Type.Integer(),
      invoices: Type.Integer(),
      files: Type.Integer(),
      drive_bytes: Type.Integer(),
      email_bytes: Type.Integer(),
      /** Null without a link to the exchange. */
      sef_in_order: nullable(Type.Boolean())
    })
  })
});
/**
 * Taken from the endpoint's answer, so there is no second schema that could drift from it.
 */
export type AdminCompanyDetail = Static<(typeof getAdminCompany)['answer']>;

/**
 * The request has no body and so can't say which state is wanted; the caller learns the outcome
 * from `disabled` in the answer and should show that instead of its own guess.
 */
export const toggleCompanyDisabled = endpoint('PUT', `${one}/toggle-disable`, {
  access,
  answer: Type.Object({ disabled: Type.Boolean() })
});
export const deleteAdminCompany = endpoint('DELETE', one, { access, answer: Nothing });

/**
 * Stands outside `one` because the regions are the same for all companies. A `code` from here is
 * what changeCompanyRegion takes as `region`; `name` is only for showing.
 */
export const listRegions = endpoint('GET', '/admin/regions', {
  access,
  answer: Type.Object({ items: Type.Array(Type.Object({ code: RegionName, name: Type.String() })) })
});
/** Its records stay as they are. */
export const changeCompanyRegion = endpoint('PUT', `${one}/region`, {
  access,
  body: Type.Object({ region: RegionName }),
  answer: Nothing
});

/**
 * Keys are limited to moduleNames, so a module added there can be listed and switched without a
 * change here.
 */
const Module = Type.Object({ key: Type.Enum([...moduleNames]), enabled: Type.Boolean() });
export const listCompanyModules = endpoint('GET', `${one}/modules`, {
  access,
  answer: Type.Object({ items: Type.Array(Module) })
});
/**
 * Switches one module at a time and names the wanted state, so the same request sent twice asks
 * for the same result. What the list calls `key` is called `module` here.
 */
export const switchCompanyModule = endpoint('PUT', `${one}/modules`, {
  access,
  body: Type.Object({ module: Type.Enum([...moduleNames]), enabled: Type.Boolean() }),
  answer: Nothing
});

/** The same requests as a company's own, for its role manager. */
export const adminRoles = {
  list: endpoint('GET', `${one}/roles`, { access, answer: listRoles.answer }),
  permissions: endpoint('GET', `${one}/permissions`, { access, answer: listPermissions.answer }),
  create: endpoint('POST', `${one}/roles`, { access, body: createRole.body, answer: createRole.answer }),
  change: endpoint('PUT', `${one}/roles/:roleId`, {
    access,
    body: changeRole.body,
    answer: changeRole.answer
  }),
  delete: endpoint('DELETE', `${one}/roles/:roleId`, { access, answer: Nothing }),
  drives: endpoint('GET', `${one}/roles/:roleId/drives`, { access, answer: listRoleDrives.answer }),
  changeDrive: endpoint('PUT', `${one}/roles/:roleId/drives/:workspaceId`, {
    access,
    body: changeRoleDrive.body,
    answer: changeRoleDrive.answer
  }),
  waysIn: endpoint('GET', `${one}/users/ways-in`, {
    access,
    query: listWaysIn.query,
    answer: listWaysIn.answer
  }),
  endWaysIn: endpoint('POST', `${one}/users/ways-in/revoke`, {
    access,
    body: endWaysIn.body,
    answer: Nothing,
    isRepeatable: true
  })
};

/**
 * Takes over all fields of CompanyUser by spreading its properties, then adds the role and where
 * the access comes from. A field of the same name written below the spread would replace the one
 * from CompanyUser. `is_inherited` tells beforehand for whom removeAccess answers
 * INHERITED_ACCESS.
 */
export const CompanyPersonEntry = Type.Object({
  ...CompanyUser.properties,
  role_key: Type.String(),
  role_name: Type.String(),
  /** He comes in through the company's accountant, whose firm leaves as a whole. */
  is_inherited: Type.Boolean()
});
export type CompanyPersonEntry = Static<typeof CompanyPersonEntry>;

export const listCompanyPeople = endpoint('GET', `${one}/people`, {
  access,
  answer: Type.Object({ items: Type.Array(CompanyPersonEntry) })
});

/**
 * Details that a device may not tell are optional, so they are absent and not null; id, platform,
 * `seen_at` and `is_last_here` are required. The device list in admin-users.ts spreads these
 * properties too, so a change here shows in both answers.
 */
export const AdminDeviceRecord = Type.Object({
  id: Id,
  platform: Type.String(),
  device_brand: Type.Optional(Type.String()),
  manufacturer: Type.Optional(Type.String()),
  device_model: Type.Optional(Type.String()),
  platform_version: Type.Optional(Type.String()),
  app_version: Type.Optional(Type.String()),
  cpu_model: Type.Optional(Type.String()),
  cpu_cores: Type.Optional(Type.Integer()),
  screen_width: Type.Optional(Type.Integer()),
  screen_height: Type.Optional(Type.Integer()),
  seen_at: Instant,
  /** The one from which he was here last. */
  is_last_here: Type.Boolean()
});
export type AdminDeviceRecord = Static<typeof AdminDeviceRecord>;

/**
 * Grouped by person: somebody with three devices is one item with three entries in `devices`. Only
 * his `user_id` is given, so a page that shows names has to get them from another request.
 */
export const listCompanyDevices = endpoint('GET', `${one}/user-devices`, {
  access,
  answer: Type.Object({
    items: Type.Array(
      Type.Object({
        user_id: Id,
        devices: Type.Array(AdminDeviceRecord),
        company_last_access_at: Type.Optional(Instant)
      })
    )
  })
});
/**
 * `[number]` picks the type of a single item out of the answer's array.
 */
export type UserDeviceSummary = Static<(typeof listCompanyDevices)['answer']>['items'][number];

// ---- Access, from a company's page and from a person's

const membership = { user_id: Id, company_id: Id };
/**
 * The limit is the number of known keys, enough to name each of them once; if there were 40, a
 * list of 41 would be refused. Leaving the list out and sending an empty one both pass, and they
 * reach the handler as different values.
 */
const permissions = Type.Optional(
  Type.Array(Type.String({ maxLength: 60 }), { maxItems: permissionKeys.length })
);

/** What the role allows counts. 409 ALREADY_MEMBER. */
export const grantAccess = endpoint('POST', '/admin/access', {
  access,
  body: Type.Object({
    ...membership,
    role_id: Id,
    permissions,
    operation_id: Type.Optional(OperationId)
  }),
  answer: Nothing
});
/**
 * `role_id` is required even when only the permissions change. Unlike grantAccess it takes no
 * `operation_id`, but it does take `known_role_id` and the fields of EndedWays, which removeAccess
 * takes as well.
 */
export const changeAccess = endpoint('PUT', '/admin/access', {
  access,
  body: Type.Object({
    ...membership,
    role_id: Id,
    known_role_id: KnownRole,
    permissions,
    ...EndedWays.properties
  }),
  answer: Nothing
});
/** 409 INHERITED_ACCESS, LAST_ADMINISTRATOR. */
export const removeAccess = endpoint('DELETE', '/admin/access', {
  access,
  body: Type.Object({ ...membership, ...EndedWays.properties }),
  answer: Nothing
});

// ---- What it uses

export const CompanyMonthUsage = Type.Object({
  month: Month,
  drive_bytes: nullable(Type.Integer()),
  email_bytes: nullable(Type.Integer()),
  signatures: Type.Integer(),
  ocr_pages: Type.Integer(),
  ocr_documents: Type.Integer(),
  ai_calls: Type.Integer()
});
export type CompanyMonthUsage = Static<typeof CompanyMonthUsage>;

/** The oldest month first. */
export const getCompanyUsage = endpoint('GET', `${one}/usage`, {
  access,
  answer: Type.Object({ months: Type.Array(CompanyMonthUsage) })
});

/**
 * The month must be given here, in the form "2026-06"; the usage lists over all companies let it
 * be left out. A day in `series` is only a number, so it means something only together with the
 * month that was asked for.
 */
export const getCompanyAiUsage = endpoint('GET', `${one}/usage/ai`, {
  access,
  query: Type.Object({ month: Month }),
  answer: Type.Object({
    /** By day of the month. */
    series: Type.Array(Type.Object({ day: Type.Integer(), calls: Type.Integer() })),
    recent_calls: Type.Array(Type.Object({ id: Id, at: Instant, user_name: Type.String() }))
  })
});

/**
 * Takes no query, so there is no paging or filtering: the answer is the whole list.
 */
export const getCompanyActivity = endpoint('GET', `${one}/activity`, {
  access,
  answer: Type.Object({ items: Type.Array(ActivityEvent) })
});

// ---- Jobs over its documents

export const maintenanceKinds = ['refiling', 'reindex', 'ocr-retry'] as const;
/**
 * The values that `:kind` takes in the two job paths below.
 */
export type MaintenanceKind = (typeof maintenanceKinds)[number];

/**
 * One schema shared by all counters of a job. It is optional because a job reports only what it
 * counts: an absent counter isn't a zero.
 */
const count = Type.Optional(Type.Integer());
/**
 * Only `done` is certain to be there, so it is what a caller polling getMaintenance should wait
 * for. Check that `total` is there and above zero before working out a share: 40 processed of 160
 * is a quarter. With `errors_truncated` set, the length of `errors` is less than the number of
 * errors.
 */
export const MaintenanceJobProgress = Type.Object({
  done: Type.Boolean(),
  total: count,
  processed: count,
  refiled: count,
  healed: count,
  skipped_no_type: count,
  skipped_fiscal: count,
  errors: Type.Optional(Type.Array(Type.String())),
  errors_truncated: Type.Optional(Type.Boolean()),
  indexed: count,
  failed: count,
  skipped: count,
  requeued: count,
  fatal_error: Type.Optional(Type.String())
});
export type MaintenanceJobProgress = Static<typeof MaintenanceJobProgress>;

/** One at a time: asked again, it answers the one that is under way. */
export const startMaintenance = endpoint('POST', `${one}/jobs/:kind`, {
  access,
  answer: Type.Object({ job_id: Id })
});
/** Of the last job of this kind; nothing where there was none. */
export const getMaintenance = endpoint('GET', `${one}/jobs/:kind`, {
  access,
  answer: Type.Object({ progress: nullable(MaintenanceJobProgress) })
});

// ---- Accountants

export const listAccountants = endpoint('GET', '/admin/companies/knjigovodje', {
  access,
  answer: Type.Object({
    items: Type.Array(Type.Object({ ...AdminAccountant.properties, client_count: Type.Integer() }))
  })
});
/** Makes a company an accountant firm. 409 HAS_ACCOUNTANT. */
export const addAccountantFirm = endpoint('POST', '/admin/companies/knjigovodje', {
  access,
  body: Type.Object({ company_id: Id }),
  answer: Nothing
});
/**
 * Each item is a client company, with `since` for its time with this accountant. A POST to the
 * same path assigns another client.
 */
export const listAccountantClients = endpoint('GET', '/admin/companies/knjigovodje/:accountantId/clients', {
  access,
  answer: Type.Object({ items: Type.Array(Type.Object({ ...AdminAccountant.properties, since: Instant })) })
});
/** A company has one accountant: the one before ends. */
export const assignAccountant = endpoint('POST', '/admin/companies/knjigovodje/:accountantId/clients', {
  access,
  body: Type.Object({ company_id: Id }),
  answer: Nothing
});
/** `companyId` is the client's. */
export const removeCompanyAccountant = endpoint('PUT', '/admin/knjigovodje/:companyId/remove', {
  access,
  answer: Nothing
});
