import { v7 as newId } from 'uuid';
import type { ReceivedShareRule } from '#contract/share-received.ts';
import { foldText } from '#domain/search-text.ts';
import { ownersOf } from '../account/password-links.ts';
import { actAs, holdsAny, isDisabled, nameOf, userIdOf, type Caller } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during, emit } from '../core/events.ts';
import { afterRest, defineJob, growingPauses, startJob } from '../core/jobs.ts';
import { eachInTurn } from '../core/pieces.ts';
import { Refusal } from '../core/refusal.ts';
import { foldersSql } from '../drive/events.ts';
import { findTarget, visitOf, type Visit } from '../drive/nodes.ts';
import { uploadInto } from '../drive/tree.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import { listSharedFiles, stateOf, type LinkRow } from './links.ts';
import './paused-rules.ts';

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

/**
 * Whose address it is, and the other company that he works for: of several the first in which he can work now, not every
 * colleague that he has.
 */
export const findRecipient = (db: Database, email: string, senderId: string) =>
  db.one<{ user_id: string; company_id: string }>(
    `SELECT user_id, company_id FROM members JOIN companies ON companies.id = company_id
     WHERE user_id IN (SELECT value FROM json_each(:owners)) AND company_id <> :senderId
     ORDER BY disabled_at IS NOT NULL, members.created_at, members.id LIMIT 1`,
    { owners: JSON.stringify(ownersOf(db, email).map(({ id }) => id)), senderId }
  );

type Sending = {
  db: Database;
  now: string;
  company: { id: string; name: string };
  /** Who shares it; nobody where a rule does. */
  caller?: Caller;
};

/**
 * What is sent to somebody who works in another company here arrives there, with one notice. Links with a password, or for
 * so many views, stay links: the sender means the one person who gets it, and not her company. Answers whether that person
 * finds it there.
 */
export function receiveDocuments(
  { db, now, company, caller }: Sending,
  link: LinkRow,
  email: string,
  message: string
) {
  const isForOne = link.password_hash !== null || link.max_views !== null;
  if (!['file', 'digest'].includes(link.kind) || isForOne) return false;
  const recipient = findRecipient(db, email, company.id);
  // What a company sends its own people is none of another one's business.
  if (!recipient || isMember(db, recipient.user_id, company.id)) return false;
  const senderId = (caller && userIdOf(caller)) ?? null;
  const arrived = listSharedFiles(db, link)
    .map((file) => ({
      id: newId(),
      company_id: recipient.company_id,
      source_company_id: company.id,
      shared_by: senderId,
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
    }))
    .filter((row) => !joinKnown(db, row));
  for (const row of arrived) addReceived(db, row);
  const [first, ...others] = arrived;
  if (first) {
    emit(db, 'share.received', {
      company_id: recipient.company_id,
      received_id: first.id,
      name: others.length === 0 ? first.name : link.name,
      message,
      sender_id: senderId ?? '',
      sender_name: caller ? nameOf(caller) : '',
      source_company: company.name
    });
  }
  return membersOf(db, recipient.company_id, { mayDo: ['archive-document'] }).includes(recipient.user_id);
}

/**
 * Colleagues may get the same link, or each one of his own, and all of them again: their company has a document once, for
 * as long as any of its links is open. What comes with other words or rights is sent anew.
 */
function joinKnown(db: Database, row: ReceivedRow) {
  const { company_id: companyId, source_company_id: senderId, hash, link_id: linkId } = row;
  const known = db
    .all<ReceivedRow & { isLinked: number }>(
      `SELECT *, link_id = :linkId OR EXISTS
         (SELECT 1 FROM received_links WHERE received_id = received_shares.id AND link_id = :linkId) AS isLinked
       FROM received_shares WHERE company_id = :companyId AND source_company_id = :senderId AND hash = :hash`,
      { companyId, senderId, hash, linkId }
    )
    .find(
      (one) =>
        one.isLinked || (terms.every((name) => one[name] === row[name]) && isOpen(db, one, row.shared_at))
    );
  if (!known) return false;
  db.run('INSERT OR IGNORE INTO received_links (received_id, link_id) VALUES (:id, :linkId)', {
    id: known.id,
    linkId
  });
  return true;
}

const terms = ['name', 'message', 'can_save', 'can_store_copy'] as const;

export const isMember = (db: Database, userId: string, companyId: string) =>
  db.one('SELECT 1 FROM members WHERE user_id = :userId AND company_id = :companyId', {
    userId,
    companyId
  }) !== undefined;

export function addReceived(db: Database, row: ReceivedRow) {
  db.insert('received_shares', { ...row, search_name: foldText(row.name) });
  fileByRules(db, row);
}

export const linkOf = (db: Database, { link_id: id }: ReceivedRow) =>
  id === null ? undefined : db.one<LinkRow>('SELECT * FROM share_links WHERE id = :id', { id });

/** Until its sender takes it back, or his links have run out. */
export function isOpen(db: Database, { id, link_id: linkId }: ReceivedRow, now: string) {
  const links = db.all<LinkRow>(
    `SELECT * FROM share_links
     WHERE id = :linkId OR id IN (SELECT link_id FROM received_links WHERE received_id = :id)`,
    { id, linkId }
  );
  const isClosed = (link: LinkRow) => ['withdrawn', 'empty', 'expired'].includes(stateOf(db, link, now));
  return links.length === 0 || !links.every(isClosed);
}

/** Puts a copy into a folder, with the rights of the caller there. */
export function saveReceived(visit: Visit, received: ReceivedRow, parentId: string | number) {
  if (!received.can_store_copy) throw new Refusal(403, 'COPY_FORBIDDEN', 'The sender does not allow copies');
  const folder = findTarget(visit, parentId);
  const { name, mime_type: type, hash, size } = received;
  const id = uploadInto(visit, folder, { name, type }, { hash, size }, { received: name });
  visit.db.update('received_shares', received.id, { saved_node_id: id, waits_for: null });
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
  paused_reason: ReceivedShareRule['paused_reason'];
  priority: number;
  created_by: string;
  created_at: string;
  version: number;
};

/** A rule without a condition fits nothing. */
const fits = `(rules.source_company_id IS NOT NULL OR rules.shared_by_id IS NOT NULL)
  AND (rules.source_company_id IS NULL OR rules.source_company_id = received.source_company_id)
  AND (rules.shared_by_id IS NULL OR rules.shared_by_id = received.shared_by)`;

/** The first rule that fits files it. What comes while that one is paused, or the company disabled, waits for it. */
function fileByRules(db: Database, received: ReceivedRow) {
  if (!received.can_store_copy) return;
  const rule = db.one<RuleRow>(
    `SELECT rules.* FROM received_rules rules JOIN received_shares received USING (company_id)
     WHERE received.id = :id AND (is_active OR paused_reason <> '') AND ${fits} ORDER BY priority, rules.id LIMIT 1`,
    { id: received.id }
  );
  if (!rule) return;
  db.update('received_shares', received.id, { waits_for: rule.id });
  if (isDisabled(db, rule.company_id)) fileWaiting(db, rule);
  else fileBy(db, rule, received, received.shared_at);
}

/** If whoever made the rule may still see what the company receives, and write there. */
function fileBy(db: Database, rule: RuleRow, received: ReceivedRow, now: string) {
  if (!rule.is_active) return;
  const maker = actAs(db, rule, now);
  if (maker === 'rests') return;
  if (!maker) return pauseRule(db, rule, 'MAKER_LEFT');
  if (!holdsAny(maker.company.permissions, ['archive-document'])) return pauseRule(db, rule, 'RIGHTS_LOST');
  try {
    saveReceived(visitOf({ db, caller: maker.caller, now }), received, rule.parent_node_id);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    if (error.code === 'IN_TRASH') return pauseRule(db, rule, 'TARGET_TRASHED');
    if (error.status === 403 || error.status === 404) return pauseRule(db, rule, 'RIGHTS_LOST');
    // There is no room: the document stays among the received ones, where it is seen.
    db.update('received_shares', received.id, { waits_for: null });
  }
}

/** It must not seem to be on. Whoever switches it on again answers for it. */
function pauseRule(db: Database, rule: RuleRow, reason: Exclude<RuleRow['paused_reason'], ''>) {
  db.run(
    'UPDATE received_rules SET is_active = 0, paused_reason = :reason, version = version + 1 WHERE id = :id',
    { id: rule.id, reason }
  );
  emit(db, 'rule.paused', {
    companyId: rule.company_id,
    name: rule.name,
    receivers: membersOf(db, rule.company_id, { mayDo: ['archive-document'] }),
    path: '/company/shared-with-me?rules=true',
    groupKey: `received-rule:${rule.id}`
  });
}

// What rested only since its folder lay in the trash goes on.
during('drive.restored', (db, { nodeId: id }) => {
  const rules = db.all<RuleRow>(
    `${foldersSql} SELECT * FROM received_rules
     WHERE paused_reason = 'TARGET_TRASHED' AND parent_node_id IN (SELECT id FROM folders)`,
    { id }
  );
  for (const rule of rules) {
    db.update('received_rules', rule.id, { is_active: 1, paused_reason: '', version: rule.version + 1 });
    fileWaiting(db, rule);
  }
});

const job = 'RECEIVED_FILING';

/** Files what waits for a rule, once its company works. */
export const fileWaiting = (db: Database, { id: ruleId, company_id: companyId }: RuleRow) =>
  startJob(db, job, { companyId }, { ruleId }, { line: `received ${ruleId}`, unlessWaiting: true });

defineJob<{ ruleId: string }>(
  job,
  async ({ service: { db } }, { ruleId }) => {
    const findRule = () => db.one<RuleRow>('SELECT * FROM received_rules WHERE id = :ruleId', { ruleId });
    const companyId = findRule()?.company_id;
    if (!companyId) return;
    const waiting = db.all<{ id: string }>(
      'SELECT id FROM received_shares WHERE waits_for = :ruleId ORDER BY id',
      { ruleId }
    );
    await eachInTurn(waiting, ({ id }) =>
      db.transaction(() => {
        const now = new Date().toISOString();
        const rule = findRule();
        // Somebody may have saved it himself meanwhile, or changed the rule.
        const received = db.one<ReceivedRow>(
          `SELECT received.* FROM received_shares received JOIN received_rules rules ON rules.id = waits_for
           WHERE received.id = :id AND waits_for = :ruleId AND ${fits}`,
          { id, ruleId }
        );
        if (rule && received && isOpen(db, received, now)) fileBy(db, rule, received, now);
      })
    );
    if (isDisabled(db, companyId)) return afterRest();
  },
  { retryAfter: growingPauses, title: 'notifications.jobs.receivedFiling' }
);
