/*
 * Declares the requests with which an operator finds, creates, changes and removes people, and
 * sees their reminders, sign-ins and devices. The list yields an id, which goes into the path of
 * the requests on one person; the device lists take it as an optional filter instead. The detail
 * shows which companies he can enter, but that access is changed through the requests in
 * admin-companies.ts. Schemas for input limit the length of free text, while those for answers
 * leave it open.
 */
import Type, { type Static } from 'typebox';
import { AdminDeviceRecord } from './admin-companies.ts';
import { securityActions } from './audit.ts';
import { endpoint, Nothing, operator } from './endpoint.ts';
import { notificationCategories } from '#domain/notification-category.ts';
import { permissionKeys } from './permissions.ts';
import { Id, Instant, Name, nullable, OperationId, PageNumber, RegionName } from './shapes.ts';

/**
 * Shared by all declarations below, so a change here applies to each of them.
 */
const access = operator;

/**
 * Used for the filter, for creation, for changes and for both answers, so a value added here is
 * accepted and returned everywhere at once.
 */
export const userTypes = ['user', 'admin'] as const;

/**
 * Names and email can be null here, while getAdminUser answers plain strings for them; code that
 * handles both must allow for that. `companies_names` is one string to be split: "A|B" gives two
 * names, but splitting an empty string gives one empty name, so check for that first.
 */
const AdminUser = Type.Object({
  id: Id,
  username: Type.String(),
  email: nullable(Type.String()),
  first_name: nullable(Type.String()),
  last_name: nullable(Type.String()),
  user_type: Type.Enum([...userTypes]),
  disabled: Type.Boolean(),
  access_count: Type.Integer(),
  device_count: Type.Integer(),
  /** Reminders and notices that were sent to him. */
  company_reminder_count: Type.Integer(),
  inactivity_nudge_count: Type.Integer(),
  /** Separated by "|". */
  companies_names: Type.String(),
  created_at: nullable(Instant),
  last_seen_at: nullable(Instant),
  last_company_activity_at: nullable(Instant),
  last_device_model: nullable(Type.String()),
  last_device_platform: nullable(Type.String()),
  last_device_seen_at: nullable(Instant)
});

/**
 * "name" is no field of a row, which has `username`, `first_name` and `last_name`, so an order
 * can't simply be used as a row's key. The other entries are fields.
 */
export const userOrders = [
  'name',
  'user_type',
  'access_count',
  'device_count',
  'company_reminder_count',
  'last_seen_at',
  'created_at'
] as const;

/**
 * Filters can be combined: `user_type` "admin" with `state` "disabled" asks for administrators who
 * are shut out. `items` is one page of at most 100, so count people by `total` and not by the
 * length of the list.
 */
export const listAdminUsers = endpoint('GET', '/admin/users', {
  access,
  query: Type.Object({
    search: Type.Optional(Type.String({ maxLength: 200 })),
    user_type: Type.Optional(Type.Enum([...userTypes])),
    state: Type.Optional(Type.Enum(['enabled', 'disabled'])),
    order_by: Type.Optional(Type.Enum([...userOrders])),
    is_descending: Type.Optional(Type.Boolean()),
    page: Type.Optional(PageNumber),
    per_page: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: Type.Object({ items: Type.Array(AdminUser), total: Type.Integer() })
});

/**
 * Sets only an upper limit, so an empty or badly formed value passes the schema. That leaves room
 * for answers such as PASSWORD_TOO_SHORT and EMAIL_INVALID, which tell the operator what is wrong
 * with which field.
 */
const Text = Type.String({ maxLength: 300 });
/**
 * Built by the same helper as a company's name, so what that demands of names holds for people
 * too.
 */
const PersonName = Name({ maxLength: 300 });

/** 409 USERNAME_TAKEN. 400 PASSWORD_TOO_SHORT, PASSWORD_TOO_LONG, USERNAME_INVALID, EMAIL_INVALID. */
export const createAdminUser = endpoint('POST', '/admin/users', {
  access,
  body: Type.Object({
    username: Text,
    email: Text,
    first_name: PersonName,
    last_name: PersonName,
    password: Text,
    user_type: Type.Enum([...userTypes]),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Type.Object({ id: Id })
});

const one = '/admin/users/:userId';

/**
 * `role_id` is a plain string where `company_id` is an Id, so don't count on its having the shape
 * of an id. `permissions` holds known keys only: one that is missing from permissionKeys doesn't
 * fit this answer.
 */
const AdminCompanyAccess = Type.Object({
  company_id: Id,
  company_name: Type.String(),
  company_type: Type.String(),
  is_knjigovodja: Type.Boolean(),
  permissions: Type.Array(Type.Enum([...permissionKeys])),
  role_id: Type.String(),
  role_key: Type.String(),
  role_name: Type.String(),
  /** Through his accountant firm. */
  is_inherited: Type.Boolean(),
  region: RegionName
});

/**
 * The keys of Touch. A name added here becomes an optional field both at the top of the
 * attribution and inside `last_touch`.
 */
export const touchFields = [
  'utm_source',
  'utm_medium',
  'utm_campaign',
  'utm_content',
  'utm_term',
  'campaign_id',
  'adset_id',
  'ad_id',
  'landing_page',
  'referrer',
  'product',
  'source',
  'medium',
  'method',
  'platform'
] as const;
/** What is known of where he came from; a field that nobody has told is left out. */
const Touch = Type.Partial(Type.Record(Type.Enum([...touchFields]), Type.String()));
/**
 * Fields of one touch lie flat at the top, and those of the last one are nested: `utm_source` may
 * be "newsletter" while `last_touch.utm_source` is "search". Nesting ends there, as Touch has no
 * `last_touch` of its own.
 */
export const RegistrationAttribution = Type.Intersect([
  Touch,
  Type.Object({ last_touch: Type.Optional(Touch) })
]);
export type RegistrationAttribution = Static<typeof RegistrationAttribution>;

/**
 * `registration_attribution` is null as a whole when there is none, while single unknown fields
 * within it are left out. Among `phones`, his own numbers stand beside those of companies, and
 * `company_id` is a plain string there, not held to the shape of an id.
 */
export const getAdminUser = endpoint('GET', one, {
  access,
  answer: Type.Object({
    id: Id,
    username: Type.String(),
    email: Type.String(),
    first_name: Type.String(),
    last_name: Type.String(),
    user_type: Type.Enum([...userTypes]),
    disabled: Type.Boolean(),
    created_at: Instant,
    last_seen_at: nullable(Instant),
    /** The last one where a second step is asked for. */
    auth_methods: Type.Array(Type.Enum(['password', 'google', 'microsoft', 'apple', 'two_factor'])),
    registration_attribution: nullable(RegistrationAttribution),
    access: Type.Array(AdminCompanyAccess),
    /** His own, and those of his companies. */
    phones: Type.Array(
      Type.Object({ number: Type.String(), company_id: Type.String(), company_name: Type.String() })
    )
  })
});
export type AdminUserDetail = Static<(typeof getAdminUser)['answer']>;

/** What isn't sent stays as it is. Nobody takes his own rights away: 409 OWN_ACCOUNT. 409 USERNAME_TAKEN. 400 USERNAME_INVALID, EMAIL_INVALID. */
export const updateAdminUser = endpoint('PUT', one, {
  access,
  body: Type.Partial(
    Type.Object({
      username: Text,
      email: Text,
      first_name: PersonName,
      last_name: PersonName,
      user_type: Type.Enum([...userTypes]),
      disabled: Type.Boolean()
    })
  ),
  answer: Nothing
});

/** Ends all his sessions. */
export const resetUserPassword = endpoint('PUT', `${one}/reset-password`, {
  access,
  body: Type.Object({ password: Text }),
  answer: Nothing
});

/** He leaves his companies first: 409 LAST_ADMINISTRATOR names one that he would leave without any. */
export const deleteAdminUser = endpoint('DELETE', one, { access, answer: Nothing });

/**
 * `status`, `push_accepted` and `is_read` are separate facts: a push can be accepted and still be
 * unread. Categories come from the domain's list, so a new one there is allowed here as well.
 */
export const EngagementReminder = Type.Object({
  id: Id,
  /** What it was about, never its words. */
  category: Type.Enum([...notificationCategories]),
  channel: Type.String(),
  status: Type.String(),
  last_error: Type.String(),
  push_accepted: Type.Boolean(),
  is_read: Type.Boolean(),
  company_name: Type.String(),
  sent_at: Instant
});

export type EngagementReminder = Static<typeof EngagementReminder>;

/**
 * Read `action` together with `is_failure`: the same action stands for a success or a refusal
 * depending on it. Neither list is paged.
 */
export const getUserEngagement = endpoint('GET', `${one}/engagement`, {
  access,
  answer: Type.Object({
    reminders: Type.Array(EngagementReminder),
    /** Sign-ins, refused ones too, and changes of how he signs in. */
    activity: Type.Array(
      Type.Object({
        id: Id,
        at: Instant,
        action: Type.Enum([...securityActions]),
        is_failure: Type.Boolean(),
        ip_address: Type.String(),
        user_agent: Type.String()
      })
    )
  })
});

// ---- Devices

/** Without a person these are lists of those who were here last. */
const listed = {
  user_id: Type.Optional(Id),
  page: Type.Optional(PageNumber),
  per_page: Type.Optional(Type.Integer({ minimum: 1, maximum: 200 }))
};

/**
 * `id` is the device's, and `user_id` its owner's, added because a device record doesn't name him.
 * One person with two devices therefore gives two items, and `total` isn't a number of people. A
 * page may hold 200 here, twice as many as in the list of users.
 */
export const listUserDevices = endpoint('GET', '/admin/user-devices', {
  access,
  query: Type.Object(listed),
  answer: Type.Object({
    items: Type.Array(
      Type.Object({
        ...AdminDeviceRecord.properties,
        user_id: Id,
        first_name: Type.String(),
        last_name: Type.String()
      })
    ),
    total: Type.Integer()
  })
});

/** Who works in which companies, and since when he hasn't been there. */
export const listCompanyVisits = endpoint('GET', '/admin/user-devices/company-activity', {
  access,
  query: Type.Object(listed),
  answer: Type.Object({
    items: Type.Array(
      Type.Object({
        id: Id,
        user_id: Id,
        first_name: Type.String(),
        last_name: Type.String(),
        company_id: Id,
        company_name: Type.String(),
        company_pib: Type.String(),
        last_activity_at: Instant,
        active_days: Type.Integer()
      })
    ),
    total: Type.Integer()
  })
});

/**
 * Each is a field of AdminDeviceRecord by which devices are counted.
 */
export const deviceGroups = ['platform', 'app_version', 'manufacturer', 'cpu_cores'] as const;
/**
 * The outer `key` names the field, the inner one a value of it: "cpu_cores" with a bucket of key
 * "8" and count 12. Values are strings even where the device record has a number, so convert them
 * before sorting: as text, "16" comes before "8".
 */
const Buckets = Type.Object({
  key: Type.Enum([...deviceGroups]),
  buckets: Type.Array(Type.Object({ key: Type.String(), count: Type.Integer() }))
});

/**
 * Users and devices are counted apart, since one person may have several devices. The last 7 days
 * lie within the last 30, so the two active counts mustn't be added up. Find a group by its `key`,
 * not by its place: the schema promises neither an order nor that all are there.
 */
export const getDeviceAnalytics = endpoint('GET', '/admin/user-devices/summary', {
  access,
  answer: Type.Object({
    total_users: Type.Integer(),
    total_devices: Type.Integer(),
    desktop_count: Type.Integer(),
    mobile_count: Type.Integer(),
    active_last_7d: Type.Integer(),
    active_last_30d: Type.Integer(),
    groups: Type.Array(Buckets)
  })
});
