import { v7 as newId } from 'uuid';
import words from '../../interface/messages/accountantCenter.json' with { type: 'json' };
import { deliveryDocTypes } from '#contract/accountant-delivery.ts';
import type { FiscalReceiptDetail } from '#contract/fiscal-receipts.ts';
import { buildAccountDeliveryShareLink, isReusableAccountDeliveryLink } from '#domain/delivery-link.ts';
import { userIdOf, type Caller, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { emit } from '../core/events.ts';
import type { StoreFile } from '../core/files.ts';
import { pageAddress } from '../core/handle.ts';
import { afterRest, again, defineJob } from '../core/jobs.ts';
import { companyLanguageOf } from '../core/language.ts';
import { drawOne } from '../core/pdf.ts';
import { eachInTurn } from '../core/pieces.ts';
import { Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { drawDespatchPdf } from '../despatch/pdf.ts';
import type { AdviceRow } from '../despatch/store.ts';
import { findNode, refuseTrashed, visitOf } from '../drive/nodes.ts';
import { currentHash } from '../drive/tree.ts';
import { readReceiptDetail, type ReceiptRow } from '../fiscal-receipts/records.ts';
import { fileNameOf } from '../invoices/documents.ts';
import { drawInvoicePdf } from '../invoices/pdf.ts';
import type { InvoiceRow } from '../invoices/store.ts';
import { listRuleLinks } from '../share/following.ts';
import { addLink, setFiles, stateOf, type LinkRow } from '../share/links.ts';
import { mailTexts, sendDeliveries } from './deliveries.ts';
import './following.ts';
import { mayAnswerFor } from './makers.ts';
import { findMaker, pauseIfChanged } from './pausing.ts';
import { deliveryJob, listOutdated } from './queue.ts';
import {
  addressesOf,
  areSame,
  destinationOf,
  findRule,
  includesAddress,
  linkedAddresses,
  recipientsOf,
  scheduleOf,
  type ItemRow,
  type RuleRow
} from './store.ts';

type Maker = {
  service: Service;
  db: Database;
  /** In whose name they are shared. */
  caller: Caller;
  company: CompanyAccess;
  now: string;
  store: StoreFile;
};

const kindOf = ({ doc_type: type }: ItemRow) =>
  type === 'drive_file' ? 'node' : type.endsWith('_invoice') ? 'invoice' : 'record';
const artifactOf = (item: ItemRow) => (kindOf(item) === 'invoice' ? 'pdf' : '');

/** What somebody has looked through stays as he has seen it. Other files are shown as they are now. */
const followsDrive = ({ doc_type: type, reviewed_hash: reviewed }: ItemRow) =>
  type === 'drive_file' && reviewed === null;

/** An invoice stays as it is, so the link that was made before serves again if it still leads there. */
const findInvoiceLink = ({ db, company, now }: Maker, item: ItemRow) =>
  kindOf(item) === 'invoice'
    ? db
        .all<LinkRow>(
          `SELECT * FROM share_links WHERE company_id = :companyId AND withdrawn_at IS NULL AND invoice_id = :id
           ORDER BY created_at DESC`,
          { companyId: company.id, id: item.doc_id }
        )
        .find((link) =>
          isReusableAccountDeliveryLink(
            {
              ...link,
              is_active: stateOf(db, link, now) === 'open',
              has_password: link.password_hash !== null,
              allow_download: Boolean(link.allow_download),
              watermark: Boolean(link.watermark)
            },
            artifactOf(item)
          )
        )
    : undefined;

function makeLink({ db, caller, company, now }: Maker, { item, content }: Ready) {
  const { node_id: nodeId, ...parameters } = buildAccountDeliveryShareLink(kindOf(item), item.doc_id, {
    invoiceArtifact: artifactOf(item)
  }) as ReturnType<typeof buildAccountDeliveryShareLink> & { node_id?: string };
  const { files, details, linkKind } = content;
  const link = {
    company_id: company.id,
    kind: linkKind ?? 'file',
    ...parameters,
    ...(nodeId && { node_id: Number(nodeId) }),
    ...(details && { details: JSON.stringify(details) }),
    created_by: userIdOf(caller) ?? null,
    created_at: now
  };
  return addLink(db, link, files);
}

type Ready = { item: ItemRow; content: Content };
type Content = {
  /** None where the link shows the drive's. */
  files: { name: string; mime_type: string; size: number; hash: string }[];
  known?: LinkRow;
  details?: object;
  linkKind?: LinkRow['kind'];
};

async function contentOf(maker: Maker, item: ItemRow): Promise<Content> {
  const { service, db, caller, company, now, store } = maker;
  const pdfOf = async (name: string, draw: () => Promise<Uint8Array>) => ({
    files: [{ name, mime_type: 'application/pdf', ...(await store(await drawOne(draw))) }]
  });
  const byId = <Row>(table: string) =>
    db.one<Row>(`SELECT * FROM ${table} WHERE id = :id AND company_id = :companyId`, {
      id: item.doc_id,
      companyId: company.id
    });
  const gone = () => new Refusal(404, 'DOCUMENT_GONE', 'This document was deleted');
  if (followsDrive(item)) return { files: [] };
  if (item.doc_type === 'drive_file') {
    const { row } = findNode(visitOf({ db, caller, now }), item.doc_id);
    return { files: [{ name: row.name, mime_type: row.mime_type, ...currentHash(db, row)! }] };
  }
  if (item.doc_type === 'fiscal_receipt') {
    const row = byId<ReceiptRow>('fiscal_receipts');
    if (!row) throw gone();
    const receipt = readReceiptDetail(db, company, item.doc_id);
    const name = [receipt.pfr_number, receipt.vendor_name].filter(Boolean).join(' ');
    // Of a photographed one its picture is the receipt.
    const file = row.picture_hash
      ? {
          name: `${name}.jpg`,
          mime_type: 'image/jpeg',
          ...(await store(service.files.read(row.picture_hash)))
        }
      : { name: `${name}.txt`, mime_type: 'text/plain', ...(await store(Buffer.from(textOf(receipt)))) };
    return {
      linkKind: 'fiscal_receipt',
      files: [file],
      details: {
        fiscal_receipt: {
          number: receipt.pfr_number,
          seller: receipt.vendor_name,
          issued_at: receipt.issued_at,
          total: Number(receipt.total_amount),
          currency: receipt.currency,
          items: receipt.items.map(({ name, quantity, unit_price: price, total }) => ({
            name,
            quantity,
            price,
            total
          }))
        }
      }
    };
  }
  if (item.doc_type.endsWith('_invoice')) {
    const row = byId<InvoiceRow>('invoices');
    if (!row) throw gone();
    const known = findInvoiceLink(maker, item);
    return known
      ? { files: [], known }
      : pdfOf(fileNameOf(row, 'pdf'), () => drawInvoicePdf(db, company, row));
  }
  const row = byId<AdviceRow>('despatch_advices');
  if (!row) throw gone();
  return pdfOf(`${item.name}.pdf`, () => drawDespatchPdf(db, row));
}

/** As it was printed; where that isn't known, what is. */
const textOf = ({
  journal,
  vendor_name: seller,
  pfr_number: number,
  issued_at: at,
  ...paid
}: FiscalReceiptDetail) =>
  journal || [seller, number, dayOf(at), `${paid.total_amount} ${paid.currency}`].filter(Boolean).join('\n');

/** Whether a file is still the one that was looked through. */
function checkFile({ db, caller, now }: Maker, item: ItemRow) {
  if (item.doc_type !== 'drive_file') return true;
  const node = findNode(visitOf({ db, caller, now }), item.doc_id);
  refuseTrashed(node);
  return item.reviewed_hash === null || currentHash(db, node.row)?.hash === item.reviewed_hash;
}

const statusOf = (db: Database, { id }: ItemRow) =>
  db.one<ItemRow>('SELECT status FROM delivery_items WHERE id = :id', { id })?.status;

/** Sends what is ready: one mail to each address, with a link for each document. */
export async function deliverItems(
  service: Service,
  items: ItemRow[],
  by: { caller: Caller; company: CompanyAccess }
) {
  const { db } = service;
  const now = new Date().toISOString();
  let sent = 0;
  /** Files by their rules: not everybody who hears of it may know what they are called. */
  const lost = new Set<string>();
  await service.files.storeDuring(async (store) => {
    const maker: Maker = { service, db, ...by, now, store };
    const ready: Ready[] = [];
    await eachInTurn(items, async (item) => {
      try {
        if (checkFile(maker, item)) ready.push({ item, content: await contentOf(maker, item) });
        else
          db.update('delivery_items', item.id, {
            status: 'needs_review',
            reason: 'CHANGED',
            reviewed_hash: null
          });
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        db.update('delivery_items', item.id, { status: 'failed', reason: error.code });
        lost.add(item.doc_type === 'drive_file' ? findRule(db, item.rule_id)!.name : item.name);
      }
    });
    db.transaction(() => {
      // Somebody may have sent or excluded one while its content was drawn.
      const waiting = ready.filter(({ item }) => statusOf(db, item) === item.status);
      for (const { item } of waiting) {
        db.update('delivery_items', item.id, { status: 'sent', reason: '' });
      }
      const addresses = [...new Set(waiting.flatMap(({ item }) => addressesOf(item)))];
      const deliveries = addresses.flatMap((recipient) => {
        const forHim = waiting.filter(({ item }) => addressesOf(item).includes(recipient));
        return writeDelivery(maker, recipient, forHim) ?? [];
      });
      sendDeliveries(service, deliveries);
      if (lost.size > 0)
        emit(db, 'delivery.failed', {
          companyId: by.company.id,
          subject: [...[...lost].slice(0, 5), ...(lost.size > 5 ? ['…'] : [])].join(', '),
          status: 'failed'
        });
      // A server that refuses at once has sent some back.
      sent = waiting.filter(({ item }) => statusOf(db, item) === 'sent').length;
    });
  });
  return sent;
}

const isOnlyFor = (db: Database, { id }: LinkRow, recipients: string[]) =>
  !db.one(
    `SELECT 1 FROM (
       SELECT email FROM share_deliveries WHERE link_id = :id
       UNION SELECT recipient FROM delivered_documents WHERE link_id = :id
     ) WHERE email COLLATE NOCASE NOT IN (SELECT value FROM json_each(:recipients))`,
    { id, recipients: JSON.stringify(recipients) }
  );

/**
 * The link by which somebody gets a document; none where he has one that goes on showing it as it is. Each has his own to a
 * file that may change: it changes no more once he gets nothing any more.
 */
function linkFor(maker: Maker, recipient: string, ready: Ready): LinkRow | undefined {
  const { db, now } = maker;
  const { item, content } = ready;
  const delivered = db.one<{ link_id: string | null }>(
    `SELECT link_id FROM delivered_documents
     WHERE company_id = :companyId AND recipient = :recipient AND doc_type = :type AND doc_id = :id`,
    { companyId: item.company_id, recipient, type: item.doc_type, id: item.doc_id }
  );
  const link = db.one<LinkRow>('SELECT * FROM share_links WHERE id = :id', { id: delivered?.link_id });
  // Of some that were sent long ago nobody knows the link.
  if (delivered && !link) return;
  if (link && stateOf(db, link, now) === 'open') {
    // After a new name alone, nobody is sent the same again.
    const isCurrent = () =>
      listRuleLinks(db, Number(item.doc_id)).some((one) => one.id === link.id && one.is_current);
    if (item.doc_type !== 'drive_file' || isCurrent()) return;
    if (!followsDrive(item) && isOnlyFor(db, link, addressesOf(item))) {
      setFiles(db, link.id, content.files);
      return;
    }
  }
  return content.known ?? makeLink(maker, ready);
}

/** One mail with all that somebody hasn't got yet. */
function writeDelivery(maker: Maker, recipient: string, documents: Ready[]) {
  const { service, db, company, now } = maker;
  // Several rules may have taken the same.
  const each = new Map(documents.map((ready) => [`${ready.item.doc_type} ${ready.item.doc_id}`, ready]));
  const fresh = [...each.values()].flatMap((ready) => {
    const link = linkFor(maker, recipient, ready);
    return link ? { item: ready.item, link } : [];
  });
  if (fresh.length === 0) return;
  const language = companyLanguageOf(db, company.id);
  const lines = deliveryDocTypes.flatMap((type) => {
    const ofType = fresh.filter(({ item }) => item.doc_type === type);
    const links = ofType.map(
      ({ item, link }) => `${item.name}: ${pageAddress({ service, headers: {} }, `/s/${link.public_id}`)}`
    );
    return links.length > 0 ? [`${words.types[type][language]}:`, ...links] : [];
  });
  const id = newId();
  const rules = [...new Set(fresh.map(({ item }) => findRule(db, item.rule_id)?.name ?? ''))];
  db.insert('deliveries', {
    id,
    company_id: company.id,
    rule_name: rules.filter(Boolean).join(', '),
    recipient,
    text: [mailTexts[language].hello, ...lines].join('\n\n'),
    documents: JSON.stringify(
      fresh.map(({ item: { name, doc_type, doc_id }, link }) => ({
        name,
        doc_type,
        doc_id,
        link_id: link.id
      }))
    ),
    status: 'waiting',
    created_at: now
  });
  const { firm_id, linked } = linkedAddresses(db, company.id);
  const firmId = includesAddress(linked, recipient) ? firm_id : null;
  for (const { item, link } of fresh) {
    db.run(
      `INSERT OR REPLACE INTO delivered_documents (company_id, recipient, doc_type, doc_id, delivery_id, link_id, firm_id)
       VALUES (:companyId, :recipient, :type, :docId, :id, :linkId, :firmId)`,
      {
        ...{ companyId: company.id, recipient, type: item.doc_type, docId: item.doc_id },
        ...{ id, linkId: link.id, firmId }
      }
    );
  }
  return id;
}

/**
 * What waits goes where the rule sends now, and never to an accountant who has left. Somebody who has looked it through
 * did so for other addresses, and is asked again.
 */
function followRecipients(db: Database, rule: RuleRow) {
  const isReviewed = destinationOf(rule).require_review;
  const recipients = recipientsOf(db, rule);
  const known = db.all<{ seen: string }>(
    "SELECT DISTINCT recipients AS seen FROM delivery_items WHERE rule_id = :id AND status = 'ready'",
    { id: rule.id }
  );
  for (const { seen } of known) {
    if (areSame(JSON.parse(seen) as string[], recipients)) continue;
    db.run(
      `UPDATE delivery_items SET recipients = :recipients, status = :status, reason = :reason
       WHERE rule_id = :ruleId AND status = 'ready' AND recipients = :seen`,
      {
        ruleId: rule.id,
        seen,
        recipients: JSON.stringify(recipients),
        status: isReviewed ? 'needs_review' : 'ready',
        reason: isReviewed ? 'RECIPIENTS_CHANGED' : ''
      }
    );
  }
}

const mostAtOnce = 500;

defineJob<{ ruleId: string; schedule: string }>(
  deliveryJob,
  async ({ service }, { ruleId, schedule }) => {
    const { db } = service;
    const rule = findRule(db, ruleId);
    if (!rule?.is_enabled || schedule !== scheduleOf(rule)) return;
    const now = new Date().toISOString();
    const maker = findMaker(db, rule, now, (one) => mayAnswerFor({ db, now, ...one }, rule));
    if (maker === 'rests') return afterRest();
    if (!maker || pauseIfChanged(db, rule)) return;
    followRecipients(db, rule);
    const items = db.all<ItemRow>(
      "SELECT * FROM delivery_items WHERE rule_id = :ruleId AND status = 'ready' ORDER BY created_at LIMIT :mostAtOnce",
      { ruleId, mostAtOnce }
    );
    const outdated = destinationOf(rule).require_review ? [] : listOutdated(db, rule);
    await deliverItems(service, [...items, ...outdated], maker);
    return items.length === mostAtOnce ? again() : undefined;
  },
  { atOnce: 4, retryAfter: [60, 600, 3600], title: 'notifications.jobs.accountantDelivery' }
);
