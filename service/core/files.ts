import { createHash, randomUUID } from 'node:crypto';
import { createReadStream, mkdirSync, rmSync, statfsSync } from 'node:fs';
import { mkdir, open, readFile, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Database } from './database.ts';
import { during, emit } from './events.ts';
import { defineJob, growingPauses, startJob } from './jobs.ts';
import { makePrivateFolder } from './private.ts';
import { Refusal } from './refusal.ts';

type StoredFile = { hash: string; size: number };
export type StoreFile = (content: AsyncIterable<Uint8Array> | Uint8Array) => Promise<StoredFile>;

declare module './events.ts' {
  interface EventMap {
    /** A record that referred to this file is gone. */
    'file.dropped': { hash: string };
  }
}

/** On a full disk people still sign in and empty their trash, and both write into the database. */
const diskReserve = 512 * 1024 ** 2;
const pieceSize = 1024 ** 2;
/** So much of a large file arrives between two looks at the disk. */
const betweenLooks = 16 * 1024 ** 2;

/** Where stored files are named. */
export const fileReferences: { table: string; column: string }[] = [];

/** Whoever notes stored files in a table says in which column. A file that stands in none of them is deleted. */
export function defineFileReference(table: string, column: string) {
  fileReferences.push({ table, column });
}

const isReferred = (db: Database, hash: string) =>
  fileReferences.some(({ table, column }) =>
    db.one(`SELECT 1 FROM ${table} WHERE ${column} = :hash`, { hash })
  );

/** For work that deletes rows of any feature: what it answers tells of the files that they named. */
export function watchDeletedFiles(db: Database) {
  db.run('CREATE TEMP TABLE IF NOT EXISTS deleted_files (hash TEXT PRIMARY KEY) WITHOUT ROWID');
  for (const { table, column } of fileReferences) {
    db.run(`CREATE TEMP TRIGGER IF NOT EXISTS deleted_${column}_of_${table} AFTER DELETE ON main.${table}
            WHEN old.${column} IS NOT NULL BEGIN INSERT OR IGNORE INTO deleted_files VALUES (old.${column}); END`);
  }
  return () => {
    for (const { hash } of db.all<{ hash: string }>('DELETE FROM deleted_files RETURNING hash'))
      emit(db, 'file.dropped', { hash });
  };
}

const settling = 'FILE_SETTLING';

during('file.dropped', (db, { hash }) => {
  note(db, hash);
  startJob(db, settling, {}, null, { unlessWaiting: true });
});
defineJob(settling, ({ service }) => service.files.settleAll(), {
  atOnce: 1,
  retryAfter: growingPauses,
  title: 'notifications.jobs.tidying'
});

/** Remembers a file that may be needed by nobody. Whatever happens then, it is looked at again. */
const note = (db: Database, hash: string) =>
  db.run('INSERT OR IGNORE INTO unsettled_files (hash) VALUES (:hash)', { hash });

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
    makePrivateFolder(folder);
    // An upload that the end of the service has cut short leaves its draft behind.
    rmSync(this.#drafts, { recursive: true, force: true });
    mkdirSync(this.#drafts);
  }

  /** Files whose work was cut short by the end of the service may have no record. */
  resume() {
    if (this.#db.one('SELECT 1 FROM unsettled_files LIMIT 1')) startJob(this.#db, settling, {}, null);
  }

  /** Lets `work` store files. Those that no record refers to once it is done are deleted. */
  async storeDuring<Result>(work: (store: StoreFile) => Promise<Result>) {
    const files: string[] = [];
    this.#underWay.add(files);
    try {
      return await work((content) => this.#store(content, files));
    } finally {
      this.#underWay.delete(files);
      try {
        this.#settle(files);
      } catch (error) {
        // The work itself is done, and the files are looked at again at the next start.
        console.error('[files]', error);
      }
    }
  }

  /** Looks at all files that were noted, and gives others their turn in between. */
  async settleAll() {
    const noted = this.#db.all<{ hash: string }>('SELECT hash FROM unsettled_files');
    for (let done = 0; done < noted.length; done += 50) {
      await nextTurn();
      this.#settle(noted.slice(done, done + 50).map(({ hash }) => hash));
    }
  }

  /** Deletes those of the files that no record refers to. Those that somebody still works with come later. */
  #settle(files: string[]) {
    const busy = new Set([...this.#underWay].flat());
    const settled = files.filter((hash) => !busy.has(hash));
    if (settled.length === 0) return;
    for (const hash of settled) {
      // Without a pause since the check, in which the same content could be stored anew.
      if (!isReferred(this.#db, hash)) rmSync(this.#path(hash), { force: true });
    }
    // What a power cut brings back is looked at once more.
    this.#db.withoutWaiting(() =>
      this.#db.transaction(() => {
        for (const hash of settled) this.#db.run('DELETE FROM unsettled_files WHERE hash = :hash', { hash });
      })
    );
  }

  freeBytes() {
    const { bavail, bsize } = statfsSync(this.#folder);
    return bavail * bsize;
  }

  /** Refuses what would grow into the room that the database needs. */
  refuseFullDisk(size = 0) {
    if (this.freeBytes() - size >= diskReserve) return;
    throw new Refusal(507, 'STORAGE_FULL', 'There is no more room for files here');
  }

  async #store(content: Parameters<StoreFile>[0], files: string[]): Promise<StoredFile> {
    const draft = join(this.#drafts, randomUUID());
    const hash = createHash('sha256');
    let size = 0;
    let nextLook = betweenLooks;
    this.refuseFullDisk();
    try {
      const file = await open(draft, 'wx');
      try {
        for await (const chunk of content instanceof Uint8Array ? piecesOf(content) : content) {
          hash.update(chunk);
          size += chunk.length;
          await file.writeFile(chunk);
          if (size < nextLook) continue;
          this.refuseFullDisk();
          nextLook = size + betweenLooks;
        }
        await file.sync();
      } finally {
        await file.close();
      }
      const digest = hash.digest('hex');
      files.push(digest);
      this.#db.withoutWaiting(() => note(this.#db, digest));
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

  /** The bytes, or only those from `start` to `end`, both included. */
  read(hash: string, part: { start?: number; end?: number } = {}) {
    return createReadStream(this.#path(hash), part);
  }

  /** The whole file. Collected from `read`, a large one would hold everybody up. */
  bytes(hash: string) {
    return readFile(this.#path(hash));
  }

  async size(hash: string) {
    return (await stat(this.#path(hash))).size;
  }

  #path(hash: string) {
    if (!/^[0-9a-f]{64}$/.test(hash)) throw new Error('That is no file hash');
    return join(this.#folder, hash.slice(0, 2), hash);
  }
}

/** Hashed in one go, a large file would hold everybody up. */
function* piecesOf(content: Uint8Array) {
  for (let at = 0; at < content.length; at += pieceSize) yield content.subarray(at, at + pieceSize);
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
