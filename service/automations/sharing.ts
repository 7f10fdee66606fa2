import { v7 as newId } from 'uuid';
import type { ShareTriggerType, ShareWorkflowLog, ShareWorkflowScope } from '#contract/share-workflows.ts';
import type { Language } from '#contract/shapes.ts';
import { actAs, isDisabled, type Maker } from '../core/access.ts';
import { drivePermission } from '#contract/drive.ts';
import { findFreeName } from '#domain/drive-names.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { during, emit } from '../core/events.ts';
import type { StoreFile } from '../core/files.ts';
import { pageAddress } from '../core/handle.ts';
import { afterRest, again, defineJob, startJob } from '../core/jobs.ts';
import { companyLanguageOf } from '../core/language.ts';
import { drawOne } from '../core/pdf.ts';
import { eachInTurn } from '../core/pieces.ts';
import { Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { findNode, refuseTrashed, visitOf, type Found } from '../drive/nodes.ts';
import { currentHash } from '../drive/tree.ts';
import { fileNameOf } from '../invoices/documents.ts';
import { drawInvoicePdf } from '../invoices/pdf.ts';
import type { InvoiceRow } from '../invoices/store.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf, mendersOf } from '../notifications/receivers.ts';
import { addLink, stateOf, type LinkRow } from '../share/links.ts';
import { mailLink } from '../share/mailing.ts';
import { receiveDocuments } from '../share/receiving.ts';
import {
  findWaiting,
  findWorkflowRow,
  forgetFolder,
  listRecipients,
  pauseWorkflow,
  restWithFolder,
  scopeOf,
  sharingJob,
  shareSoon,
  withGeneral,
  type WorkflowRow
} from './store.ts';
import { mayAnswerFor } from './workflows.ts';

declare module '../core/events.ts' {
  interface EventMap {
    'workflow.shared': { companyId: string; workflowId: number; name: string };
    /** Somebody didn't get what a rule has shared; "unknown" where his server never said so. */
    'workflow.undelivered': {
      outcome: 'refused' | 'unknown';
      companyId: string;
      userId: string | null;
      workflowId: number;
      /** Who, or what couldn't be shared at all. */
      subjects: string[];
    };
  }
}

type Kind = 'node' | 'document' | 'invoice';
type Waiting = { kind: Kind; item_id: string; noted_at: string };
/** In whose name a rule shares. */
type Sharing = Maker & { db: Database; now: string; store: StoreFile };

/** While more arrives the mail waits, but not for ever. */
const stillArriving = 20_000;
const longestGathering = 20 * 60_000;

function take(
  db: Database,
  companyId: string,
  trigger: ShareTriggerType,
  targets: string[],
  item: { kind: Kind; id: string | number },
  now = new Date().toISOString()
) {
  const all = withGeneral(trigger, targets);
  for (const workflowId of findWaiting(db, companyId, trigger, all)) {
    const isNew = db.run(
      `INSERT OR IGNORE INTO share_workflow_items (workflow_id, kind, item_id, noted_at, trigger_type, targets)
       VALUES (:workflowId, :kind, :id, :now, :trigger, :targets)`,
      {
        ...{ workflowId, kind: item.kind, id: String(item.id), now, trigger },
        targets: JSON.stringify(all)
      }
    );
    if (isNew) shareSoon(db, companyId, workflowId);
  }
}

// ---- What rules hear

during('drive.uploaded', (db, { companyId, nodeId, folderId, isNew }) => {
  if (isNew) take(db, companyId, 'file_uploaded', [String(folderId)], { kind: 'node', id: nodeId });
});

during('document.archived', (db, { documentId }) => {
  const document = db.one<{ company_id: string; type_id: string | null }>(
    'SELECT company_id, type_id FROM archive_documents WHERE id = :documentId',
    { documentId }
  );
  if (!document) return;
  take(db, document.company_id, 'document_archived', [document.type_id ?? '-'], {
    kind: 'document',
    id: documentId
  });
});

function takeInvoice(db: Database, invoiceId: string, triggers: ShareTriggerType[]) {
  const invoice = db.one<InvoiceRow>('SELECT * FROM invoices WHERE id = :invoiceId', { invoiceId })!;
  const types = [invoice.type, ...(invoice.is_foreign ? ['foreign'] : [])];
  const targets = types.map((type) => `${invoice.sales_type} ${type}`);
  const now = new Date().toISOString();
  for (const trigger of triggers)
    take(db, invoice.company_id, trigger, targets, { kind: 'invoice', id: invoiceId }, now);
}

during('invoice.issued', (db, { companyId, invoiceId }) => {
  // Where there is no exchange nobody decides later: issuing a draft is its approval.
  const region = db.one<{ region: string }>('SELECT region FROM companies WHERE id = :companyId', {
    companyId
  })?.region;
  takeInvoice(db, invoiceId, region === 'eu' ? ['invoice_created', 'invoice_approved'] : ['invoice_created']);
});
during('invoice.received', (db, { invoiceId }) => takeInvoice(db, invoiceId, ['sef_sent']));

const byStatus: Record<string, ShareTriggerType[]> = {
  Sent: ['sef_sent'],
  Seen: ['sef_seen'],
  Approved: ['sef_approved', 'invoice_approved'],
  Rejected: ['sef_rejected'],
  Storno: ['sef_cancelled']
};
during('invoice.status-changed', (db, { invoiceId, to }) => {
  const triggers = byStatus[to];
  if (triggers) takeInvoice(db, invoiceId, triggers);
});

// A purchase that never was on the exchange is approved by whoever releases it for payment.
during('payable.approved', (db, { invoiceId }) => {
  const isOutside = db.one("SELECT 1 FROM invoices WHERE id = :invoiceId AND e_invoice_status = ''", {
    invoiceId
  });
  if (isOutside) takeInvoice(db, invoiceId, ['invoice_approved']);
});

during('drive.trashed', (db, { companyId, nodeId }) => restWithFolder(db, companyId, nodeId));
during('drive.deleted', (db, { companyId, nodeId }) => forgetFolder(db, companyId, nodeId));

// ---- What they do

defineJob<{ workflowId: number }>(
  sharingJob,
  async ({ service }, { workflowId }) => {
    const { db } = service;
    const row = findWorkflowRow(db, workflowId);
    if (!row?.is_active) return;
    const waiting = db.all<Waiting>(
      `SELECT kind, item_id, noted_at FROM share_workflow_items
       WHERE workflow_id = :workflowId AND shared_at IS NULL ORDER BY noted_at`,
      { workflowId }
    );
    if (waiting.length === 0) return;
    const [oldest, newest] = [waiting[0]!, waiting.at(-1)!].map(
      ({ noted_at: at }) => Date.now() - Date.parse(at)
    );
    if (newest! < stillArriving && oldest! < longestGathering)
      return again(new Date(Date.now() + stillArriving).toISOString());
    const now = new Date().toISOString();
    const maker = actAs(db, row, now);
    if (maker === 'rests') return afterRest();
    if (!maker) return db.transaction(() => pauseWorkflow(db, row, 'MAKER_LEFT'));
    if (!mayAnswerFor({ db, now, ...maker }, row))
      return db.transaction(() => pauseWorkflow(db, row, 'RIGHTS_LOST'));
    const { company } = maker;

    return service.files.storeDuring(async (store) => {
      const { files, notDrawn } = await collect({ ...maker, db, now, store }, scopeOf(row), waiting);
      return db.transaction(() => {
        // Somebody has changed the rule meanwhile: what it shares with whom is looked at again.
        if (findWorkflowRow(db, workflowId)?.version !== row.version) return again();
        db.run(
          `UPDATE share_workflow_items SET shared_at = :now,
             was_sent = kind || ' ' || item_id IN (SELECT value FROM json_each(:sent))
           WHERE workflow_id = :workflowId AND (kind, item_id) IN (
             SELECT value ->> 'kind', value ->> 'item_id' FROM json_each(:waiting))`,
          { workflowId, now, sent: JSON.stringify(files.map(keyOf)), waiting: JSON.stringify(waiting) }
        );
        for (const name of notDrawn) {
          for (const { email } of listRecipients(db, row.id))
            note(db, row, { item_name: name, recipient: email, status: 'failed', reason: 'not_drawn' }, now);
        }
        tellUndelivered(db, row, 'refused', notDrawn);
        if (files.length > 0) shareFiles(service, row, company, { files, waiting }, now);
      });
    });
  },
  { atOnce: 4, retryAfter: [60, 600, 3600], title: 'notifications.jobs.sharing' }
);

/** Several suppliers can use the same number. */
const nameOf = (invoice: InvoiceRow) =>
  fileNameOf(
    invoice.sales_type === 'purchase'
      ? { ...invoice, invoice_number: `${invoice.client_firm_name} ${invoice.invoice_number}`.trim() }
      : invoice,
    'pdf'
  );

/** What was taken up, as it is now. What was taken elsewhere since isn't meant any more. */
async function collect(maker: Sharing, scope: ShareWorkflowScope, waiting: Waiting[]) {
  const { db, company, store } = maker;
  const files: Shared[] = [];
  const notDrawn: string[] = [];
  await eachInTurn(waiting, async ({ kind, item_id: id }) => {
    try {
      if (kind === 'invoice') {
        const invoice = db.one<InvoiceRow>('SELECT * FROM invoices WHERE id = :id', { id });
        if (!invoice) return;
        const name = nameOf(invoice);
        const bytes = await drawOne(() => drawInvoicePdf(db, company, invoice)).catch((error) => {
          notDrawn.push(name);
          throw error;
        });
        files.push({ kind, id, name, mime_type: 'application/pdf', ...(await store(bytes)) });
      } else {
        const file = kind === 'node' ? findUpload(maker, scope, id) : findArchived(maker, scope, id);
        if (file) files.push(file);
      }
    } catch (error) {
      // It lies in the trash by now, or where its maker may share nothing, or its PDF can't be drawn.
      if (!(error instanceof Refusal)) throw error;
    }
  });
  return { files, notDrawn };
}

const isChosen = (chosen: string[], place: string) => chosen.length === 0 || chosen.includes(place);

function findUpload(maker: Sharing, { folder_ids: folders }: ShareWorkflowScope, id: string) {
  const node = findFile(maker, Number(id), drivePermission.share);
  return isChosen(folders, String(node.row.parent_id))
    ? { kind: 'node' as const, id, node_id: node.row.id, source_id: node.row.id, ...contentOf(maker, node) }
    : undefined;
}

function findArchived(maker: Sharing, { document_type_ids: types }: ShareWorkflowScope, id: string) {
  const document = maker.db.one<{ node_id: number | null; type_id: string | null }>(
    'SELECT node_id, type_id FROM archive_documents WHERE id = :id',
    { id }
  );
  if (!document?.node_id || !isChosen(types, document.type_id ?? '')) return;
  // Whoever archives sees the archive's files, and rules share them in his name.
  const node = findFile(maker, document.node_id, drivePermission.read);
  return { kind: 'document' as const, id, source_id: node.row.id, ...contentOf(maker, node) };
}

function findFile(maker: Sharing, nodeId: number, needed: number) {
  const node = findNode(visitOf(maker), nodeId, needed);
  refuseTrashed(node);
  return node;
}

const contentOf = ({ db }: Sharing, { row }: Found) => ({
  name: row.name,
  mime_type: row.mime_type,
  ...currentHash(db, row)!
});

type Shared = {
  kind: Kind;
  id: string;
  name: string;
  mime_type: string;
  size: number;
  hash: string;
  /** In the drive: its name is for those who may see it there. */
  source_id?: number;
  /** Where the link follows what happens to it there. */
  node_id?: number;
};

const keyOf = ({ kind, id }: Pick<Shared, 'kind' | 'id'>) => `${kind} ${id}`;

/** What a rule is called is for the company alone: whoever gets several documents reads what the first one is. */
const andMore: Record<Language, string> = {
  sr: 'i još #',
  en: 'and # more',
  de: 'und noch #',
  sl: 'in še #'
};

/** What people have got already, since another rule has heard of the same thing. */
function listKnown(db: Database, row: WorkflowRow, waiting: Waiting[], people: { email: string }[]) {
  const known = db.all<{ recipient: string; key: string }>(
    `SELECT recipient, others.kind || ' ' || others.item_id AS key
     FROM share_workflow_logs AS logs CROSS JOIN json_each(:waiting) AS own
       JOIN share_workflow_items AS others ON others.workflow_id = logs.workflow_id
         AND others.kind = own.value ->> 'kind' AND others.item_id = own.value ->> 'item_id'
       JOIN share_links ON share_links.id = logs.link_id
     WHERE logs.company_id = :companyId AND logs.workflow_id <> :id AND logs.created_at >= :first
       AND recipient IN (SELECT value FROM json_each(:addresses))
       AND logs.status <> 'failed' AND share_links.withdrawn_at IS NULL AND others.was_sent = 1
       AND others.shared_at = logs.created_at AND others.noted_at = own.value ->> 'noted_at'`,
    {
      id: row.id,
      companyId: row.company_id,
      first: waiting[0]!.noted_at,
      waiting: JSON.stringify(waiting),
      addresses: JSON.stringify(people.map(({ email }) => email))
    }
  );
  return new Set(known.map(({ recipient, key }) => `${recipient} ${key}`));
}

/**
 * In one change with the note that it is done, so a crash neither doubles nor swallows a mail. Whoever has some of the
 * files gets a link to the others.
 */
function shareFiles(
  service: Service,
  row: WorkflowRow,
  company: { id: string; name: string },
  { files, waiting }: { files: Shared[]; waiting: Waiting[] },
  now: string
) {
  const { db } = service;
  const people = listRecipients(db, row.id);
  const known = listKnown(db, row, waiting, people);
  const links = new Map<string, LinkRow>();
  const outcomes = people.map((recipient) => {
    const { email } = recipient;
    const news = files.filter((file) => !known.has(`${email} ${keyOf(file)}`));
    if (news.length === 0) {
      note(db, row, { ...headOf(files), recipient: email, status: 'known', reason: '' }, now);
      return { email, outcome: 'known' };
    }
    // What a file becomes is for him only while the rule shares with him, so the link to it is his own.
    const owner = news.some((file) => file.node_id) ? email : '';
    const key = [owner, ...news.map(keyOf)].join();
    const link = links.get(key) ?? linkTo(db, row, company, news, now);
    links.set(key, link);
    return { email, outcome: tell(service, row, company, link, recipient, news, now) };
  });
  for (const missed of ['refused', 'unknown'] as const) {
    const subjects = outcomes.filter(({ outcome }) => outcome === missed).map(({ email }) => email);
    tellUndelivered(db, row, missed, subjects);
  }
  db.run('UPDATE share_workflows SET last_run_at = :now WHERE id = :id', { id: row.id, now });
  // By the rule's name, since not everybody may know what files are called.
  if (row.notify_internally && links.size > 0)
    emit(db, 'workflow.shared', { companyId: company.id, workflowId: row.id, name: row.name });
}

function linkTo(db: Database, row: WorkflowRow, company: { id: string }, files: Shared[], now: string) {
  const [first, ...others] = files;
  const isOne = others.length === 0;
  return addLink(
    db,
    {
      company_id: company.id,
      kind: isOne ? 'file' : 'digest',
      ...(isOne && first!.node_id && { node_id: first!.node_id }),
      ...(isOne && first!.kind === 'document' && { document_id: first!.id }),
      ...(isOne && first!.kind === 'invoice' && { invoice_id: first!.id, invoice_artifact: 'auto' }),
      name: isOne
        ? first!.name
        : `${first!.name} ${andMore[companyLanguageOf(db, company.id)].replace('#', String(others.length))}`,
      allow_download: Boolean(row.allow_download),
      watermark: Boolean(row.watermark),
      password_hash: row.password_hash,
      expires_at: row.expires_in
        ? new Date(Date.parse(now) + row.expires_in * dayLength).toISOString()
        : null,
      created_by: row.created_by,
      created_at: now
    },
    isOne && first!.node_id
      ? []
      : withOwnNames(files).map(({ kind: _kind, id: _id, source_id: _source, ...file }) => file)
  );
}

/** Whoever downloads them together would keep only one of a name. */
function withOwnNames(files: Shared[]) {
  const taken = new Set<string>();
  return files.map((file) => {
    const isTaken = (name: string) => taken.has(name.toLowerCase());
    const name = isTaken(file.name) ? findFreeName(file.name, isTaken) : file.name;
    taken.add(name.toLowerCase());
    return { ...file, name };
  });
}

const statuses = { sent: 'sent', refused: 'failed', later: 'waiting', unknown: 'ambiguous' } as const;

function tell(
  service: Service,
  row: WorkflowRow,
  company: { id: string; name: string },
  link: LinkRow,
  recipient: { id: number; name: string; email: string },
  files: Shared[],
  now: string
) {
  const { db } = service;
  const url = pageAddress({ service, headers: {} }, `/s/${link.public_id}`);
  const outcome = mailLink(db, { company, link, url, sender: '', message: link.message, recipient, now });
  if (outcome !== 'refused') receiveDocuments({ db, now, company }, link, recipient.email, link.message);
  const id = note(
    db,
    row,
    {
      link_id: link.id,
      ...headOf(files),
      recipient: recipient.email,
      contact_id: recipient.id,
      status: statuses[outcome],
      reason: outcome === 'sent' ? '' : outcome
    },
    now
  );
  if (outcome === 'later') startJob(db, retryJob, { companyId: company.id }, { logId: id }, { at: soon() });
  return outcome;
}

function tellUndelivered(
  db: Database,
  { id, company_id: companyId, created_by: userId }: WorkflowRow,
  outcome: 'refused' | 'unknown',
  subjects: string[]
) {
  if (subjects.length > 0)
    emit(db, 'workflow.undelivered', { outcome, companyId, userId, workflowId: id, subjects });
}

const headOf = ([first, ...others]: Shared[]) => ({
  item_name: first!.name,
  node_id: first!.source_id,
  item_count: others.length + 1
});

type Note = {
  item_name: string;
  node_id?: number;
  recipient: string;
  contact_id?: number;
  status: ShareWorkflowLog['status'];
  reason: ShareWorkflowLog['reason'];
  item_count?: number;
  link_id?: string;
};

/** Keeps for the rule's list what has become of something. */
function note(db: Database, row: WorkflowRow, { item_count = 1, ...entry }: Note, now: string) {
  const id = newId();
  db.insert('share_workflow_logs', {
    id,
    company_id: row.company_id,
    workflow_id: row.id,
    created_at: now,
    item_count,
    ...entry
  });
  return id;
}

const soon = () => new Date(Date.now() + 60_000).toISOString();

const retryJob = 'WORKFLOW_MAIL_RETRY';
type WaitingLog = {
  workflow_id: number;
  link_id: string | null;
  recipient: string;
  created_at: string;
  company_id: string;
};

/** A busy server is asked again, until the last try has failed. */
defineJob<{ logId: string }>(
  retryJob,
  async ({ service }, { logId }) => {
    const { db } = service;
    const log = db.one<WaitingLog>(
      "SELECT * FROM share_workflow_logs WHERE id = :logId AND status = 'waiting'",
      { logId }
    );
    if (!log) return;
    const row = findWorkflowRow(db, log.workflow_id)!;
    if (isDisabled(db, row.company_id)) return afterRest();
    const link =
      log.link_id && db.one<LinkRow>('SELECT * FROM share_links WHERE id = :id', { id: log.link_id });
    const isMeant =
      row.is_active && listRecipients(db, log.workflow_id).some(({ email }) => email === log.recipient);
    // Taken back before it could arrive.
    if (!link || stateOf(db, link, new Date().toISOString()) !== 'open' || !isMeant)
      return db.transaction(() =>
        db.update('share_workflow_logs', logId, { status: 'failed', reason: 'withdrawn' })
      );
    const company = db.one<{ id: string; name: string }>('SELECT id, name FROM companies WHERE id = :id', {
      id: log.company_id
    })!;
    const outcome = db.transaction(() => {
      const result = mailLink(db, {
        company,
        link,
        url: pageAddress({ service, headers: {} }, `/s/${link.public_id}`),
        sender: '',
        message: link.message,
        recipient: { name: '', email: log.recipient },
        now: new Date().toISOString()
      });
      const isGivenUp = result === 'later' && Date.now() - Date.parse(log.created_at) > dayLength;
      db.update('share_workflow_logs', logId, {
        status: isGivenUp ? 'failed' : statuses[result],
        reason: result === 'sent' ? '' : result
      });
      const missed = isGivenUp ? 'refused' : result;
      if (missed === 'refused' || missed === 'unknown') tellUndelivered(db, row, missed, [log.recipient]);
      return isGivenUp ? 'refused' : result;
    });
    if (outcome === 'later') throw new Error('The recipient’s server is busy');
  },
  { atOnce: 8, retryAfter: [300, 1800, 7200, 21_600, 57_600], title: 'notifications.jobs.sharing' }
);

// Somebody has sent the link again by hand, perhaps to the right address by now.
during('share.link-mailed', (db, { linkId, email, outcome }) =>
  db.run(
    `UPDATE share_workflow_logs SET recipient = :email, status = :status, reason = :reason
     WHERE link_id = :linkId AND status IN ('failed', 'ambiguous') AND (recipient = :email COLLATE NOCASE OR contact_id = (
       SELECT id FROM share_contacts WHERE company_id = share_workflow_logs.company_id AND email = :email))`,
    {
      linkId,
      email,
      // Nobody tries again by itself what a person does.
      status: outcome === 'later' ? 'failed' : statuses[outcome],
      reason: outcome === 'sent' ? '' : outcome
    }
  )
);

notifyOn('workflow.shared', {
  type: 'workflow_shared',
  title: 'notifications.events.workflowShared',
  company: ({ companyId }) => companyId,
  receivers: ({ companyId }, db) => membersOf(db, companyId, { mayDo: ['settings-access'] }),
  groupKey: ({ workflowId }) => `workflow:${workflowId}`,
  content: ({ name, workflowId }) => ({
    subtitle: name,
    data: { path: `/company/workflows?workflowId=${workflowId}` }
  })
});

for (const [outcome, title] of [
  ['refused', 'notifications.events.workflowUndelivered'],
  ['unknown', 'notifications.events.workflowUnknown']
] as const) {
  notifyOn('workflow.undelivered', {
    type: 'workflow_undelivered',
    title,
    when: (missed) => missed.outcome === outcome,
    company: ({ companyId }) => companyId,
    receivers: ({ companyId, userId }, db) => mendersOf(db, companyId, userId),
    groupKey: ({ workflowId }) => `workflow-undelivered:${workflowId}:${outcome}`,
    content: ({ subjects, workflowId }) => ({
      subtitle: subjects.join(', '),
      data: { path: `/company/workflows?view=sent&rule=${workflowId}` }
    })
  });
}
