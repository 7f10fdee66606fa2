import { findFreeName } from '#domain/drive-names.ts';
import type { leftOutOfExports } from '#contract/data-export.ts';
import type { Region } from '#contract/shapes.ts';
import type { Database } from '../core/database.ts';
import type { NodeRow } from '../drive/nodes.ts';
import { currentHash } from '../drive/tree.ts';
import { listWorkspaces } from '../drive/workspaces.ts';
import { drawInvoicePdf } from '../invoices/pdf.ts';
import type { InvoiceRow } from '../invoices/store.ts';

/** Files that the company keeps beside its drives and its invoices. */
const keptApart: Record<string, string> = {
  company: `SELECT company_id AS id, 'logo.png' AS name, hash FROM company_logos WHERE company_id = :companyId`,
  'internal-acts': `SELECT id, name || '.pdf' AS name, file_hash AS hash FROM internal_acts
    WHERE company_id = :companyId`,
  // Once it is imported, the file is an attachment of its invoice.
  'invoices-to-review': `SELECT id, file_name AS name, file_hash AS hash FROM incoming_invoices
    WHERE company_id = :companyId AND status <> 'imported'`,
  'fiscal-receipts': `SELECT id, issued_on || ' ' || pfr_number || '.jpg' AS name, picture_hash AS hash
    FROM fiscal_receipts WHERE company_id = :companyId AND picture_hash IS NOT NULL`,
  'peppol-documents': `SELECT id, document_reference || '.xml' AS name, file_hash AS hash FROM peppol_documents
    WHERE company_id = :companyId`
};

/** Where the other stored files are named, and the words under which the page says that they are left out. */
export const leftOutFiles: Record<string, (typeof leftOutOfExports)[number]> = {
  drive_previews: 'exchange',
  share_link_files: 'exchange',
  share_marked_files: 'exchange',
  data_exports: 'exchange',
  mail_attachments: 'exchange',
  email_attachments: 'mails',
  email_drafts: 'mails',
  email_draft_files: 'mails',
  email_server: 'mails',
  received_shares: 'others'
};

type Company = { id: string; region: Region };
/** A file that is stored, or one that is drawn when its turn comes. */
type ExportedDocument = { path: string } & ({ hash: string } | { draw: () => Promise<Uint8Array> });

/** Every document that the company has made or keeps, as it is now, at the place where people know it. */
export function* listDocuments(db: Database, company: Company): Generator<ExportedDocument> {
  const free = uniquePaths();
  yield* listInvoices(db, company, free);
  for (const [folder, sql] of Object.entries(keptApart)) {
    for (let after = ''; ;) {
      const rows = db.all<{ id: string; name: string; hash: string }>(
        `SELECT * FROM (${sql}) WHERE id > :after ORDER BY id LIMIT 500`,
        { companyId: company.id, after }
      );
      for (const { name, hash } of rows) yield { path: free(folder, cleaned(name)), hash };
      if (rows.length === 0) break;
      after = rows.at(-1)!.id;
    }
  }
  for (const { name, root_id: id } of listWorkspaces(db, company.id)) {
    yield* listFolder(db, id, free('drives', cleaned(name)));
  }
}

/** About how many there are: what lies in the trash counts here too. */
export const countDocuments = (db: Database, { id: companyId }: Company) =>
  db.one<{ count: number }>(
    `SELECT (SELECT COUNT(*) FROM invoices WHERE company_id = :companyId AND sales_type = 'sales') +
       ${Object.values(keptApart)
         .map((sql) => `(SELECT COUNT(*) FROM (${sql})) +`)
         .join('\n       ')}
       (SELECT COUNT(*) FROM drive_nodes JOIN drive_workspaces ON drive_workspaces.id = workspace_id
        WHERE company_id = :companyId AND is_file) AS count`,
    { companyId }
  )!.count;

/** Gives each file a path of its own: names that people have given may be equal, or become so once they are cleaned. */
function uniquePaths() {
  const taken = new Set<string>();
  return (folder: string, name: string) => {
    const isTaken = (wanted: string) => taken.has(`${folder}/${wanted}`.toLowerCase());
    const path = `${folder}/${isTaken(name) ? findFreeName(name, isTaken) : name}`;
    taken.add(path.toLowerCase());
    return path;
  };
}

/** What the company has issued, as its buyers got it, and what is attached to any of its invoices. */
function* listInvoices(
  db: Database,
  company: Company,
  free: ReturnType<typeof uniquePaths>
): Generator<ExportedDocument> {
  for (let after = ''; ;) {
    const rows = db.all<InvoiceRow>(
      'SELECT * FROM invoices WHERE company_id = :companyId AND id > :after ORDER BY id LIMIT 200',
      { companyId: company.id, after }
    );
    if (rows.length === 0) return;
    for (const row of rows) {
      const number = cleaned(row.invoice_number || 'draft');
      if (row.sales_type === 'sales' && row.status !== 'draft') {
        yield { path: free('invoices', `${number}.pdf`), draw: () => drawInvoicePdf(db, company, row) };
      }
      const attachments = db.all<{ name: string; hash: string }>(
        'SELECT name, hash FROM invoice_attachments WHERE invoice_id = :id ORDER BY id',
        { id: row.id }
      );
      for (const { name, hash } of attachments) {
        yield { path: free(`attachments/${number}`, cleaned(name)), hash };
      }
    }
    after = rows.at(-1)!.id;
  }
}

/** What other companies share lies in their own exports. */
function* listFolder(db: Database, id: number, folder: string): Generator<ExportedDocument> {
  const free = uniquePaths();
  const nodes = db.all<NodeRow>('SELECT * FROM drive_nodes WHERE parent_id = :id AND share_id IS NULL', {
    id
  });
  for (const node of nodes) {
    const path = free(folder, cleaned(node.name));
    if (!node.is_file) yield* listFolder(db, node.id, path);
    else {
      const content = currentHash(db, node);
      if (content) yield { path, hash: content.hash };
    }
  }
}

/** Invoice numbers may hold slashes, and a name of dots would leave the folder into which somebody unpacks. */
const cleaned = (name: string) => name.replace(/[\\/:*?"<>|]/g, '-').replace(/^\.+$/, '-');
