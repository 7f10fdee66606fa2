import { setImmediate as othersFirst } from 'node:timers/promises';
import {
  listDuplicates,
  scanForDuplicates,
  type DuplicateFile,
  type DuplicateFinding
} from '#contract/archive-duplicates.ts';
import type { LibraryDocument } from '#contract/archive-documents.ts';
import { drivePermission, type DriveNode } from '#contract/drive.ts';
import { isTold, userIdOf } from '../../core/access.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { handle } from '../../core/handle.ts';
import { defineJob, startJob } from '../../core/jobs.ts';
import { showNodes, visitOf, wayTo } from '../../drive/nodes.ts';
import { isOwnedSql } from '../../drive/workspaces.ts';
import './tables.ts';
import { showDocuments } from '../library/library.ts';

const scanJob = 'DUPLICATE_SCAN';
const batch = 2000;
/** Whoever has more begins with these, and sees the others once they are settled. */
const mostShown = 1000;

type Finding = { document_id: string; node_id: number };
type Content = { id: string; node_id: number; hash: string };

/** Archived documents with equal content, and files of the drive that are archived too: each beside the document that was first. */
defineJob(
  scanJob,
  async (job) => {
    const { db } = job.service;
    const companyId = job.companyId!;
    const first = new Map<string, Content>();
    const findings: Finding[] = [];
    const find = ({ id, node_id, hash }: Content) => {
      const known = first.get(hash);
      if (known && known.node_id !== node_id) findings.push({ document_id: known.id, node_id });
      else if (!known && id) first.set(hash, { id, node_id, hash });
    };
    const readAll = async (sql: string, start: string | number) => {
      for (let after = start; !job.stopped;) {
        const contents = db.all<Content & { place: string | number }>(sql, { companyId, after, batch });
        for (const content of contents) find(content);
        if (contents.length < batch) return;
        after = contents.at(-1)!.place;
        await othersFirst();
      }
    };
    await readAll(archivedSql, '');
    job.progress(50);
    await readAll(filesSql, 0);
    if (!job.stopped) db.transaction(() => keep(db, companyId, findings));
  },
  { atOnce: 1 }
);

const archivedSql = `
  SELECT documents.id, documents.id AS place, node_id, hash FROM archive_documents documents
  JOIN drive_nodes nodes ON nodes.id = node_id AND nodes.size > 0
  JOIN drive_versions versions USING (node_id) WHERE versions.number = nodes.content
    AND company_id = :companyId AND documents.id > :after ORDER BY documents.id LIMIT :batch`;
const filesSql = `
  SELECT '' AS id, nodes.id AS place, nodes.id AS node_id, hash FROM drive_nodes nodes
  JOIN drive_versions versions ON node_id = nodes.id AND number = content
  WHERE nodes.id > max(:after, (SELECT number * 1000000000 FROM drive_companies WHERE company_id = :companyId))
    AND ${isOwnedSql('nodes.id')} AND nodes.size > 0 AND document_id IS NULL ORDER BY nodes.id LIMIT :batch`;

function keep(db: Database, companyId: string, findings: Finding[]) {
  db.run('DELETE FROM duplicate_findings WHERE company_id = :companyId', { companyId });
  db.run(
    `INSERT INTO duplicate_findings (company_id, document_id, node_id)
     SELECT :companyId, value ->> 'document_id', value ->> 'node_id' FROM json_each(:findings)`,
    { companyId, findings: JSON.stringify(findings) }
  );
  db.run('INSERT OR REPLACE INTO duplicate_scans (company_id, finished_at) VALUES (:companyId, :now)', {
    companyId,
    now: new Date().toISOString()
  });
}

const runningScan = (db: Database, companyId: string) =>
  db.one<{ id: string }>(
    `SELECT id FROM jobs WHERE type = :scanJob AND company_id = :companyId AND status IN ('queued', 'running')`,
    { scanJob, companyId }
  )?.id;

handle(scanForDuplicates, (call) => {
  const { db, company, caller } = call;
  const by = { companyId: company.id, userId: userIdOf(caller) };
  return { job_id: runningScan(db, company.id) ?? startJob(call, scanJob, by, null) };
});

handle(listDuplicates, (call) => {
  const { db, company } = call;
  // Since the search a file may have got other content.
  const rows = db.all<Finding & { copy_id: string | null; size: number }>(
    `SELECT findings.document_id, findings.node_id, copies.id AS copy_id, files.size
     FROM duplicate_findings findings JOIN archive_documents documents ON documents.id = findings.document_id
     JOIN drive_nodes own ON own.id = documents.node_id
     JOIN drive_versions content ON content.node_id = own.id AND content.number = own.content
     JOIN drive_nodes files ON files.id = findings.node_id
     JOIN drive_versions same ON same.node_id = files.id AND same.number = files.content AND same.hash = content.hash
     LEFT JOIN archive_documents copies ON copies.id = files.document_id
     -- Copies in the trash are settled.
     WHERE findings.company_id = :companyId AND files.origin_id IS NULL
     ORDER BY findings.rowid DESC LIMIT :mostShown + 1`,
    { companyId: company.id, mostShown }
  );
  const hasMore = rows.length > mostShown;
  if (hasMore) rows.pop();
  const ids = rows.flatMap(({ document_id: id, copy_id: copyId }) => (copyId ? [id, copyId] : [id]));
  const documents = new Map(
    showDocuments(db, company.id, [...new Set(ids)]).map((document) => [document.id, ofDocument(document)])
  );
  // Who was given the archive alone doesn't learn what else lies in the drives.
  const files = findFiles(
    visitOf(call),
    rows
      .filter(({ copy_id: copyId }) => !copyId && isTold(company, 'drive:read'))
      .map(({ node_id: nodeId }) => nodeId)
  );
  const findings = rows.flatMap(({ document_id, node_id, copy_id: copyId, size }): DuplicateFinding[] => {
    const document = documents.get(document_id);
    const copy = copyId ? documents.get(copyId) : files.get(String(node_id));
    if (!document || !copy) return [];
    const kind = copyId ? 'archive' : 'drive';
    return [{ id: `${document_id}:${node_id}`, kind, document, copy, size_bytes: size }];
  });
  const scan = db.one<{ finished_at: string }>(
    'SELECT finished_at FROM duplicate_scans WHERE company_id = :companyId',
    { companyId: company.id }
  );
  return {
    findings,
    has_more: hasMore,
    scanned_at: scan?.finished_at ?? null,
    job_id: runningScan(db, company.id) ?? null
  };
});

const ofDocument = (document: LibraryDocument): DuplicateFile => ({
  document_id: document.id,
  node_id: document.node_id!,
  name: document.name,
  file_name: document.original_name,
  mime_type: document.mime_type,
  place: document.type_name,
  date: document.date,
  may_delete: false
});

/** Those that the caller may see, with the folders on the way to them. */
function findFiles(visit: ReturnType<typeof visitOf>, ids: number[]) {
  const places = new Map<string, string>();
  const nodes = showNodes(visit, ids, (rights) => {
    const { path, workspace, isTrashed } = rights;
    const folders = wayTo(visit, rights).filter(({ id }) => id !== workspace.root_id && id !== path[0]!.id);
    places.set(String(path[0]!.id), [workspace.name, ...folders.map(({ name }) => name)].join(' / '));
    return !isTrashed;
  });
  return new Map(nodes.map((node) => [node.id, ofFile(node, places.get(node.id)!)]));
}

const ofFile = (node: DriveNode, place: string): DuplicateFile => ({
  document_id: null,
  node_id: node.id,
  name: node.name,
  file_name: node.name,
  mime_type: node.mime_type,
  place,
  date: dayOf(node.created_at),
  may_delete: (node.allow_mask & drivePermission.delete) !== 0
});
