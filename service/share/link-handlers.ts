import { drivePermission } from '#contract/drive.ts';
import { createShareLink, listShareLinks, sendShareLink, withdrawShareLink } from '#contract/share.ts';
import { isAccountDelivery } from '#domain/delivery-link.ts';
import { foldText } from '#domain/search-text.ts';
import { hashPassword } from '../account/passwords.ts';
import { holdsAny, nameOf, type CompanyAccess } from '../core/access.ts';
import { Conditions } from '../core/conditions.ts';
import { dayLength } from '../core/days.ts';
import { companyOf, handle, handleSlowly, type Call, type CallContext } from '../core/handle.ts';
import { mailStatuses, sendMail, type MailOutcome } from '../core/outbox.ts';
import { forbidden, notFound, Refusal } from '../core/refusal.ts';
import { writeLog } from '../drive/log.ts';
import { findNode, nameFor, refuseTrashed, visitOf, whereIs, type NodeRow } from '../drive/nodes.ts';
import { toNodeId } from '../drive/rights.ts';
import { during, emit } from '../core/events.ts';
import { currentHash } from '../drive/tree.ts';
import { fileNameOf, xmlOf } from '../invoices/documents.ts';
import { drawInvoicePdf } from '../invoices/pdf.ts';
import { findInvoice } from '../invoices/store.ts';
import {
  addLink,
  documentNameSql,
  knowsDocument,
  mayManageLink,
  showLink,
  stateOf,
  type LinkRow,
  type SharedFile
} from './links.ts';
import { noteMailed, writeMail } from './mailing.ts';
import { receiveDocuments } from './receiving.ts';
import { canBeMarked } from './watermark.ts';
import './tables.ts';

const { share } = drivePermission;

declare module '../core/events.ts' {
  interface EventMap {
    /** Somebody has sent a link by mail. */
    'share.link-mailed': { linkId: string; email: string; outcome: MailOutcome };
  }
}

companyOf(
  'shareLinkId',
  (db, id) => db.one<LinkRow>('SELECT company_id FROM share_links WHERE id = :id', { id })?.company_id
);

type Creation = Call<typeof createShareLink>;
type Target = { name: string; type: string } & Pick<
  Partial<LinkRow>,
  'node_id' | 'document_id' | 'invoice_id' | 'invoice_artifact'
> & {
    files: Omit<SharedFile, 'id'>[];
  };

/** What the link is for, once it is sure that the caller may share it. */
async function findTarget(call: Creation): Promise<Target> {
  const { service, db, company, body, storeFile } = call;
  const named = [body.node_id, body.document_id, body.invoice_id].filter(Boolean);
  if (named.length !== 1)
    throw new Refusal(400, 'SHARE_TARGET_REQUIRED', 'A link leads to one file, document or invoice');
  if (body.node_id) {
    const node = findNode(visitOf(call), body.node_id, share);
    refuseTrashed(node);
    if (!node.row.is_file)
      throw new Refusal(409, 'NOT_A_FILE', 'Folders are shared with companies, not by a link');
    return { node_id: node.row.id, name: node.row.name, type: node.row.mime_type, files: [] };
  }
  if (body.document_id) return findArchived(call, body.document_id);
  if (!body.invoice_id) throw notFound('This invoice');
  const row = findInvoice(db, company.id, body.invoice_id);
  const isXml = body.invoice_artifact === 'xml';
  const content = await (isXml ? xmlOf(service, company, row) : drawInvoicePdf(db, company, row));
  const name = fileNameOf(row, isXml ? 'xml' : 'pdf');
  const type = isXml ? 'application/xml' : 'application/pdf';
  const files = [{ name, mime_type: type, ...(await storeFile(content)) }];
  return { invoice_id: row.id, invoice_artifact: body.invoice_artifact ?? 'auto', name, type, files };
}

/** What is archived never changes, so the link keeps the file itself. */
function findArchived({ db, company }: Creation, documentId: string): Target {
  const node = db.one<NodeRow>(
    `SELECT * FROM drive_nodes WHERE document_id = :documentId AND workspace_id IN
       (SELECT id FROM drive_workspaces WHERE company_id = :companyId)`,
    { documentId, companyId: company.id }
  );
  const content = node && currentHash(db, node);
  if (!content || !holdsAny(company.permissions, ['archive-document'])) throw notFound('This document');
  const { name, mime_type: type } = node;
  return { document_id: documentId, name, type, files: [{ name, mime_type: type, ...content }] };
}

handleSlowly(createShareLink, async (call) => {
  const { db, company, user, body, now, change } = call;
  const target = await findTarget(call);
  if (body.watermark && !canBeMarked(target.type)) {
    throw new Refusal(409, 'WATERMARK_UNSUPPORTED', 'Only PDF files and pictures can carry a watermark');
  }
  const passwordHash = body.password ? await hashPassword(body.password) : null;
  return change(() => {
    const { files, type: _type, ...fields } = target;
    const link = addLink(
      db,
      {
        company_id: company.id,
        ...fields,
        name: body.name?.trim() || target.name,
        message: body.message?.trim() ?? '',
        allow_download: body.allow_download,
        watermark: body.watermark,
        password_hash: passwordHash,
        expires_at: new Date(Date.parse(now) + body.expires_in * dayLength).toISOString(),
        max_views: body.max_views,
        is_handmade: 1,
        created_by: user.id,
        created_at: now
      },
      files
    );
    logLink(call, link, 'link_created');
    const recipients = deliver(call, link, body.recipients ?? [], link.message);
    return { ...showLink(call, link), recipients };
  });
});

type LinkCall = CallContext & { company: CompanyAccess; caller: Creation['caller'] };

function findLink(call: LinkCall, id: string) {
  const { db, company } = call;
  const link = db.one<LinkRow>('SELECT * FROM share_links WHERE id = :id AND company_id = :companyId', {
    id,
    companyId: company.id
  });
  if (!link || link.withdrawn_at || !mayManageLink(call, link)) throw notFound('This link');
  return link;
}

function logLink(call: LinkCall, link: LinkRow, action: string) {
  const visit = visitOf(call);
  const place = link.node_id === null ? undefined : visit.viewer.rightsOn(link.node_id);
  if (place)
    writeLog(visit, place, { action, category: 'sharing', isFile: true, details: { link: link.name } });
}

type Recipients = NonNullable<Creation['body']['recipients']>;

/**
 * By mail; whoever works in another company here also finds it among the received documents. Answers for each whether it
 * has reached him.
 */
function deliver(call: LinkCall, link: LinkRow, recipients: Recipients, message: string) {
  const { db, caller, now } = call;
  const { url } = showLink(call, link);
  return recipients.map((recipient) => {
    const mail = writeMail(db, link, { url, message, sender: nameOf(caller) });
    const outcome = sendMail(db, { to: recipient.email, ...mail });
    noteMailed(db, link.id, { ...recipient, outcome }, now);
    emit(db, 'share.link-mailed', { linkId: link.id, email: recipient.email, outcome });
    const hasArrived = outcome !== 'refused' && receiveDocuments(call, link, recipient.email, message);
    return { email: recipient.email, email_status: hasArrived ? 'sent' : mailStatuses[outcome] };
  });
}

/** Nobody sends on what he can't open any more. What is gone, the link shows to nobody. */
function refuseLost(call: LinkCall, { id, node_id: nodeId, document_id: documentId }: LinkRow) {
  const visit = visitOf(call);
  const files = call.db.all<{ id: number }>(
    `SELECT id FROM drive_nodes
     WHERE id = :nodeId OR id IN (SELECT node_id FROM share_link_files WHERE link_id = :id)`,
    { id, nodeId }
  );
  const isLost = documentId
    ? !holdsAny(call.company.permissions, ['archive-document'])
    : files.some((file) => whereIs(call.db, file.id) && !nameFor(visit, file.id));
  if (isLost) throw forbidden();
}

handle(sendShareLink, (call) => {
  const { db, now, params, body } = call;
  const link = findLink(call, params.shareLinkId);
  if (stateOf(db, link, now) !== 'open')
    throw new Refusal(409, 'SHARE_CLOSED', 'This link leads nowhere any more');
  refuseLost(call, link);
  const recipients = deliver(call, link, body.recipients, body.message?.trim() ?? link.message);
  return { ...showLink(call, link), recipients };
});

handle(listShareLinks, (call) => {
  const { db, company, user, query } = call;
  const { page = 1, limit = 50 } = query;
  const wanted = foldText(query.q ?? '');
  const conditions = new Conditions({ companyId: company.id })
    .add('company_id = :companyId AND withdrawn_at IS NULL')
    .add('created_by = ?', company.permissions.includes('*') ? undefined : user.id)
    .add('node_id = ?', query.node_id && (toNodeId(query.node_id) ?? 0));
  if (wanted) {
    const visit = visitOf(call);
    const named = db
      .all<Pick<LinkRow, 'id' | 'company_id' | 'node_id' | 'name'> & { document: string }>(
        `SELECT id, company_id, node_id, name, ${documentNameSql} AS document FROM share_links
         WHERE ${conditions.sql}`,
        conditions.values
      )
      .filter(
        (link) =>
          foldText(link.name).includes(wanted) ||
          (foldText(link.document).includes(wanted) && knowsDocument(visit, link))
      );
    conditions.add('id IN (SELECT value FROM json_each(?))', JSON.stringify(named.map(({ id }) => id)));
  }
  const found = `FROM share_links WHERE ${conditions.sql}`;
  return {
    links: db
      .all<LinkRow>(`SELECT * ${found} ORDER BY created_at DESC, id DESC LIMIT :limit OFFSET :skipped`, {
        ...conditions.values,
        limit,
        skipped: (page - 1) * limit
      })
      .map((link) => showLink(call, link)),
    total: db.one<{ total: number }>(`SELECT count(*) AS total ${found}`, conditions.values)!.total
  };
});

handle(withdrawShareLink, (call) => {
  const link = findLink(call, call.params.shareLinkId);
  // All that go to the accountant have one name.
  if (isAccountDelivery(link))
    call.actedFor(call.user.id, call.company.id, showLink(call, link).document_name);
  call.db.update('share_links', link.id, { withdrawn_at: call.now });
  logLink(call, link, 'link_withdrawn');
});

during('company.ended', (db, { companyId }) =>
  db.run(
    'UPDATE share_links SET withdrawn_at = :now WHERE company_id = :companyId AND withdrawn_at IS NULL',
    {
      companyId,
      now: new Date().toISOString()
    }
  )
);
