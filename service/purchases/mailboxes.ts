import type { InvoiceMailbox } from '#contract/incoming-invoices.ts';
import type { Caller, CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import type { StoreFile } from '../core/files.ts';
import type { Service } from '../core/service.ts';
import type { SourceFile } from './candidates.ts';

/** What the import needs of a company's mail. */
export type InvoiceMail = {
  /** Those that this person reads: nobody looks through his colleagues' mail. */
  list(reader: { db: Database; caller: Caller; company: CompanyAccess }): InvoiceMailbox[];
  /** The PDFs and pictures that came with the mails of these mailboxes since then, but for what is known to be no invoice. */
  readAttachments(
    service: Service,
    search: { inboxIds: string[]; since: string },
    store: StoreFile
  ): Promise<SourceFile[]>;
};

let mail: InvoiceMail | undefined;

/** Says where mailboxes are to be found. Until somebody does, no company has any. */
export const connectInvoiceMail = (source: InvoiceMail) => void (mail = source);

export const listMailboxes: InvoiceMail['list'] = (reader) => mail?.list(reader) ?? [];

export const readMailAttachments: InvoiceMail['readAttachments'] = async (...search) =>
  (await mail?.readAttachments(...search)) ?? [];
