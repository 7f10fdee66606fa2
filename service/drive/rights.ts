import { drivePermission, fullMask } from '#contract/drive.ts';
import {
  findCompanyAccess,
  holdsAny,
  identityOf,
  isDisabled,
  userIdOf,
  type Caller,
  type CompanyAccess
} from '../core/access.ts';
import type { Database } from '../core/database.ts';
import {
  companyNumberOf,
  companyOfId,
  findWorkspace,
  isOwnedSql,
  listWorkspaces,
  type Workspace
} from './workspaces.ts';

const { read, delete: remove, share } = drivePermission;

/** The rights that a grant gives on its node, and on what is inside it. */
type Held = { self: number; inside: number };
/** A folder of another company in which the caller's company works. */
export type SharedRoot = Held & { shareId: string; companyId: string; mountId: number };

export type Step = {
  id: number;
  parent_id: number | null;
  name: string;
  workspace_id: number;
  origin_id: number | null;
};
export type Place = {
  workspace: Workspace;
  /** From the node up to the root folder; of deleted nodes by way of where they lay. */
  path: Step[];
  isTrashed: boolean;
};
export type Rights = Place & {
  mask: number;
  childrenMask: number;
  sharedRoot?: SharedRoot & { nodeId: number };
};

const pathSql = `
  WITH RECURSIVE up (id, parent_id, name, workspace_id, origin_id, step) AS (
    SELECT id, parent_id, name, workspace_id, origin_id, 0 FROM drive_nodes WHERE id = :id
    UNION ALL
    SELECT n.id, n.parent_id, n.name, n.workspace_id, n.origin_id, step + 1
    FROM up JOIN drive_nodes n ON n.id = coalesce(up.origin_id, up.parent_id)
  ) SELECT id, parent_id, name, workspace_id, origin_id FROM up ORDER BY step`;

/** Nothing for what doesn't exist, goes for ever, or belongs to a deleted drive. */
export function findPlace(db: Database, id: number): Place | undefined {
  const path = db.all<Step>(pathSql, { id });
  const workspace = path[0] && findWorkspace(db, path[0].workspace_id);
  if (!workspace || workspace.deleted_at || path.at(-1)?.id !== workspace.root_id) return;
  return { workspace, path, isTrashed: path.some((step) => step.origin_id !== null) };
}

/** Finds the places of many nodes, most of which lie, or lay, in the same folders. */
export function placesIn(db: Database) {
  const folders = new Map<number, Place | undefined>();
  return ({ id, name, parent_id, workspace_id, origin_id }: Step): Place | undefined => {
    const folderId = origin_id ?? parent_id;
    if (folderId === null) return findPlace(db, id);
    if (!folders.has(folderId)) folders.set(folderId, findPlace(db, folderId));
    const folder = folders.get(folderId);
    if (folder?.workspace.id !== workspace_id) return;
    const path = [{ id, name, parent_id, workspace_id, origin_id }, ...folder.path];
    return { workspace: folder.workspace, path, isTrashed: folder.isTrashed || origin_id !== null };
  };
}

/**
 * Whether others still see a folder that was shared with them. Not while its owner has thrown it away, though what was
 * deleted inside it can be brought back, nor while his company is disabled.
 */
export const isShared = (db: Database, { workspace, isTrashed }: Place) =>
  !isTrashed && !isDisabled(db, workspace.company_id);

/** What one caller may do in all drives. It is read anew for every call, and from memory until something changes. */
export class Viewer {
  readonly #db: Database;
  readonly #caller: Caller;
  readonly #now: string;
  readonly #companies = new Map<string, CompanyAccess | undefined>();
  readonly userId: string | undefined;
  /** A program works like a person with its key's roles. */
  readonly #key: Extract<Caller, { kind: 'key' }> | undefined;

  constructor(db: Database, caller: Caller, now: string) {
    this.#db = db;
    this.#caller = caller;
    this.#now = now;
    this.userId = userIdOf(caller);
    this.#key = caller.kind === 'key' ? caller : undefined;
  }

  /** One call sees the same rights from its beginning to its end, however much it writes. */
  #accessTo(companyId: string) {
    if (!this.#companies.has(companyId)) {
      this.#companies.set(companyId, findCompanyAccess(this.#db, this.#caller, companyId, this.#now));
    }
    return this.#companies.get(companyId);
  }

  /** Administrators may do everything in all drives of their company. */
  isAdministrator(companyId: string) {
    return this.#accessTo(companyId)?.permissions.includes('*') ?? false;
  }

  isMember(companyId: string) {
    return this.#accessTo(companyId) !== undefined;
  }

  rightsOn(id: number): Rights | undefined {
    const place = findPlace(this.#db, id);
    return place && this.rightsAt(place);
  }

  rightsAt(place: Place): Rights {
    const { workspace, path } = place;
    const protection = workspace.is_system ? read : fullMask;
    if (this.isAdministrator(workspace.company_id)) {
      return { ...place, mask: protection, childrenMask: protection };
    }
    const own = this.grantsIn(workspace.company_id);
    let [mask, childrenMask] = [0, 0];
    let sharedRoot: Rights['sharedRoot'];
    for (const [index, { id }] of path.entries()) {
      const grant = own.get(id);
      if (grant) {
        mask |= index === 0 ? grant.self : grant.inside;
        childrenMask |= grant.inside;
      }
      const shared = this.sharedRoots().get(id);
      if (!shared) continue;
      mask |= index === 0 ? shared.self : shared.inside;
      childrenMask |= shared.inside;
      sharedRoot ??= { ...shared, nodeId: id };
    }
    return { ...place, mask: mask & protection, childrenMask: childrenMask & protection, sharedRoot };
  }

  /** What was given to him, or to his roles in this company, by node. Whoever has left it has nothing. */
  grantsIn(companyId: string): Map<number, Held> {
    const { userId } = this;
    if (!this.isMember(companyId)) return new Map();
    return this.#db.remember(`drive grants ${identityOf(this.#caller)} ${companyId}`, () => {
      const rows = this.#db.all<{ node_id: number; mask: number; with_children: number }>(
        `SELECT node_id, mask, with_children FROM drive_grants
         WHERE user_id = :userId AND ${isOwnedSql('node_id')}
         UNION ALL
         SELECT node_id, mask, with_children FROM drive_grants WHERE key_id = :keyId
         UNION ALL
         SELECT node_id, mask, with_children FROM drive_grants WHERE role_id IN (${rolesSql})`,
        { userId, companyId, keyId: this.#key?.keyId, roles: JSON.stringify(this.#key?.roleIds ?? []) }
      );
      const held = new Map<number, Held>();
      for (const { node_id: id, mask, with_children: deep } of rows) {
        const known = held.get(id) ?? { self: 0, inside: 0 };
        held.set(id, { self: known.self | mask, inside: known.inside | (deep ? mask : 0) });
      }
      // Whoever archives sees what lies in the archive, whatever his role may do in the drives.
      const archive = holdsAny(this.#accessTo(companyId)!.permissions, ['archive-document'])
        ? listWorkspaces(this.#db, companyId).find(({ is_system: isSystem }) => isSystem)
        : undefined;
      if (archive) {
        const known = held.get(archive.root_id) ?? { self: 0, inside: 0 };
        held.set(archive.root_id, { self: known.self | read, inside: known.inside | read });
      }
      return held;
    });
  }

  /** Folders of other companies that have their place where the caller may see them, by the id of the folder. */
  sharedRoots(): Map<number, SharedRoot> {
    const { userId } = this;
    return this.#db.remember(
      `drive shared roots ${identityOf(this.#caller)} ${this.#now.slice(0, 19)}`,
      () => {
        const roots = new Map<number, SharedRoot>();
        const mounts = this.#db.all<{
          id: string;
          node_id: number;
          company_id: string;
          mask: number;
          mount: number;
          is_own: number | null;
        }>(
          `SELECT shares.id, shares.node_id, shares.company_id, shares.mask, mounts.id AS mount,
             shared_by = :userId AS is_own
         FROM drive_folder_shares shares JOIN drive_nodes mounts ON mounts.share_id = shares.id
         WHERE shares.company_id IN (${companiesSql})`,
          { userId, keyCompany: this.#key?.companyId }
        );
        for (const { id: shareId, node_id: nodeId, company_id: companyId, mask, mount, is_own } of mounts) {
          if (!this.isMember(companyId)) continue;
          const [place, source] = [findPlace(this.#db, mount), findPlace(this.#db, nodeId)];
          if (!place || place.isTrashed || !source || !isShared(this.#db, source)) continue;
          // By what he has shared with another company of his own, nobody gets more than he may do at home.
          const given = is_own ? mask & this.#ownRightsAt(source) : mask;
          const inside = given & this.#ownRightsAt(place) & ~share;
          if (!(inside & read)) continue;
          const known = roots.get(nodeId);
          // The folder itself is its owner's: nobody else deletes it, or it would be gone for him.
          const self = inside & ~remove;
          roots.set(nodeId, {
            self: self | (known?.self ?? 0),
            inside: inside | (known?.inside ?? 0),
            shareId,
            companyId,
            mountId: mount
          });
        }
        return roots;
      }
    );
  }

  /** Without what others share: a mount can't lie in a mount. */
  #ownRightsAt({ workspace, path }: Place) {
    if (this.isAdministrator(workspace.company_id)) return fullMask;
    const own = this.grantsIn(workspace.company_id);
    return path.reduce(
      (mask, { id }, index) => mask | ((index === 0 ? own.get(id)?.self : own.get(id)?.inside) ?? 0),
      0
    );
  }
}

/** His role in the company. Whoever archives for an outside accountant firm has the rights of the company's own accounting. */
const rolesSql = `
  SELECT value FROM json_each(:roles)
  UNION
  SELECT role_id FROM members WHERE user_id = :userId AND company_id = :companyId AND role_id IS NOT NULL
  UNION
  SELECT roles.id FROM members
  JOIN accountant_clients ON accountant_id = members.company_id AND client_id = :companyId AND ended_at IS NULL
  JOIN roles ON roles.company_id = client_id AND roles.key = 'accounting'
  LEFT JOIN roles own ON own.id = members.role_id
  WHERE members.user_id = :userId
    AND EXISTS (SELECT 1 FROM json_each(members.permissions) WHERE value IN ('*', 'archive-document')
                UNION ALL SELECT 1 FROM json_each(own.permissions) WHERE value IN ('*', 'archive-document'))`;

const companiesSql = `
  SELECT :keyCompany
  UNION
  SELECT company_id FROM members WHERE user_id = :userId
  UNION
  SELECT client_id FROM members
  JOIN accountant_clients ON accountant_id = members.company_id AND ended_at IS NULL WHERE user_id = :userId`;

/**
 * The company through which a caller reaches a drive or node: the one that has it, or one of his that works in the
 * folder around it. Ids that nobody has lead to the same refusal as those of strangers.
 */
export function companyThrough(db: Database, text: string, caller?: Caller) {
  const id = toNodeId(text);
  const owner = id === undefined ? undefined : companyOfId(db, id);
  if (id === undefined || !owner || !caller) return owner;
  const viewer = new Viewer(db, caller, new Date().toISOString());
  if (viewer.isMember(owner)) return owner;
  return viewer.rightsOn(id)?.sharedRoot?.companyId ?? owner;
}

/** Ids travel as text; anything else than the decimal text of one is no id. */
export function toNodeId(text: string) {
  const id = /^\d{10,16}$/.test(text) ? Number(text) : undefined;
  return id !== undefined && Number.isSafeInteger(id) && companyNumberOf(id) > 0 ? id : undefined;
}
