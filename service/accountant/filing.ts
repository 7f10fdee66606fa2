import { Refusal } from '../core/refusal.ts';
import { findTarget, type Visit } from '../drive/nodes.ts';
import { ensureFolders, uploadInto } from '../drive/tree.ts';
import { listWorkspaces } from '../drive/workspaces.ts';

const folderName = 'Za knjigovođu';

type File = { name: string; type: string; hash: string; size: number };

/** The top of the drive in which the folder for the accountant lies; refused to whoever may put nothing there. */
export function findFilingPlace(visit: Visit, companyId: string) {
  const drive = listWorkspaces(visit.db, companyId).find(({ is_system: isSystem }) => !isSystem);
  if (!drive) throw new Refusal(409, 'DRIVE_MISSING', 'The company has no drive');
  return findTarget(visit, drive.root_id);
}

/** Files that come by hand or by mail lie in a folder of their own, where everybody finds them again. */
export function fileForAccountant(visit: Visit, companyId: string, { name, type, ...content }: File) {
  const folder = ensureFolders(visit, findFilingPlace(visit, companyId), folderName);
  return uploadInto(visit, folder, { name, type }, content);
}
