import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import { downloadZip } from 'client-zip';
import { drivePermission } from '#contract/drive.ts';
import { findFreeName, isSameName } from '#domain/drive-names.ts';
import type { Service } from '../core/service.ts';
import { behindMount, type Found, type NodeRow, type Visit } from './nodes.ts';
import { currentHash } from './tree.ts';

const { read } = drivePermission;

/** A stored file, or an empty folder. */
type Packed = { path: string; modified: string; hash?: string };

/** Files and folders as they are now, made while they are sent. */
export function zipOf(service: Service, visit: Visit, nodes: Found[]) {
  return zipFiles(service, listPacked(visit, nodes));
}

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
  return Readable.fromWeb(downloadZip(entries()).body as ReadableStream);
}

function listPacked(visit: Visit, nodes: Found[]): Packed[] {
  const { db } = visit;
  const packed: Packed[] = [];
  const add = (row: NodeRow, path: string) => {
    if (row.is_file) {
      const content = currentHash(db, row);
      if (content) packed.push({ path, modified: row.modified_at, hash: content.hash });
      return;
    }
    packed.push({ path, modified: row.modified_at });
    const children = db.all<NodeRow>('SELECT * FROM drive_nodes WHERE parent_id = :id AND share_id IS NULL', {
      id: row.id
    });
    for (const child of children) add(child, `${path}/${child.name}`);
  };
  const taken: string[] = [];
  for (const node of nodes) {
    const { row, childrenMask } = behindMount(visit, node);
    const isTaken = (name: string) => taken.some((other) => isSameName(other, name));
    const name = isTaken(node.row.name) ? findFreeName(node.row.name, isTaken) : node.row.name;
    taken.push(name);
    if (row.is_file || childrenMask & read) add(row, name);
  }
  return packed;
}
