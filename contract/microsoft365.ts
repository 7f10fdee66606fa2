import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, Name, nullable, OperationId } from './shapes.ts';

// ---- Which people the company has at Microsoft, and what they may do here

export const Microsoft365IdentitySettings = Type.Object({
  /** The id of the company's directory; empty where it has none. */
  tenant_id: Type.String(),
  /** An organisation says something here once an administrator has signed in with his account there. */
  tenant_confirmed: Type.Boolean(),
  display_name: Type.String(),
  /** From the name of a role there to the id of a role here. */
  role_mappings: Type.Record(Type.String(), Type.String()),
  /** Whether people can sign in here with Microsoft at all. */
  can_sign_in: Type.Boolean(),
  version: Type.Integer()
});
export type Microsoft365IdentitySettings = Static<typeof Microsoft365IdentitySettings>;

const identityAnswer = Type.Object({ settings: Microsoft365IdentitySettings });

export const getMicrosoft365Identity = endpoint('GET', '/company/:companyId/microsoft365/settings', {
  access: company('*'),
  answer: identityAnswer
});

/**
 * New roles reach at once whom they concern. 400 TENANT_INVALID, 404 for a role that the company hasn't, 409
 * LAST_ADMINISTRATOR.
 */
export const saveMicrosoft365Identity = endpoint('PUT', '/company/:companyId/microsoft365/settings', {
  access: company('*'),
  body: Type.Object({
    tenant_id: Type.String({ maxLength: 100 }),
    display_name: Name({ maxLength: 200 }),
    role_mappings: Type.Record(Type.String({ minLength: 1, maxLength: 200 }), Id, { maxProperties: 200 }),
    version: Type.Integer()
  }),
  answer: identityAnswer
});

// ---- Teams

/** What a channel can be told. */
export const teamsEvents = [
  'invoice_received',
  'invoice_approved',
  'invoice_rejected',
  'payable_submitted',
  'despatch_received',
  'receipt_received',
  'share_received',
  'member_joined'
] as const;
export type TeamsEvent = (typeof teamsEvents)[number];

/** Why a post didn't reach its channel; "refused" where Teams has answered so. */
export const teamsFaults = ['timeout', 'refused_address', 'unreachable', 'refused'] as const;
export type TeamsFault = (typeof teamsFaults)[number];

export const TeamsNotificationSettings = Type.Object({
  enabled: Type.Boolean(),
  /** The address itself is a secret, so nobody hears it again. */
  has_workflow_url: Type.Boolean(),
  event_types: Type.Array(Type.Enum([...teamsEvents])),
  last_sent_at: nullable(Instant),
  /** Since the last post that arrived. */
  fault: nullable(Type.Enum([...teamsFaults])),
  version: Type.Integer()
});
export type TeamsNotificationSettings = Static<typeof TeamsNotificationSettings>;

const teamsAnswer = Type.Object({ settings: TeamsNotificationSettings });

export const getTeamsNotifications = endpoint('GET', '/company/:companyId/microsoft365/teams', {
  access: company('*'),
  answer: teamsAnswer
});

/** 400 TEAMS_ADDRESS_REQUIRED, TEAMS_ADDRESS_INVALID, or TEAMS_ADDRESS_REFUSED for one inside this network. */
export const saveTeamsNotifications = endpoint('PUT', '/company/:companyId/microsoft365/teams', {
  access: company('*'),
  body: Type.Object({
    enabled: Type.Boolean(),
    /** Empty leaves the known one. */
    workflow_url: Type.String({ maxLength: 4000 }),
    event_types: Type.Array(Type.Enum([...teamsEvents]), { maxItems: teamsEvents.length }),
    version: Type.Integer()
  }),
  answer: teamsAnswer
});

/** Posts to the saved address, also while the rest is switched off. The settings say whether it has arrived. */
export const testTeamsNotifications = endpoint('POST', '/company/:companyId/microsoft365/teams/test', {
  access: company('*'),
  answer: teamsAnswer
});

// ---- SCIM, by which the directory itself brings people and takes them away

export const ScimSettings = Type.Object({
  enabled: Type.Boolean(),
  /** Whether there is a token. */
  configured: Type.Boolean(),
  /** When the directory has called last. */
  last_used_at: nullable(Instant),
  /** How many people it looks after here. */
  people: Type.Integer()
});
export type ScimSettings = Static<typeof ScimSettings>;

const scimAnswer = Type.Object({ settings: ScimSettings });

export const getScimSettings = endpoint('GET', '/company/:companyId/microsoft365/scim', {
  access: company('*'),
  answer: scimAnswer
});

export const saveScimSettings = endpoint('PUT', '/company/:companyId/microsoft365/scim', {
  access: company('*'),
  body: Type.Object({ enabled: Type.Boolean() }),
  answer: scimAnswer
});

/** The one before ends with it. Nobody hears the new one a second time. */
export const createScimToken = endpoint('POST', '/company/:companyId/microsoft365/scim/token', {
  access: company('*'),
  isRepeatable: true,
  answer: Type.Object({ settings: ScimSettings, token: Type.String() })
});

/** Below the service's base. What is asked there, and how, RFC 7644 says. */
export const scimPath = '/scim/v2';

// ---- Files on OneDrive and SharePoint

export const MicrosoftFilesConnection = Type.Object({
  id: Id,
  /** The address of the connected account. */
  google_email: Type.String(),
  /** Who has connected it; may be empty. */
  owner_name: Type.String(),
  /** Microsoft no longer lets it in, until somebody connects it again. */
  is_signed_out: Type.Boolean()
});
export type MicrosoftFilesConnection = Static<typeof MicrosoftFilesConnection>;

export const listMicrosoftFilesConnections = endpoint('GET', '/oauth/microsoft/files/connections', {
  access: company('*'),
  answer: Type.Object({ connections: Type.Array(MicrosoftFilesConnection) })
});

/** Where the user lets us read his files. Microsoft brings `state` back, together with a code. */
export const authorizeMicrosoftFiles = endpoint('GET', '/oauth/microsoft/files/authorize', {
  access: company('*'),
  query: Type.Object({ state: Type.String({ maxLength: 500 }) }),
  answer: Type.Object({ url: Type.String() })
});

export const connectMicrosoftFiles = endpoint('POST', '/oauth/microsoft/files/authorize', {
  access: company('*'),
  body: Type.Object({
    // Microsoft's codes are longer than others'.
    code: Type.String({ minLength: 1, maxLength: 8000 }),
    state: Type.String({ maxLength: 500 })
  }),
  answer: MicrosoftFilesConnection
});

export const disconnectMicrosoftFiles = endpoint(
  'DELETE',
  '/oauth/microsoft/files/connections/:microsoftConnectionId',
  { access: company('*'), answer: Nothing }
);

/** Ids of Microsoft's own are long. */
const OutsideId = Type.String({ minLength: 1, maxLength: 1000 });

/** A drive, or a document library of a site. */
export const MicrosoftDrive = Type.Object({
  id: Type.String(),
  name: Type.String(),
  driveType: Type.String()
});
export type MicrosoftDrive = Static<typeof MicrosoftDrive>;

/** Those of the account itself, or of a site. */
export const listMicrosoftDrives = endpoint(
  'GET',
  '/oauth/microsoft/files/connections/:microsoftConnectionId/drives',
  {
    access: company('*'),
    query: Type.Object({ site_id: Type.Optional(OutsideId) }),
    answer: Type.Object({ drives: Type.Array(MicrosoftDrive) })
  }
);

export const MicrosoftSite = Type.Object({ id: Type.String(), name: Type.String(), web_url: Type.String() });
export type MicrosoftSite = Static<typeof MicrosoftSite>;

export const findMicrosoftSites = endpoint(
  'GET',
  '/oauth/microsoft/files/connections/:microsoftConnectionId/sites',
  {
    access: company('*'),
    query: Type.Object({ q: Type.String({ minLength: 2, maxLength: 200 }) }),
    answer: Type.Object({ sites: Type.Array(MicrosoftSite) })
  }
);

export const MicrosoftItem = Type.Object({
  id: Type.String(),
  name: Type.String(),
  is_folder: Type.Boolean(),
  size: Type.Integer(),
  updated_at: nullable(Instant)
});
export type MicrosoftItem = Static<typeof MicrosoftItem>;

/** A folder's content, in pieces: with `next` the following one is asked for. */
export const listMicrosoftItems = endpoint(
  'GET',
  '/oauth/microsoft/files/connections/:microsoftConnectionId/items',
  {
    access: company('*'),
    query: Type.Object({
      drive_id: OutsideId,
      /** Empty for the root. */
      parent_id: Type.String({ maxLength: 1000 }),
      after: Type.Optional(Type.String({ maxLength: 4000 }))
    }),
    answer: Type.Object({ items: Type.Array(MicrosoftItem), next: nullable(Type.String()) })
  }
);

/** Copies a file into a folder of the drive, beside one that has its name already. 507 STORAGE_FULL. */
export const importMicrosoftFile = endpoint(
  'POST',
  '/oauth/microsoft/files/connections/:microsoftConnectionId/import',
  {
    access: company('*'),
    body: Type.Object({
      drive_id: OutsideId,
      item_id: OutsideId,
      parent_node_id: Id,
      operation_id: Type.Optional(OperationId)
    }),
    answer: Type.Object({ node_id: Id, name: Type.String() })
  }
);
