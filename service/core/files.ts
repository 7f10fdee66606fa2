import { createHash, randomUUID } from 'node:crypto';
import { createReadStream, mkdirSync, rmSync } from 'node:fs';
import { mkdir, open, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';

type StoredFile = { hash: string; size: number };

/** Files by the hash of their content: never changed, never stored twice, never half there. */
export class FileStore {
  readonly #folder: string;
  readonly #drafts: string;

  constructor(folder: string) {
    this.#folder = folder;
    this.#drafts = join(folder, 'drafts');
    // An upload that the end of the service has cut short leaves its draft behind.
    rmSync(this.#drafts, { recursive: true, force: true });
    mkdirSync(this.#drafts, { recursive: true });
  }

  async store(content: AsyncIterable<Uint8Array> | Uint8Array): Promise<StoredFile> {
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
