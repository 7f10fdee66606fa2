import { Refusal } from '../core/refusal.ts';
import { findTarget, type Visit } from '../drive/nodes.ts';
import { ensureFolders, uploadInto } from '../drive/tree.ts';
import { listWorkspaces } from '../drive/workspaces.ts';

const folderName = 'Za knjigovođu';

type File = { name: string; type: string; hash: string; size: number };

/** Files that come by hand or by mail lie in a folder of their own, where everybody finds them again. */
export function fileForAccountant(visit: Visit, companyId: string, { name, type, ...content }: File) {
  const drive = listWorkspaces(visit.db, companyId).find(({ is_system: isSystem }) => !isSystem);
  if (!drive) throw new Refusal(409, 'DRIVE_MISSING', 'The company has no drive');
  const folder = ensureFolders(visit, findTarget(visit, drive.root_id), folderName);
  return uploadInto(visit, folder, { name, type }, content);
}
