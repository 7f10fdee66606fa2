import Type, { type Static } from 'typebox';
import { AllowMask, DriveNode, Party } from './drive.ts';
import { company, endpoint, Nothing, signedIn } from './endpoint.ts';
import { Id, Instant, nullable, OperationId } from './shapes.ts';

/** A folder in which another company works, too. */
export const FolderShare = Type.Object({
  share_id: Id,
  source_node_id: Id,
  source_workspace_id: Id,
  source_provider: Type.Enum(['local', 'google_drive']),
  source_name: Type.String(),
  source_company: Party,
  target_company: Party,
  /** The member of the other company to whom it was offered. */
  recipient: Party,
  shared_by: Party,
  allow_mask: AllowMask,
  allowed_masks: Type.Array(AllowMask),
  can_manage: Type.Boolean(),
  /** True as long as there is a `mount`. */
  mounted: Type.Boolean(),
  /** The folder's place in the other company; only that company sees it. */
  mount: nullable(
    Type.Object({ id: Id, workspace_id: Id, parent_node_id: nullable(Id), created_at: Instant })
  ),
  created_at: Instant,
  updated_at: Instant
});
export type FolderShare = Static<typeof FolderShare>;

/** "outgoing": what the caller's companies share. "offered": what is shared with them, placed or not. */
export const listFolderShares = endpoint('GET', '/share/folders', {
  access: { ...signedIn, family: 'drive' },
  query: Type.Object({
    direction: Type.Enum(['outgoing', 'offered']),
    /** Without it, those of all companies of the caller. */
    company_id: Type.Optional(Id),
    /** Only the shares of one folder. */
    node_id: Type.Optional(Id)
  }),
  answer: Type.Array(FolderShare)
});

/**
 * Offers the folder to the company of the person to whom this address surely belongs, since he has opened a link that was
 * mailed there; who works in several chooses when he gives it its place. 404 RECIPIENT_UNKNOWN, also for people of the
 * same company; 409 ALREADY_SHARED; 403 SHARED_FOLDER for what
 * another company shares.
 */
export const shareFolder = endpoint('POST', '/share/folders', {
  access: company(),
  body: Type.Object({
    node_id: Id,
    email: Type.String({ format: 'email', maxLength: 254 }),
    allow_mask: AllowMask,
    operation_id: Type.Optional(OperationId)
  }),
  answer: FolderShare
});

/** Whom the company may mean: its accountant, by an address to which the folder can be offered. */
export const suggestFolderRecipients = endpoint('GET', '/share/folder-recipients', {
  access: company(),
  query: Type.Object({ node_id: Id }),
  answer: Type.Array(
    Type.Object({
      name: Type.String(),
      email: Type.String(),
      company: Type.String(),
      /** What he may do in it already, since he keeps the company's books. */
      held_mask: AllowMask
    })
  )
});

export const changeFolderShare = endpoint('PATCH', '/share/folders/:folderShareId', {
  access: signedIn,
  body: Type.Object({ allow_mask: AllowMask }),
  answer: FolderShare
});

/** The owner withdraws it; all files stay where they are, with him. */
export const withdrawFolderShare = endpoint('DELETE', '/share/folders/:folderShareId', {
  access: signedIn,
  answer: Nothing
});

/** Gives the offered folder its place: in the root folder of the company's own drive where none is named. */
export const mountSharedFolder = endpoint('POST', '/share/folders/:folderShareId/mount', {
  access: signedIn,
  body: Type.Object({
    company_id: Id,
    parent_node_id: Type.Optional(Id),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Type.Object({ share: FolderShare, node: DriveNode })
});

/** Takes it out of the company's drive. The folder is on offer again, and nothing in it changes. */
export const detachMount = endpoint('DELETE', '/drive/mounts/:mountId', {
  access: company(),
  answer: Nothing
});
