/*
 * Turns the folders and whole drives that somebody chose into access grants. Both are first
 * brought to the same pair of workspace and node, then gathered in a map that drops incomplete
 * pairs and repeated ones.
 */
import type { McpAccessGrant } from '#contract/assistants.ts';
import type { DriveWorkspace } from '#contract/drive.ts';

export type ChosenFolder = { id?: string; workspace_id?: string };
export type ChosenWorkspace = Partial<Pick<DriveWorkspace, 'id' | 'root_node_id'>>;

/** A whole drive is the folder at its top; what was chosen twice counts once. */
export function buildDriveGrants(
  folders: ChosenFolder[],
  workspaces: ChosenWorkspace[],
  canWrite: boolean
): McpAccessGrant[] {
  const places = [
    ...folders.map(({ id, workspace_id }) => ({ workspace_id, node_id: id })),
    ...workspaces.map(({ id, root_node_id }) => ({ workspace_id: id, node_id: root_node_id }))
  ];
  const grants = new Map<string, McpAccessGrant>();
  for (const { workspace_id, node_id } of places) {
    const key = `${workspace_id} ${node_id}`;
    if (!workspace_id || !node_id || grants.has(key)) continue;
    grants.set(key, { workspace_id, node_id, allow_mask: canWrite ? 3 : 1, applies_to_children: true });
  }
  // A map keeps the order of insertion, so folders come before drives.
  return [...grants.values()];
}
