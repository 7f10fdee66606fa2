import { findFreeName } from '#domain/drive-names.ts';
import type { Region } from '#contract/shapes.ts';
import type { Database } from '../core/database.ts';
import type { NodeRow } from '../drive/nodes.ts';
import { currentHash } from '../drive/tree.ts';
import { listWorkspaces } from '../drive/workspaces.ts';
import { drawInvoicePdf } from '../invoices/pdf.ts';
import type { InvoiceRow } from '../invoices/store.ts';

type Company = { id: string; region: Region };
/** A file that is stored, or one that is drawn when its turn comes. */
type ExportedDocument = { path: string } & ({ hash: string } | { draw: () => Promise<Uint8Array> });

/** Every document that the company has made or keeps, as it is now, at the place where people know it. */
export function* listDocuments(db: Database, company: Company): Generator<ExportedDocument> {
  yield* listInvoices(db, company);
  for (const { name, root_id: id } of listWorkspaces(db, company.id)) {
    yield* listFolder(db, id, ['drives', name]);
  }
}

/** About how many there are: what lies in the trash counts here too. */
export const countDocuments = (db: Database, { id: companyId }: Company) =>
  db.one<{ count: number }>(
    `SELECT (SELECT COUNT(*) FROM invoices WHERE company_id = :companyId AND sales_type = 'sales') +
       (SELECT COUNT(*) FROM drive_nodes JOIN drive_workspaces ON drive_workspaces.id = workspace_id
        WHERE company_id = :companyId AND is_file) AS count`,
    { companyId }
  )!.count;

/** What the company has issued, as its buyers got it, and what is attached to any of its invoices. */
function* listInvoices(db: Database, company: Company): Generator<ExportedDocument> {
  const taken = new Set<string>();
  const free = (folder: string, name: string) => {
    const isTaken = (wanted: string) => taken.has(`${folder}/${wanted}`.toLowerCase());
    const path = `${folder}/${isTaken(name) ? findFreeName(name, isTaken) : name}`;
    taken.add(path.toLowerCase());
    return path;
  };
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
function* listFolder(db: Database, id: number, folder: string[]): Generator<ExportedDocument> {
  const nodes = db.all<NodeRow>('SELECT * FROM drive_nodes WHERE parent_id = :id AND share_id IS NULL', {
    id
  });
  for (const node of nodes) {
    const path = [...folder, node.name];
    if (!node.is_file) yield* listFolder(db, node.id, path);
    else {
      const content = currentHash(db, node);
      if (content) yield { path: path.map(cleaned).join('/'), hash: content.hash };
    }
  }
}

/** Invoice numbers may hold slashes, and a name of dots would leave the folder into which somebody unpacks. */
const cleaned = (name: string) => name.replace(/[\\/:*?"<>|]/g, '-').replace(/^\.+$/, '-');
