import { drivePermission, type NameConflict } from '#contract/drive.ts';
import { Refusal } from '../core/refusal.ts';
import { showNode, type Found, type NodeRow, type Visit } from './nodes.ts';
import { freeNameIn } from './tree.ts';

const { read, write } = drivePermission;

/** Says who has the name, and what the user can do about it. */
export function refuseConflict(
  visit: Visit,
  folder: Pick<Found, 'row'>,
  name: string,
  namesake: NodeRow,
  resolutions: NameConflict['allowed_resolutions']
): never {
  const mask = visit.viewer.rightsOn(namesake.id)?.mask ?? 0;
  const canOverwrite = Boolean(namesake.is_file && mask & write);
  const conflict: NameConflict = {
    requested_name: name,
    existing_node: mask & read ? showNode(visit, namesake.id) : null,
    suggested_name: freeNameIn(visit.db, namesake.parent_id ?? folder.row.id, name),
    allowed_resolutions: resolutions.filter((resolution) => resolution !== 'overwrite' || canOverwrite),
    content_revision: canOverwrite ? String(namesake.content) : '',
    conflict_revision: String(namesake.revision)
  };
  throw new Refusal(409, 'NAME_TAKEN', `"${name}" already exists in this folder`, { details: conflict });
}
