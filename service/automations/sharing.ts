import type { ShareWorkflowScope } from '#contract/share-workflows.ts';
import type { Language } from '#contract/shapes.ts';
import { actAs, type Maker } from '../core/access.ts';
import { drivePermission } from '#contract/drive.ts';
import { findFreeName } from '#domain/drive-names.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { emit } from '../core/events.ts';
import type { StoreFile } from '../core/files.ts';
import { afterRest, again, defineJob } from '../core/jobs.ts';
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
import { membersOf } from '../notifications/receivers.ts';
import { listWithLinks } from '../share/following.ts';
import { addLink, type LinkRow } from '../share/links.ts';
import { receiveDocuments } from '../share/receiving.ts';
import { listInformed, listLate } from './following.ts';
import { note, sendNoted } from './logs.ts';
import {
  findWorkflowRow,
  listRecipients,
  pauseWorkflow,
  scopeOf,
  sharingJob,
  type ItemKind,
  type WorkflowRow
} from './store.ts';
import { mayAnswerFor } from './workflows.ts';

declare module '../core/events.ts' {
  interface EventMap {
    'workflow.shared': { companyId: string; workflowId: number; name: string };
  }
}

type Waiting = {
  kind: ItemKind;
  item_id: string;
  noted_at: string;
  /** The rule has shared it before: now it is for those who have only an old version. */
  was_sent: number;
};
/** In whose name a rule shares. */
type Sharing = Maker & { db: Database; now: string; store: StoreFile };

/** While more arrives the mail waits, but not for ever. */
const stillArriving = 20_000;
const longestGathering = 20 * 60_000;

defineJob<{ workflowId: number }>(
  sharingJob,
  async ({ service }, { workflowId }) => {
    const { db } = service;
    const row = findWorkflowRow(db, workflowId);
    if (!row?.is_active) return;
    const waiting = db.all<Waiting>(
      `SELECT kind, item_id, noted_at, was_sent FROM share_workflow_items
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
        if (notDrawn.length > 0)
          emit(db, 'workflow.undelivered', {
            status: 'failed',
            companyId: row.company_id,
            userId: row.created_by,
            workflowId: row.id,
            subjects: notDrawn
          });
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
  await eachInTurn(waiting, async ({ kind, item_id: id, was_sent: wasSent }) => {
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
        // Wherever it lies by now, those who have it see what becomes of it.
        const place = wasSent ? { ...scope, folder_ids: [] } : scope;
        const file = kind === 'node' ? findUpload(maker, place, id) : findArchived(maker, scope, id);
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
  kind: ItemKind;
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

/** What people have got already, since another rule has heard of the same thing, or shares the same file. */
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
  const nodeIds = waiting.filter(({ kind }) => kind === 'node').map(({ item_id: id }) => id);
  const informed = listWithLinks(db, nodeIds).flatMap(({ id }) =>
    listInformed(db, id).map(({ email }) => ({
      recipient: email,
      key: keyOf({ kind: 'node', id: String(id) })
    }))
  );
  return new Set([...known, ...informed].map(({ recipient, key }) => `${recipient} ${key}`));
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
  const late = new Map(
    waiting
      .filter(({ was_sent: wasSent }) => wasSent)
      .map(({ kind, item_id: id }) => [keyOf({ kind, id }), listLate(db, Number(id))])
  );
  const links = new Map<string, LinkRow>();
  const letters = people.flatMap((recipient) => {
    const { email } = recipient;
    const meant = files.filter((file) => late.get(keyOf(file))?.has(email.toLowerCase()) ?? true);
    if (meant.length === 0) return [];
    const news = meant.filter((file) => !known.has(`${email} ${keyOf(file)}`));
    if (news.length === 0) {
      note(db, row, { ...headOf(meant), recipient: email, status: 'known', reason: '' }, now);
      return [];
    }
    // What a file becomes is for him only while the rule shares with him, so the link to it is his own.
    const owner = news.some((file) => file.node_id) ? email : '';
    const key = [owner, ...news.map(keyOf)].join();
    const link = links.get(key) ?? linkTo(db, row, company, news, now);
    links.set(key, link);
    const letter = { link_id: link.id, recipient: email, contact_id: recipient.id };
    const id = note(db, row, { ...headOf(news), ...letter, status: 'waiting', reason: '' }, now);
    return { id, link, email };
  });
  const sent = sendNoted(
    service,
    letters.map(({ id }) => id)
  );
  const refused = new Set(sent.filter(({ status }) => status === 'failed').map(({ id }) => id));
  for (const { id, link, email } of letters)
    if (!refused.has(id)) receiveDocuments({ db, now, company }, link, email, link.message);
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

const headOf = ([first, ...others]: Shared[]) => ({
  item_name: first!.name,
  node_id: first!.source_id,
  item_count: others.length + 1
});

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
