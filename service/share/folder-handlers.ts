import { v7 as newId } from 'uuid';
import { drivePermission, type Party } from '#contract/drive.ts';
import {
  changeFolderShare,
  detachMount,
  listFolderShares,
  mountSharedFolder,
  shareFolder,
  suggestFolderRecipients,
  withdrawFolderShare,
  type FolderShare
} from '#contract/share-folders.ts';
import { logoUrlOf } from '../company/logo.ts';
import { inNameOf, listCompanyAccess, nameOf, personName, personSql, type User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { forbidden, notFound, Refusal } from '../core/refusal.ts';
import { writeLog } from '../drive/log.ts';
import {
  findNode,
  findTarget,
  refuseFixed,
  refuseTrashed,
  showNode,
  visitOf,
  type Visit
} from '../drive/nodes.ts';
import { isShared, toNodeId } from '../drive/rights.ts';
import { deleteNode, freeNameIn, insertNode, placeOf } from '../drive/tree.ts';
import { listWorkspaces } from '../drive/workspaces.ts';
import { notifyOn } from '../notifications/notify.ts';
import { findRecipient, isMember } from './receiving.ts';

const { read, write, delete: remove, share } = drivePermission;

declare module '../core/events.ts' {
  interface EventMap {
    'share.folder-offered': {
      company_id: string;
      share_id: string;
      name: string;
      recipient_id: string;
      sender_id: string;
      sender_name: string;
      source_company: string;
    };
  }
}

notifyOn('share.folder-offered', {
  type: 'document_shared',
  title: 'notifications.events.folderOffered',
  company: (offer) => offer.company_id,
  receivers: (offer) => [offer.recipient_id],
  groupKey: (offer) => `document_shared:${offer.share_id}`,
  content: (offer) => ({
    subtitle: offer.name,
    values: { company: offer.source_company },
    screen: 'SharedWithMe',
    resource_type: 'folder_share',
    resource_id: offer.share_id,
    sender_id: offer.sender_id,
    sender_name: offer.sender_name
  })
});

export type ShareRow = {
  id: string;
  node_id: number;
  company_id: string;
  mask: number;
  recipient_id: string | null;
  shared_by: string | null;
  created_at: string;
  updated_at: string;
  source_name: string;
  workspace_id: number;
  provider: FolderShare['source_provider'];
  owner_id: string;
  owner_name: string;
  target_name: string;
  mount_id: number | null;
  mount_workspace: number | null;
  mount_parent: number | null;
  mounted_at: string | null;
};

export const sharesSql = `
  SELECT shares.*, n.name AS source_name, n.workspace_id, provider, owners.id AS owner_id, owners.name AS owner_name,
    targets.name AS target_name, mounts.id AS mount_id, mounts.workspace_id AS mount_workspace,
    mounts.parent_id AS mount_parent, mounts.created_at AS mounted_at
  FROM drive_folder_shares shares JOIN drive_nodes n ON n.id = shares.node_id
  JOIN drive_workspaces ON drive_workspaces.id = n.workspace_id
  JOIN companies owners ON owners.id = drive_workspaces.company_id JOIN companies targets ON targets.id = shares.company_id
  LEFT JOIN drive_nodes mounts ON mounts.share_id = shares.id`;

/** What a company can do in the folder of another one. It never shares it on. */
const offeredMasks = [read, read | write, read | write | remove];

const companyParty = (db: Database, id: string, name: string): Party => ({
  id,
  name,
  email: '',
  logo_url: logoUrlOf(db, id)
});

function findPerson(db: Database, id: string | null): Party {
  const user = id ? db.one<User>('SELECT * FROM users WHERE id = :id', { id }) : undefined;
  return {
    id: user?.id ?? '',
    name: user ? personName(user) : '',
    email: user?.email ?? '',
    logo_url: ''
  };
}

function show({ db, viewer }: Visit, row: ShareRow): FolderShare {
  const held = viewer.isMember(row.owner_id) ? (viewer.rightsOn(row.node_id)?.mask ?? 0) : 0;
  const isGuest = viewer.isMember(row.company_id);
  return {
    share_id: row.id,
    source_node_id: String(row.node_id),
    source_workspace_id: String(row.workspace_id),
    source_provider: row.provider,
    source_name: row.source_name,
    source_company: companyParty(db, row.owner_id, row.owner_name),
    target_company: companyParty(db, row.company_id, row.target_name),
    recipient: findPerson(db, row.recipient_id),
    shared_by: findPerson(db, row.shared_by),
    allow_mask: row.mask,
    allowed_masks: offeredMasks.filter((mask) => (mask & ~held) === 0),
    can_manage: (held & share) !== 0,
    mounted: row.mount_id !== null,
    mount:
      row.mount_id !== null && isGuest
        ? {
            id: String(row.mount_id),
            workspace_id: String(row.mount_workspace),
            parent_node_id: row.mount_parent === null ? null : String(row.mount_parent),
            created_at: row.mounted_at!
          }
        : null,
    created_at: row.created_at,
    updated_at: row.updated_at
  };
}

/**
 * An offer is for the person to whom it was made, and for his company's administrators. Whoever has made it to a company
 * of his own sees it as long as he sees the folder.
 */
const isOfferedTo = ({ viewer }: Visit, row: ShareRow) =>
  viewer.isMember(row.company_id) &&
  (viewer.userId === row.recipient_id || viewer.isAdministrator(row.company_id)) &&
  (viewer.userId !== row.shared_by || ((viewer.rightsOn(row.node_id)?.mask ?? 0) & read) !== 0);

function findShare({ db }: Visit, id: string) {
  const row = db.one<ShareRow>(`${sharesSql} WHERE shares.id = :id`, { id });
  if (!row) throw notFound('This shared folder');
  return row;
}

handle(listFolderShares, (call) => {
  const { db, caller, query, now } = call;
  const visit = visitOf(call);
  const companies = listCompanyAccess(db, caller, now, query.company_id).map(({ id }) => id);
  const side = query.direction === 'outgoing' ? 'owners.id' : 'shares.company_id';
  return db
    .all<ShareRow>(
      `${sharesSql} WHERE ${side} IN (SELECT value FROM json_each(:companies)) AND (:nodeId IS NULL OR n.id = :nodeId)
       ORDER BY shares.created_at DESC`,
      { companies: JSON.stringify(companies), nodeId: query.node_id ? (toNodeId(query.node_id) ?? 0) : null }
    )
    .filter((row) => {
      const rights = visit.viewer.rightsAt(findSource(visit, row));
      if (!isShared(db, rights)) return false;
      if (query.direction === 'offered' && isOfferedTo(visit, row)) return true;
      // Whoever may not see a folder at home, or its place as a guest, doesn't learn with whom it is shared.
      return (query.direction === 'outgoing' || row.mount_id !== null) && (rights.mask & read) !== 0;
    })
    .map((row) => show(visit, row));
});

/** Shares hang on their folder, so it is always there. */
const findSource = ({ viewer }: Visit, row: ShareRow) => {
  const place = viewer.rightsOn(row.node_id);
  if (!place) throw notFound('The shared folder');
  return place;
};

handle(shareFolder, (call) => {
  const { db, user, company, body, now, emit } = call;
  const visit = visitOf(call);
  const node = findNode(visit, body.node_id);
  if (node.row.share_id || node.workspace.company_id !== company.id) {
    throw new Refusal(403, 'SHARED_FOLDER', 'Only the company that has this folder can share it');
  }
  findNode(visit, body.node_id, share);
  refuseFixed(node);
  refuseTrashed(node);
  if (node.row.is_file) throw new Refusal(409, 'NOT_A_FOLDER', 'Files are shared by a link');
  checkMask(body.allow_mask, node.mask);

  const recipient = findRecipient(db, body.email, company.id);
  if (!recipient)
    throw new Refusal(404, 'RECIPIENT_UNKNOWN', 'Nobody with this address works in another company here');
  const known = db.one(
    'SELECT 1 FROM drive_folder_shares WHERE node_id = :nodeId AND company_id = :companyId',
    {
      nodeId: node.row.id,
      companyId: recipient.company_id
    }
  );
  if (known) throw new Refusal(409, 'ALREADY_SHARED', 'This company has the folder already');
  const id = newId();
  db.insert('drive_folder_shares', {
    id,
    node_id: node.row.id,
    company_id: recipient.company_id,
    mask: body.allow_mask,
    recipient_id: recipient.user_id,
    shared_by: user.id,
    created_at: now,
    updated_at: now
  });
  const offer = findShare(visit, id);
  writeLog(visit, node, {
    action: 'folder_shared',
    category: 'sharing',
    details: { company: offer.target_name }
  });
  emit('share.folder-offered', {
    company_id: recipient.company_id,
    share_id: id,
    name: node.row.name,
    recipient_id: recipient.user_id,
    sender_id: user.id,
    sender_name: nameOf(call.caller),
    source_company: company.name
  });
  return show(visit, offer);
});

handle(suggestFolderRecipients, (call) => {
  const { db, company, query, now } = call;
  const { row } = findNode(visitOf(call), query.node_id, share);
  const people = db.all<{ id: string; name: string; email: string; company: string; company_id: string }>(
    `SELECT users.id, ${personSql()} AS name, users.email, firms.name AS company, firms.id AS company_id
     FROM accountant_clients JOIN companies firms ON firms.id = accountant_id
     JOIN members ON members.company_id = firms.id JOIN users ON users.id = user_id
     WHERE client_id = :companyId AND accountant_clients.ended_at IS NULL ORDER BY members.created_at, members.id`,
    { companyId: company.id }
  );
  const known = people.find(
    ({ email, company_id: id }) => findRecipient(db, email, company.id)?.company_id === id
  );
  const caller = known && inNameOf(db, known.id);
  if (!caller) return [];
  const { name, email, company: firm } = known;
  const held = visitOf({ db, caller, now }).viewer.rightsOn(row.id);
  return [{ name, email, company: firm, held_mask: held?.mask ?? 0 }];
});

function checkMask(mask: number, held: number) {
  if (!offeredMasks.includes(mask)) throw new Refusal(400, 'MASK_INVALID', 'These rights can not be shared');
  if (mask & ~held) throw new Refusal(403, 'MORE_THAN_HELD', 'You can only give rights that you have');
}

/** A share that the caller may change: he may share the folder, in the company that has it. */
function findManaged(visit: Visit, id: string) {
  const row = findShare(visit, id);
  if (!visit.viewer.isMember(row.owner_id)) throw forbidden();
  return { row, node: findNode(visit, row.node_id, share) };
}

handle(changeFolderShare, (call) => {
  const visit = visitOf(call);
  const { row, node } = findManaged(visit, call.params.folderShareId);
  checkMask(call.body.allow_mask, node.mask);
  call.db.update('drive_folder_shares', row.id, { mask: call.body.allow_mask, updated_at: call.now });
  writeLog(visit, node, {
    action: 'share_changed',
    category: 'sharing',
    details: { company: row.target_name }
  });
  return show(visit, findShare(visit, row.id));
});

handle(withdrawFolderShare, (call) => {
  const visit = visitOf(call);
  const { row, node } = findManaged(visit, call.params.folderShareId);
  writeLog(visit, node, {
    action: 'share_withdrawn',
    category: 'sharing',
    details: { company: row.target_name }
  });
  endShare(call.db, row);
});

export function endShare(db: Database, row: ShareRow) {
  if (row.mount_id !== null) deleteNode(db, row.mount_id);
  db.run('DELETE FROM drive_folder_shares WHERE id = :id', { id: row.id });
}

during('company.ended', (db, { companyId }) => {
  const rows = db.all<ShareRow>(`${sharesSql} WHERE :companyId IN (owners.id, targets.id)`, { companyId });
  for (const row of rows) endShare(db, row);
});

handle(mountSharedFolder, (call) => {
  const { db, user, body, now } = call;
  const visit = visitOf(call);
  const offer = findShare(visit, call.params.folderShareId);
  if (!isOfferedTo(visit, offer)) throw notFound('This shared folder');
  if (offer.mount_id !== null) throw new Refusal(409, 'ALREADY_MOUNTED', 'This folder has its place already');
  if (!isShared(db, findSource(visit, offer))) throw notFound('The shared folder');
  if (body.company_id !== offer.company_id) moveOffer(db, offer, body.company_id, user, now);

  const home = listWorkspaces(db, body.company_id).find((workspace) => !workspace.is_system);
  const folder = findTarget(visit, body.parent_node_id ?? home?.root_id ?? '');
  if (folder.workspace.company_id !== body.company_id) {
    throw new Refusal(409, 'WRONG_COMPANY', 'This folder belongs to another company');
  }
  const id = insertNode(visit, placeOf(folder), {
    name: freeNameIn(db, folder.row.id, offer.source_name),
    share_id: offer.id
  });
  writeLog(visit, visit.viewer.rightsOn(id)!, { action: 'folder_mounted', category: 'sharing' });
  return { share: show(visit, findShare(visit, offer.id)), node: showNode(visit, id) };
});

/** Whoever works in several companies decides for which of them the offer is. */
function moveOffer(db: Database, offer: ShareRow, companyId: string, user: User, now: string) {
  const isHis = isMember(db, user.id, companyId);
  if (offer.recipient_id !== user.id || !isHis || companyId === offer.owner_id) throw forbidden();
  const known = db.one(
    'SELECT 1 FROM drive_folder_shares WHERE node_id = :nodeId AND company_id = :companyId',
    {
      nodeId: offer.node_id,
      companyId
    }
  );
  if (known) throw new Refusal(409, 'ALREADY_SHARED', 'This company has the folder already');
  db.update('drive_folder_shares', offer.id, { company_id: companyId, updated_at: now });
}

handle(detachMount, (call) => {
  const visit = visitOf(call);
  const node = findNode(visit, call.params.mountId, write);
  if (!node.row.share_id) throw notFound('This shared folder');
  writeLog(visit, node, { action: 'folder_detached', category: 'sharing' });
  deleteNode(call.db, node.row.id);
});
