import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { chmod, realpath, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, extname, join } from 'node:path';

const unfinished = new Set<string>();

/** Of a file that the page hasn't sent to its end, nothing stays in the user's folder. */
export function removeUnfinishedFiles(): void {
  for (const path of unfinished) rmSync(path, { force: true });
  unfinished.clear();
}

/**
 * Written beside its place, which it takes once it is whole: neither a crash nor a full disk leaves half a file, or
 * costs the user the old one.
 */
export class FreshFile {
  readonly #place: string;
  readonly #beside: string;

  private constructor(place: string) {
    this.#place = place;
    this.#beside = join(dirname(place), `.${randomUUID()}${extname(place)}`);
  }

  /** What a link leads to is written, not the link. */
  static async for(place: string) {
    return new FreshFile(await realpath(place).catch(() => place));
  }

  /** Adds a part; after the last one the file stands in its place. */
  async write(part: Uint8Array, { isLast = true } = {}): Promise<void> {
    unfinished.add(this.#beside);
    try {
      await writeFile(this.#beside, part, { flag: 'a', flush: true });
      if (!isLast) return;
      const old = await stat(this.#place).catch(() => undefined);
      if (old) await chmod(this.#beside, old.mode);
      await rename(this.#beside, this.#place);
      unfinished.delete(this.#beside);
    } catch (error) {
      unfinished.delete(this.#beside);
      await rm(this.#beside, { force: true });
      throw error;
    }
  }
}
