import { syncGoogleWorkspace } from '#contract/drive-google.ts';
import { changeWorkspaceAppearance, createDriveWorkspace, type DriveWorkspace } from '#contract/drive.ts';
import { apiClient } from '#core/http.ts';
import { surely } from './batches.ts';
import type { DriveBrowsing } from './browsing.svelte.ts';

export type Look = { color: string | null; icon: string | null };
export type GoogleWish = { provider?: string; oauthConnectionId?: string; googleDriveRootId?: string };

/** A new drive of the company, which is then shown. */
export async function createWorkspace(
  drive: DriveBrowsing,
  name: string,
  { provider, oauthConnectionId, googleDriveRootId }: GoogleWish = {}
): Promise<DriveWorkspace | null> {
  const trimmed = name.trim();
  if (!trimmed) {
    drive.notices.refuse('create-workspace', 'invalid-name', 'Enter a Drive name');
    return null;
  }
  const isGoogle = provider === 'google_drive';
  const connection = oauthConnectionId?.trim();
  const folder = googleDriveRootId?.trim();
  if (isGoogle && !(connection && folder)) {
    drive.notices.refuse(
      'create-workspace',
      'missing-google-selection',
      'Select a Google Drive folder first'
    );
    return null;
  }
  const google = {
    provider: 'google_drive' as const,
    oauth_connection_id: connection,
    google_drive_root_id: folder
  };
  try {
    const { workspace } = await surely((operation_id) =>
      apiClient.call(createDriveWorkspace, { body: { name: trimmed, operation_id, ...(isGoogle && google) } })
    );
    drive.workspaces = [...drive.workspaces, workspace];
    void drive.watchSync(workspace);
    await drive.selectWorkspace(workspace);
    return workspace;
  } catch (error) {
    drive.notices.fail('create-workspace', error);
    return null;
  }
}

export async function changeWorkspaceLook(drive: DriveBrowsing, workspaceId: string, look: Look) {
  const before = drive.workspaces.find(({ id }) => id === workspaceId.trim());
  if (!before)
    return drive.notices.refuse('workspace-appearance', 'stale-scope', 'This Drive is no longer available');
  drive.changeWorkspace(before.id, { appearance_color: look.color, appearance_icon: look.icon });
  try {
    const { workspace } = await apiClient.call(changeWorkspaceAppearance, {
      params: { workspaceId: before.id },
      body: look
    });
    drive.changeWorkspace(before.id, workspace);
    return { ok: true as const, workspace };
  } catch (error) {
    drive.changeWorkspace(before.id, before);
    drive.notices.fail('workspace-appearance', error);
    return { ok: false as const, error };
  }
}

export async function syncWithGoogle(drive: DriveBrowsing, workspace: DriveWorkspace | null) {
  if (!workspace?.id || workspace.provider !== 'google_drive')
    return drive.notices.refuse(
      'google-sync',
      'not-google-drive',
      'This workspace is not connected to Google Drive'
    );
  try {
    await apiClient.call(syncGoogleWorkspace, { params: { workspaceId: workspace.id } });
    const change = { sync_status: 'syncing', sync_error: null };
    drive.changeWorkspace(workspace.id, change);
    void drive.watchSync({ ...workspace, ...change });
    return { ok: true as const };
  } catch (error) {
    drive.notices.fail('google-sync', error);
    return { ok: false as const, error };
  }
}
