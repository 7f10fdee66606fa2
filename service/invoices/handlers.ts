import { v7 as newId } from 'uuid';
import {
  createInvoice,
  decideInvoice,
  downloadInvoiceAttachment,
  downloadInvoiceXml,
  getInvoice,
  getInvoiceDocument,
  getInvoicePdf,
  importInvoices,
  keepSignedCopy,
  listBuyerAdvances,
  mailInvoice,
  searchInvoiceCompanies,
  searchInvoices,
  sendInvoice,
  stornoInvoice,
  trackAdvances,
  updateInvoice,
  voidInvoice
} from '#contract/invoices.ts';
import { canDecide, canEdit } from '#domain/invoice-status.ts';
import { nameOf, userIdOf, type Caller, type CompanyAccess } from '../core/access.ts';
import { companyOf, FileAnswer, handle, handleSlowly, type CallContext } from '../core/handle.ts';
import { notFound, Refusal, versionConflict } from '../core/refusal.ts';
import { moveAndTell } from '../exchange/clock.ts';
import { findExchangeInvoice, reachExchange } from '../exchange/exchange.ts';
import { balanceOf, listAdvancesOf } from './advances.ts';
import { stornoAtExchange, voidInBooks } from './cancel.ts';
import { fileNameOf, readDocumentOf, xmlOf } from './documents.ts';
import './events.ts';
import { importFiles, readUploadedInvoice, type InvoiceFile } from './import.ts';
import { goesToExchange, issueInvoice, rewriteInvoice, storeDraft } from './issue.ts';
import { mailInvoiceTo } from './mail.ts';
import './notices.ts';
import { drawInvoicePdf } from './pdf.ts';
import { prepareInvoice } from './prepare.ts';
import { money, readInvoice } from './records.ts';
import { searchCompanyInvoices, searchParties } from './search.ts';
import { findSignedCopy, keepCopy } from './signed-copy.ts';
import { findSourcePdf } from './source-pdf.ts';
import { changeStatus, findInvoice, readContents, type InvoiceRow } from './store.ts';
import './sync.ts';
import './tables.ts';
import './templates.ts';
import { trackCompanyAdvances } from './tracking.ts';

for (const name of ['invoiceId', 'invoice_id']) {
  companyOf(
    name,
    (db, id) =>
      db.one<{ company_id: string }>('SELECT company_id FROM invoices WHERE id = :id', { id })?.company_id
  );
}

type Issuing = Pick<CallContext, 'db' | 'actedFor'> & { company: CompanyAccess; caller: Caller };

const authorOf = (caller: Caller, at: string) => ({ userName: nameOf(caller), at });

/** The log can't find the number that an invoice gets only by this call. */
function answerNamed({ db, company, caller, actedFor }: Issuing, id: string) {
  const invoice = readInvoice(db, company.id, id);
  const name = [invoice.invoice_number, invoice.client_firm_name].filter(Boolean).join(', ');
  actedFor(userIdOf(caller), company.id, name);
  return invoice;
}

handle(searchInvoices, ({ db, company, query }) => searchCompanyInvoices(db, company.id, query));

handle(searchInvoiceCompanies, ({ db, company, query }) => searchParties(db, company.id, query));

handle(getInvoice, ({ db, company, params }) => readInvoice(db, company.id, params.invoiceId));

handleSlowly(createInvoice, async (call) => {
  const { db, company, caller, body, now, emit, change } = call;
  const { invoice, items, for_approval: isDraft = false } = body;
  const exchange = !isDraft && goesToExchange(db, company, invoice) ? await reachExchange(db) : undefined;
  return change(() => {
    const id = newId();
    const prepared = prepareInvoice(company, invoice, items);
    const entry = { id, company, prepared, by: authorOf(caller, now), exchange };
    if (isDraft) storeDraft(db, entry);
    else issueInvoice(db, entry);
    emit(isDraft ? 'invoice.drafted' : 'invoice.issued', {
      companyId: company.id,
      invoiceId: id,
      userId: userIdOf(caller)
    });
    return answerNamed(call, id);
  });
});

handle(updateInvoice, ({ db, company, params, body }) => {
  const row = findInvoice(db, company.id, params.invoiceId);
  if (!canEdit(row)) throw new Refusal(409, 'INVOICE_ISSUED', 'An issued invoice can not be changed');
  rewriteInvoice(db, row, prepareInvoice(company, body.invoice, body.items), body.version);
  return readInvoice(db, company.id, row.id);
});

handleSlowly(sendInvoice, async (call) => {
  const { db, company, caller, params, body, now, emit, change } = call;
  const { invoice: draft } = readContents(db, findInvoice(db, company.id, params.invoiceId).id);
  const exchange = goesToExchange(db, company, draft) ? await reachExchange(db) : undefined;
  return change(() => {
    const row = findInvoice(db, company.id, params.invoiceId);
    if (row.status !== 'draft') throw new Refusal(409, 'INVOICE_ISSUED', 'This invoice is issued already');
    if (body.version !== undefined && body.version !== row.version) {
      throw versionConflict();
    }
    // Read only now: somebody may have changed the draft while the exchange took its time.
    const { invoice, items } = readContents(db, row.id);
    const prepared = prepareInvoice(company, invoice, items);
    issueInvoice(db, { id: row.id, company, prepared, by: authorOf(caller, now), draft: row, exchange });
    emit('invoice.issued', { companyId: company.id, invoiceId: row.id, userId: userIdOf(caller) });
    return answerNamed(call, row.id);
  });
});

handle(stornoInvoice, ({ db, company, caller, body, now, emit }) => {
  const row = findInvoice(db, company.id, body.invoice_id);
  const cause = { ...authorOf(caller, now), reason: body.reason.trim() };
  const news = stornoAtExchange(db, row, body.storno_number.trim(), cause);
  for (const { name, data } of news) emit(name, data);
  emit('invoice.cancelled', { companyId: company.id, invoiceId: row.id, userId: userIdOf(caller) });
  return readInvoice(db, company.id, row.id);
});

handle(voidInvoice, ({ db, company, params, caller, body, now, emit }) => {
  const row = findInvoice(db, company.id, params.invoiceId);
  voidInBooks(db, row, { ...authorOf(caller, now), reason: body.reason.trim() });
  emit('invoice.cancelled', { companyId: company.id, invoiceId: row.id, userId: userIdOf(caller) });
  return readInvoice(db, company.id, row.id);
});

handle(decideInvoice, ({ service, db, company, caller, body, now }) => {
  const row = db.one<InvoiceRow>(
    `SELECT * FROM invoices WHERE e_invoice_id = :id AND company_id = :companyId AND sales_type = 'purchase'`,
    { id: body.e_invoice_id, companyId: company.id }
  );
  const held = findExchangeInvoice(db, body.e_invoice_id);
  if (!row || !held) throw notFound('This invoice');
  if (!canDecide(row))
    throw new Refusal(409, 'INVOICE_DECIDED', 'This invoice is accepted or rejected already');
  const cause = { ...authorOf(caller, now), reason: body.reason?.trim() };
  const status = body.decision === 'accept' ? 'Approved' : 'Rejected';
  // Written here first: the exchange's news of it would not say who it was.
  changeStatus(db, row, { e_invoice_status: status, created_by: cause.userName }, cause);
  moveAndTell(service, held, status, now, cause.reason);
  return {};
});

handleSlowly(getInvoiceDocument, async ({ service, db, company, params, now }) => {
  const row = findInvoice(db, company.id, params.invoiceId);
  const held = row.e_invoice_id === null ? undefined : findExchangeInvoice(db, row.e_invoice_id);
  if (row.sales_type === 'purchase' && held?.status === 'Sent') moveAndTell(service, held, 'Seen', now);
  return readDocumentOf(service, company, row);
});

handleSlowly(getInvoicePdf, async ({ service, db, company, params }) => {
  const row = findInvoice(db, company.id, params.invoiceId);
  const pdf = (await findSourcePdf(service, company, row)) ?? (await drawInvoicePdf(db, company, row));
  return new FileAnswer(fileNameOf(row, 'pdf'), 'application/pdf', pdf, true);
});

handleSlowly(downloadInvoiceXml, async ({ service, db, company, params }) => {
  const row = findInvoice(db, company.id, params.invoiceId);
  return new FileAnswer(fileNameOf(row, 'xml'), 'application/xml', await xmlOf(service, company, row));
});

handle(downloadInvoiceAttachment, ({ db, company, params }) => {
  const { id } = findInvoice(db, company.id, params.invoiceId);
  const file = db.one<{ name: string; type: string; hash: string }>(
    'SELECT name, type, hash FROM invoice_attachments WHERE id = :attachmentId AND invoice_id = :id',
    { attachmentId: params.attachmentId, id }
  );
  if (!file) throw notFound('This attachment');
  return new FileAnswer(file.name, file.type, { hash: file.hash });
});

handleSlowly(importInvoices, async (call) => {
  const { db, company, uploads, now, change } = call;
  // One after the other: a hundred large ones at once would fill the memory.
  const read: InvoiceFile[] = [];
  for (const upload of uploads) read.push(await readUploadedInvoice(call, upload));
  return change(() => importFiles(db, company, read, now));
});

handleSlowly(mailInvoice, async ({ db, company, params, body, storeFile, change }) => {
  const invoice = findInvoice(db, company.id, params.invoiceId);
  const pdf = body.signed_copy
    ? findSignedCopy(db, invoice)
    : {
        name: fileNameOf(invoice, 'pdf'),
        type: 'application/pdf',
        ...(await storeFile(await drawInvoicePdf(db, company, invoice)))
      };
  return change(() => {
    const recipients = mailInvoiceTo(db, company, invoice, body.recipients, pdf);
    const worst = (['failed', 'unknown'] as const).find((status) =>
      recipients.some(({ email_status: own }) => own === status)
    );
    return { email_status: worst ?? 'sent', recipients };
  });
});

handle(keepSignedCopy, ({ db, company, params, uploads: [file] }) => {
  if (!file) throw new Refusal(400, 'FILE_MISSING', 'The signed PDF is missing');
  return keepCopy(db, findInvoice(db, company.id, params.invoiceId), file);
});

handle(listBuyerAdvances, ({ db, company, query }) =>
  listAdvancesOf(db, company.id, { client_firm_name: '', ...query }, query.currency).map((advance) => ({
    id: advance.id,
    invoice_number: advance.invoice_number,
    invoice_date: advance.invoice_date,
    currency: advance.currency,
    tax_category: advance.tax_category,
    tax: advance.tax,
    original_amount: money(advance.amount),
    used_amount: money(advance.used),
    ...balanceOf(db, advance)
  }))
);

handle(trackAdvances, ({ db, company, query }) => trackCompanyAdvances(db, company.id, query));
