import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, nullable } from './shapes.ts';

export const GoogleDriveConnection = Type.Object({ id: Id, google_email: Type.String() });
export type GoogleDriveConnection = Static<typeof GoogleDriveConnection>;

export const GoogleDriveFolder = Type.Object({
  id: Type.String(),
  name: Type.String(),
  /** The path above it, for folders of equal names. */
  path: Type.String(),
  updated_at: nullable(Instant)
});
export type GoogleDriveFolder = Static<typeof GoogleDriveFolder>;

export const listGoogleConnections = endpoint('GET', '/oauth/google/drive/connections', {
  access: company('*'),
  answer: Type.Array(GoogleDriveConnection)
});

/**
 * The user signs in at `authorization_url`, outside the application, and comes back by a link that carries the request
 * id. 409 GOOGLE_NOT_CONFIGURED where the service has no credentials for Google.
 */
export const startGoogleConnection = endpoint('POST', '/oauth/google/drive/connections', {
  access: company('*'),
  body: Type.Object({
    request_id: Id,
    /** To connect a drive anew whose connection was lost. */
    workspace_id: Type.Optional(Id)
  }),
  answer: Type.Object({ request_id: Id, authorization_url: Type.String() })
});

export const listGoogleFolders = endpoint(
  'GET',
  '/oauth/google/drive/connections/:googleConnectionId/folders',
  {
    access: company('*'),
    answer: Type.Array(GoogleDriveFolder)
  }
);

/** The drive's `sync_status` is "syncing" until it has ended. */
export const syncGoogleWorkspace = endpoint('POST', '/oauth/google/workspaces/:workspaceId/sync', {
  access: company(),
  answer: Nothing
});

/** The files stay, and are no longer brought up to date. */
export const disconnectGoogleWorkspace = endpoint(
  'DELETE',
  '/oauth/google/workspaces/:workspaceId/connection',
  {
    access: company('*'),
    answer: Nothing
  }
);
