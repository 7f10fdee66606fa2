import { listExpiringSignatures, type ExpiringSignature } from '#contract/archive-signatures.ts';
import type { PdfSignatureDetails } from '#contract/signer.ts';
import { isTold } from '../../core/access.ts';
import type { Database } from '../../core/database.ts';
import { dayLength, dayOf } from '../../core/days.ts';
import { during, emit } from '../../core/events.ts';
import { handleSlowly } from '../../core/handle.ts';
import { again, defineJob, startJob } from '../../core/jobs.ts';
import type { Service } from '../../core/service.ts';
import { Viewer } from '../../drive/rights.ts';
import { companyOfId, isOwnedSql } from '../../drive/workspaces.ts';
import { inspectSignatures, mayBeSigned } from '../../office/signatures.ts';
import { seenFiles } from '../documents.ts';
import { provableUntil } from './provable.ts';
import { signatureReading } from './tables.ts';

/** Larger ones are plans and scanned books, which nobody signs. */
const largestRead = 100 * 1024 * 1024;
/** As many as a page waits for. The others show once the job has come to them. */
const mostAwaited = 50;
const readAtOnce = 4;

during('file.saved', (db, { nodeId }) => {
  const noted = db.run(
    `INSERT OR IGNORE INTO unread_signatures SELECT id FROM drive_nodes
     WHERE id = :nodeId AND (mime_type = 'application/pdf' OR name LIKE '%.pdf')`,
    { nodeId }
  );
  const companyId = companyOfId(db, nodeId);
  if (noted > 0) startJob(db, signatureReading, { companyId }, null, { unlessWaiting: true });
});

type Unread = { id: number; name: string; content: number; hash: string; size: number };

const unreadSql = `
  SELECT n.id, n.name, n.content, versions.hash, versions.size
  FROM unread_signatures unread JOIN drive_nodes n ON n.id = unread.node_id
  JOIN drive_versions versions ON versions.node_id = n.id AND versions.number = n.content`;

const findUnread = (db: Database, companyId: string | null, most: number) =>
  db.all<Unread>(`${unreadSql} WHERE ${isOwnedSql('n.id')} LIMIT ${most}`, { companyId });

defineJob(
  signatureReading,
  async (job) => {
    const { service, companyId } = job;
    for (let file; !service.closed && ([file] = findUnread(service.db, companyId, 1)) && file;) {
      await readFile(service, file);
      if (job.othersWait) return again();
    }
  },
  {
    atOnce: 2,
    canStop: false,
    retryAfter: [10, 60, 600],
    title: 'notifications.jobs.signatureReading'
  }
);

/** All that are there, as after samples were made. */
export async function readSignatures(service: Service) {
  for (const file of service.db.all<Unread>(unreadSql)) await readFile(service, file);
}

async function readFile(service: Service, { id, name, content, hash, size }: Unread) {
  const details = size > largestRead ? undefined : await inspect(service, name, hash);
  if (service.closed) return;
  const found = details && provableUntil(details);
  const { db } = service;
  db.transaction(() => {
    // Saved anew while it was being read: the newer content has its own turn.
    if (!db.one('SELECT 1 FROM drive_nodes WHERE id = :id AND content = :content', { id, content })) return;
    db.run('DELETE FROM unread_signatures WHERE node_id = :id', { id });
    const before = db.one<{ count: number }>(
      'SELECT signature_count AS count FROM signed_files WHERE node_id = :id',
      { id }
    );
    db.run('DELETE FROM signed_files WHERE node_id = :id', { id });
    // What the archive book says of the signature follows the file, whatever was said when it was archived.
    if (details && !details.Signatures) {
      db.run(
        "UPDATE archive_documents SET signed = 0, valid_until = '', certificate = '' WHERE node_id = :id",
        { id }
      );
    }
    if (!found) return;
    const { serial_number: serialNumber, ...file } = found;
    db.insert('signed_files', { node_id: id, ...file });
    // What a file has brought along was signed elsewhere.
    const added = content > 1 ? file.signature_count - (before?.count ?? 0) : 0;
    const companyId = companyOfId(db, id);
    if (added > 0 && companyId) emit(db, 'file.signed', { companyId, signatures: added });
    const own = details.Signatures!.map(({ Certificate }) => Certificate?.SerialNumber ?? '');
    db.run(
      `UPDATE archive_documents SET signed = 1, valid_until = :until,
         certificate = iif(certificate IN (SELECT value FROM json_each(:own)), certificate, :serialNumber)
       WHERE node_id = :id`,
      { id, until: found.timestamp_valid_until.slice(0, 19), serialNumber, own: JSON.stringify(own) }
    );
  });
}

async function inspect(
  service: Service,
  name: string,
  hash: string
): Promise<PdfSignatureDetails | undefined> {
  try {
    return (await mayBeSigned(service, hash)) ? await inspectSignatures(service, hash) : {};
  } catch (error) {
    // One broken file doesn't keep the others waiting.
    console.error(`[archive] The signatures of ${name} can't be read:`, error);
    return;
  }
}

type Flags = 'timestamp_is_placeholder' | 'is_stamped_late';
type Row = Omit<ExpiringSignature, 'id' | 'drive_node_id' | 'days_left' | Flags> & { id: number } & Record<
    Flags,
    number
  >;

const listSql = `
  SELECT n.id, documents.id AS document_id, coalesce(documents.name, n.name) AS name, n.size AS size_bytes,
    coalesce(types.name, folders.name, '') AS place, signer_name, signature_count, verdict,
    signature_valid_until, timestamp_valid_until, timestamp_is_placeholder,
    is_stamped_late
  FROM signed_files JOIN drive_nodes n ON n.id = signed_files.node_id
  LEFT JOIN drive_nodes folders ON folders.id = n.parent_id
  LEFT JOIN archive_documents documents ON documents.id = n.document_id
  LEFT JOIN document_subgroups types ON types.id = documents.type_id
  WHERE ${isOwnedSql('n.id')} AND substr(timestamp_valid_until, 1, 10) <= :until
  ORDER BY timestamp_valid_until, n.id`;

handleSlowly(listExpiringSignatures, async ({ service, db, caller, company, now, query }) => {
  // Whoever has just renewed a file sees its new date.
  const inTurn = findUnread(db, company.id, mostAwaited).values();
  const readOn = async () => {
    for (const file of inTurn) await readFile(service, file);
  };
  await Promise.all(Array.from({ length: readAtOnce }, readOn));

  const today = dayOf(now);
  const until =
    query.days === undefined
      ? '9999-12-31'
      : dayOf(new Date(Date.parse(now) + query.days * dayLength).toISOString());
  const rows = db.all<Row>(listSql, { companyId: company.id, until });
  const seen = seenFiles(
    db,
    new Viewer(db, caller, now),
    rows.map(({ id }) => id)
  );
  return (
    rows
      // Who was given the archive alone doesn't learn what else lies in the drives.
      .filter(({ id, document_id: archived }) => seen.has(id) && (archived || isTold(company, 'drive:read')))
      .map(({ id, ...row }): ExpiringSignature => ({
        ...row,
        id: String(id),
        drive_node_id: String(id),
        timestamp_is_placeholder: Boolean(row.timestamp_is_placeholder),
        is_stamped_late: Boolean(row.is_stamped_late),
        days_left: daysBetween(today, dayOf(row.timestamp_valid_until))
      }))
  );
});

/** Files that can't be proved beyond that day, as far as the viewer sees them. */
export function countLapsing(db: Database, viewer: Viewer, companyId: string, until: string) {
  const lapsing = db.all<{ node_id: number }>(
    `SELECT node_id FROM signed_files WHERE ${isOwnedSql('node_id')} AND substr(timestamp_valid_until, 1, 10) <= :until`,
    { companyId, until }
  );
  return seenFiles(
    db,
    viewer,
    lapsing.map(({ node_id: id }) => id)
  ).size;
}

const daysBetween = (from: string, to: string) => Math.round((Date.parse(to) - Date.parse(from)) / dayLength);
