import { createHash, randomUUID } from 'node:crypto';
import { createReadStream, mkdirSync, rmSync } from 'node:fs';
import { mkdir, open, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Database } from './database.ts';
import { after } from './events.ts';

type StoredFile = { hash: string; size: number };
export type StoreFile = (content: AsyncIterable<Uint8Array> | Uint8Array) => Promise<StoredFile>;

declare module './events.ts' {
  interface EventMap {
    /** A record that referred to this file is gone. */
    'file.dropped': { hash: string };
  }
}

const references: string[] = [];

/** Whoever notes stored files in a table says how to find `:hash` there. A file that no such query finds is deleted. */
export function defineFileReference(query: string) {
  references.push(query);
}

after('file.dropped', ({ files }, { hash }) => files.deleteUnused(hash));

/** Files by the hash of their content: never changed, never stored twice, never half there. */
export class FileStore {
  readonly #folder: string;
  readonly #drafts: string;
  readonly #db: Database;
  /** The files of each piece of work that isn't done yet. */
  readonly #underWay = new Set<string[]>();

  constructor(folder: string, db: Database) {
    this.#folder = folder;
    this.#db = db;
    this.#drafts = join(folder, 'drafts');
    // An upload that the end of the service has cut short leaves its draft behind.
    rmSync(this.#drafts, { recursive: true, force: true });
    mkdirSync(this.#drafts, { recursive: true });
  }

  /** Lets `work` store files. Those that no record refers to once it is done are deleted. */
  async storeDuring<Result>(work: (store: StoreFile) => Promise<Result>) {
    const files: string[] = [];
    this.#underWay.add(files);
    try {
      return await work((content) => this.#store(content, files));
    } finally {
      this.#underWay.delete(files);
      for (const hash of files) this.deleteUnused(hash);
    }
  }

  deleteUnused(hash: string) {
    const isNeeded = [...this.#underWay].some((files) => files.includes(hash));
    if (isNeeded || references.some((query) => this.#db.one(query, { hash }))) return;
    try {
      // Without a pause since the check, in which the same content could be stored anew.
      rmSync(this.#path(hash), { force: true });
    } catch (error) {
      console.error('[files]', error);
    }
  }

  async #store(content: Parameters<StoreFile>[0], files: string[]): Promise<StoredFile> {
    const draft = join(this.#drafts, randomUUID());
    const hash = createHash('sha256');
    let size = 0;
    try {
      const file = await open(draft, 'wx');
      try {
        for await (const chunk of content instanceof Uint8Array ? [content] : content) {
          hash.update(chunk);
          size += chunk.length;
          await file.writeFile(chunk);
        }
        await file.sync();
      } finally {
        await file.close();
      }
      const digest = hash.digest('hex');
      files.push(digest);
      const target = this.#path(digest);
      const newFolder = await mkdir(dirname(target), { recursive: true });
      await rename(draft, target);
      await syncFolder(dirname(target));
      if (newFolder) await syncFolder(this.#folder);
      return { hash: digest, size };
    } catch (error) {
      await rm(draft, { force: true });
      throw error;
    }
  }

  read(hash: string) {
    return createReadStream(this.#path(hash));
  }

  async size(hash: string) {
    return (await stat(this.#path(hash))).size;
  }

  #path(hash: string) {
    if (!/^[0-9a-f]{64}$/.test(hash)) throw new Error('That is no file hash');
    return join(this.#folder, hash.slice(0, 2), hash);
  }
}

/** Makes the new name itself safe, which Windows does on its own. */
async function syncFolder(folder: string) {
  if (process.platform === 'win32') return;
  const handle = await open(folder, 'r');
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}
