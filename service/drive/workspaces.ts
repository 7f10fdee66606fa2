import { v7 as newId } from 'uuid';
import type { Language, Region } from '#contract/shapes.ts';
import { nameSortKey } from '#domain/drive-names.ts';
import type { Database } from '../core/database.ts';
import { companyLanguageOf } from '../core/language.ts';

export type Workspace = {
  id: number;
  company_id: string;
  name: string;
  is_system: number;
  root_id: number;
  trash_id: number;
  purge_id: number;
  bytes: number;
  files: number;
  appearance_color: string | null;
  appearance_icon: string | null;
  provider: 'local' | 'google_drive';
  oauth_connection_id: string | null;
  google_root_id: string | null;
  sync_status: string;
  sync_error: string | null;
  last_synced_at: string | null;
  created_at: string;
  deleted_at: string | null;
  deleted_by: string | null;
};

const companyRange = 1_000_000_000;

/** The number that is in front of all ids of a company's drives and nodes. */
export const companyNumberOf = (id: number) => Math.floor(id / companyRange);
/** All ids of the company that has this one. */
export const idsBeside = (id: number) => ({
  first: companyNumberOf(id) * companyRange,
  last: (companyNumberOf(id) + 1) * companyRange - 1
});

/** Whether the id in this column belongs to `:companyId`. */
export const isOwnedSql = (column: string) =>
  `${column} / ${companyRange} = (SELECT number FROM drive_companies WHERE company_id = :companyId)`;

export function nextId(db: Database, companyId: string) {
  db.run(
    `INSERT OR IGNORE INTO drive_companies (company_id, number, last_id)
     SELECT :companyId, coalesce(max(number), 0) + 1, (coalesce(max(number), 0) + 1) * ${companyRange}
     FROM drive_companies`,
    { companyId }
  );
  return db.one<{ last_id: number }>(
    'UPDATE drive_companies SET last_id = last_id + 1 WHERE company_id = :companyId RETURNING last_id',
    { companyId }
  )!.last_id;
}

/** Null for ids that no company has. */
export const companyOfId = (db: Database, id: number) =>
  db.one<{ company_id: string }>('SELECT company_id FROM drive_companies WHERE number = :number', {
    number: companyNumberOf(id)
  })?.company_id;

export function findWorkspace(db: Database, id: number) {
  return db.remember(`drive workspace ${id}`, () =>
    db.one<Workspace>('SELECT * FROM drive_workspaces WHERE id = :id', { id })
  );
}

export const listWorkspaces = (db: Database, companyId: string) =>
  db.all<Workspace>(
    'SELECT * FROM drive_workspaces WHERE company_id = :companyId AND deleted_at IS NULL ORDER BY is_system DESC, id',
    { companyId }
  );

type NewWorkspace = { companyId: string; name: string } & Partial<
  Pick<Workspace, 'is_system' | 'provider' | 'oauth_connection_id' | 'google_root_id' | 'appearance_icon'>
>;

/** A drive with its three folders: the root, the trash, and the one for what goes for ever. */
export function addWorkspace(db: Database, { companyId, ...workspace }: NewWorkspace, now: string) {
  const [id, rootId, trashId, purgeId] = [0, 1, 2, 3].map(() => nextId(db, companyId)) as [
    number,
    number,
    number,
    number
  ];
  db.insert('drive_workspaces', {
    id,
    company_id: companyId,
    root_id: rootId,
    trash_id: trashId,
    purge_id: purgeId,
    created_at: now,
    ...workspace
  });
  const addFolder = (folderId: number, originId?: number) =>
    db.insert('drive_nodes', {
      id: folderId,
      workspace_id: id,
      is_file: false,
      name: workspace.name,
      sort_name: nameSortKey(workspace.name),
      created_at: now,
      modified_at: now,
      updated_at: now,
      origin_id: originId
    });
  addFolder(rootId);
  // What lies in the trash without an old place has the rights of the root folder.
  addFolder(trashId, rootId);
  addFolder(purgeId);
  return { id, rootId };
}

const firstName: Record<Language, string> = {
  sr: 'Disk firme',
  en: 'Company drive',
  de: 'Firmenlaufwerk',
  sl: 'Disk podjetja'
};
/** What the roles that every company has may do in its own drive; administrators may do everything anywhere. */
const roleMasks = { accounting: 7, office: 7, approval: 1 } as const satisfies Record<string, number>;

/** The drive that every company has from its first day, open to those who work with its papers. */
export function addCompanyDrive(db: Database, companyId: string, language: Language, now: string) {
  const drive = addWorkspace(
    db,
    { companyId, name: firstName[language], appearance_icon: 'lucide:folder' },
    now
  );
  grantToRoles(db, companyId, drive.rootId, roleMasks, now);
  return drive;
}

function grantToRoles(
  db: Database,
  companyId: string,
  rootId: number,
  masks: Record<string, number>,
  now: string
) {
  for (const [key, mask] of Object.entries(masks)) {
    db.run(
      `INSERT INTO drive_grants (id, node_id, role_id, mask, with_children, created_at)
       SELECT lower(hex(randomblob(16))), :rootId, id, :mask, 1, :now FROM roles
       WHERE company_id = :companyId AND key = :key`,
      { rootId, mask, now, companyId, key }
    );
  }
}

/** Gives a role these rights on a whole drive, in place of those that it had; 0 takes them away. */
export function openDrive(
  db: Database,
  { root_id: nodeId }: Pick<Workspace, 'root_id'>,
  { roleId, mask }: { roleId: string; mask: number },
  now: string
) {
  db.run('DELETE FROM drive_grants WHERE role_id = :roleId AND node_id = :nodeId', { roleId, nodeId });
  if (mask === 0) return;
  db.insert('drive_grants', {
    id: newId(),
    node_id: nodeId,
    role_id: roleId,
    mask,
    with_children: true,
    created_at: now
  });
}

const archiveName: Record<Language, string> = { sr: 'Arhiva', en: 'Archive', de: 'Archiv', sl: 'Arhiv' };

/** The drive that the system keeps: what is archived lies there, and nobody changes it by hand. */
export function findArchiveDrive(db: Database, company: { id: string }, now: string) {
  const known = listWorkspaces(db, company.id).find((workspace) => workspace.is_system);
  if (known) return known;
  const { id, rootId } = addWorkspace(
    db,
    {
      companyId: company.id,
      name: archiveName[companyLanguageOf(db, company.id)],
      is_system: 1,
      appearance_icon: 'lucide:archive'
    },
    now
  );
  grantToRoles(db, company.id, rootId, { accounting: 1, office: 1 }, now);
  return findWorkspace(db, id)!;
}

/** For companies that are older than the drive. */
export function addMissingDrives(db: Database) {
  const now = new Date().toISOString();
  const companies = db.all<{ id: string; region: Region }>(
    'SELECT id, region FROM companies WHERE id NOT IN (SELECT company_id FROM drive_companies)'
  );
  for (const { id, region } of companies) addCompanyDrive(db, id, region === 'rs' ? 'sr' : 'en', now);
}
