import { v7 as newId } from 'uuid';
import { foldText } from '#domain/search-text.ts';
import { ownersOf } from '../account/password-links.ts';
import { actAs, holdsAny, nameOf, type Caller, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import type { CallContext } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { findTarget, visitOf, type Visit } from '../drive/nodes.ts';
import { uploadInto } from '../drive/tree.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import { listSharedFiles, type LinkRow } from './links.ts';

declare module '../core/events.ts' {
  interface EventMap {
    'share.received': {
      company_id: string;
      received_id: string;
      name: string;
      message: string;
      sender_id: string;
      sender_name: string;
      source_company: string;
    };
  }
}

export const noticeKeyOf = (receivedId: string) => `received_document_shared:${receivedId}`;

notifyOn('share.received', {
  type: 'received_document_shared',
  title: 'notifications.events.documentReceived',
  company: (received) => received.company_id,
  receivers: (received, db) => membersOf(db, received.company_id, { mayDo: ['archive-document'] }),
  groupKey: (received) => noticeKeyOf(received.received_id),
  content: (received) => ({
    subtitle: received.name,
    body: received.message,
    values: { company: received.source_company },
    screen: 'ReceivedDocuments',
    resource_type: 'received_document',
    resource_id: received.received_id,
    received_share_id: received.received_id,
    sender_id: received.sender_id,
    sender_name: received.sender_name
  })
});

export type ReceivedRow = {
  id: string;
  company_id: string;
  source_company_id: string;
  shared_by: string | null;
  link_id: string | null;
  message: string;
  shared_at: string;
  name: string;
  type: string;
  mime_type: string;
  size: number;
  hash: string;
  can_save: number;
  can_store_copy: number;
  is_generated: number;
  saved_node_id: number | null;
};

/** Whose address it is, and the other company that he works for: of several the first, not every colleague that he has. */
export const findRecipient = (db: Database, email: string, senderId: string) =>
  db.one<{ user_id: string; company_id: string }>(
    `SELECT user_id, company_id FROM members
     WHERE user_id IN (SELECT value FROM json_each(:owners)) AND company_id <> :senderId
     ORDER BY created_at, id LIMIT 1`,
    { owners: JSON.stringify(ownersOf(db, email).map(({ id }) => id)), senderId }
  );

type Sending = Pick<CallContext, 'db' | 'now'> & { company: CompanyAccess; caller: Caller };

/**
 * What is sent to somebody who works in another company here arrives there. Links with a password stay links: the
 * sender means the one person who knows it, and not her company.
 */
export function receiveDocument(
  { db, now, company, caller }: Sending,
  link: LinkRow,
  email: string,
  message: string
) {
  const [file] = listSharedFiles(db, link);
  if (!file || link.kind !== 'file' || link.password_hash !== null) return;
  const recipient = findRecipient(db, email, company.id);
  // What a company sends its own people is none of another one's business.
  if (!recipient || isMember(db, recipient.user_id, company.id)) return;
  const id = newId();
  addReceived(db, {
    id,
    company_id: recipient.company_id,
    source_company_id: company.id,
    shared_by: caller.kind === 'person' ? caller.user.id : null,
    link_id: link.id,
    message,
    shared_at: now,
    name: file.name,
    type: link.invoice_id ? 'invoice' : 'file',
    mime_type: file.mime_type,
    size: file.size,
    hash: file.hash,
    can_save: link.allow_download,
    // A copy would be one without the mark.
    can_store_copy: link.allow_download && !link.watermark ? 1 : 0,
    is_generated: link.invoice_id ? 1 : 0,
    saved_node_id: null
  });
  emit(db, 'share.received', {
    company_id: recipient.company_id,
    received_id: id,
    name: file.name,
    message,
    sender_id: caller.kind === 'person' ? caller.user.id : '',
    sender_name: nameOf(caller),
    source_company: company.name
  });
}

export const isMember = (db: Database, userId: string, companyId: string) =>
  db.one('SELECT 1 FROM members WHERE user_id = :userId AND company_id = :companyId', {
    userId,
    companyId
  }) !== undefined;

export function addReceived(db: Database, row: ReceivedRow) {
  db.insert('received_shares', { ...row, search_name: foldText(row.name) });
  fileByRules(db, row);
}

/** Puts a copy into a folder, with the rights of the caller there. */
export function saveReceived(visit: Visit, received: ReceivedRow, parentId: string | number) {
  if (!received.can_store_copy) throw new Refusal(403, 'COPY_FORBIDDEN', 'The sender does not allow copies');
  const folder = findTarget(visit, parentId);
  const { name, mime_type: type, hash, size } = received;
  const id = uploadInto(visit, folder, { name, type }, { hash, size }, { received: name });
  visit.db.update('received_shares', received.id, { saved_node_id: id });
  return id;
}

export type RuleRow = {
  id: string;
  name: string;
  source_company_id: string | null;
  shared_by_id: string | null;
  company_id: string;
  parent_node_id: number;
  is_active: number;
  priority: number;
  created_by: string;
  created_at: string;
  version: number;
};

/**
 * The first rule that fits files it, if whoever made the rule may still see what the company receives, and write there. A
 * rule without a condition fits nothing.
 */
function fileByRules(db: Database, received: ReceivedRow) {
  if (!received.can_store_copy) return;
  const now = received.shared_at;
  const rules = db.all<RuleRow>(
    `SELECT * FROM received_rules
     WHERE company_id = :companyId AND is_active
       AND (source_company_id IS NOT NULL OR shared_by_id IS NOT NULL)
       AND (source_company_id IS NULL OR source_company_id = :source) AND (shared_by_id IS NULL OR shared_by_id = :person)
     ORDER BY priority, id`,
    { companyId: received.company_id, source: received.source_company_id, person: received.shared_by }
  );
  for (const rule of rules) {
    const maker = actAs(db, rule, now);
    if (maker === 'rests') return;
    if (!maker || !holdsAny(maker.company.permissions, ['archive-document'])) {
      // It must not seem to be on. Whoever switches it on again answers for it.
      db.run('UPDATE received_rules SET is_active = 0, version = version + 1 WHERE id = :id', {
        id: rule.id
      });
      continue;
    }
    try {
      saveReceived(visitOf({ db, caller: maker.caller, now }), received, rule.parent_node_id);
    } catch (error) {
      // The folder is gone or closed: the document stays among the received ones, where it is seen.
      if (!(error instanceof Refusal)) throw error;
    }
    return;
  }
}
