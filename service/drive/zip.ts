import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import { downloadZip } from 'client-zip';
import { drivePermission } from '#contract/drive.ts';
import { findFreeName } from '#domain/drive-names.ts';
import type { Database } from '../core/database.ts';
import { eachInTurn, passInTurn } from '../core/pieces.ts';
import type { Service } from '../core/service.ts';
import { behindMount, type Found, type NodeRow, type Visit } from './nodes.ts';
import { currentHash } from './tree.ts';

const { read } = drivePermission;

/** A stored file, or an empty folder. */
type Packed = { path: string; modified: string; hash?: string };

/** Files and folders as they are now, made while they are sent. */
export const zipOf = async (service: Service, visit: Visit, nodes: Found[]) =>
  zipFiles(service, await listPacked(visit, nodes));

export function zipFiles({ files }: Service, packed: Packed[]) {
  async function* entries() {
    for (const { path, modified, hash } of packed) {
      const lastModified = new Date(modified);
      if (!hash) {
        yield { name: `${path}/`, lastModified };
        continue;
      }
      const input = files.read(hash);
      try {
        yield { name: path, lastModified, input };
      } finally {
        // Whoever breaks off the download leaves no file open.
        input.destroy();
      }
    }
  }
  return Readable.from(passInTurn(downloadZip(entries()).body as ReadableStream<Uint8Array>), {
    objectMode: false
  });
}

async function listPacked(visit: Visit, nodes: Found[]) {
  const packed: Packed[] = [];
  await eachInTurn(packedOf(visit, nodes), (one) => packed.push(one));
  return packed;
}

function* packedOf(visit: Visit, nodes: Found[]) {
  const taken = new Set<string>();
  const isTaken = (name: string) => taken.has(name.toLowerCase());
  for (const node of nodes) {
    const { row, childrenMask } = behindMount(visit, node);
    const name = isTaken(node.row.name) ? findFreeName(node.row.name, isTaken) : node.row.name;
    taken.add(name.toLowerCase());
    if (row.is_file || childrenMask & read) yield* packedIn(visit.db, row, name);
  }
}

function* packedIn(db: Database, row: NodeRow, path: string): Generator<Packed> {
  if (row.is_file) {
    const content = currentHash(db, row);
    if (content) yield { path, modified: row.modified_at, hash: content.hash };
    return;
  }
  yield { path, modified: row.modified_at };
  const children = db.all<{ id: number }>(
    'SELECT id FROM drive_nodes WHERE parent_id = :id AND share_id IS NULL',
    { id: row.id }
  );
  for (const { id } of children) {
    const child = db.one<NodeRow>('SELECT * FROM drive_nodes WHERE id = :id', { id });
    // Others may have deleted it meanwhile.
    if (child) yield* packedIn(db, child, `${path}/${child.name}`);
  }
}
