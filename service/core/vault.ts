import { createCipheriv, createDecipheriv, createHmac, randomBytes } from 'node:crypto';
import { closeSync, existsSync, fsyncSync, openSync, readFileSync, renameSync, writeSync } from 'node:fs';
import { join } from 'node:path';

const cipher = 'aes-256-gcm';
const keyLength = 32;
const noiseLength = 12;
const sealLength = 16;

/**
 * Keeps secrets that must be readable again, such as the tokens of other services. Its key lies beside the database,
 * so that a copy of the database alone tells none of them.
 */
export class Vault {
  readonly #key: Buffer;

  constructor(folder: string) {
    this.#key = keptKey(join(folder, 'secrets.key'));
  }

  seal(secret: string) {
    const noise = randomBytes(noiseLength);
    const sealing = createCipheriv(cipher, this.#key, noise);
    const sealed = Buffer.concat([sealing.update(secret, 'utf8'), sealing.final()]);
    return Buffer.concat([noise, sealing.getAuthTag(), sealed]).toString('base64url');
  }

  /** Nothing for what this vault hasn't sealed, as where the data came here without their key. */
  open(sealed: string) {
    const bytes = Buffer.from(sealed, 'base64url');
    if (bytes.length < noiseLength + sealLength) return undefined;
    const opening = createDecipheriv(cipher, this.#key, bytes.subarray(0, noiseLength));
    opening.setAuthTag(bytes.subarray(noiseLength, noiseLength + sealLength));
    try {
      const secret = [opening.update(bytes.subarray(noiseLength + sealLength)), opening.final()];
      return Buffer.concat(secret).toString('utf8');
    } catch {
      return undefined;
    }
  }

  /** The same for the same text, and known to nobody else. */
  derive(text: string) {
    return createHmac('sha256', this.#key).update(text).digest('base64url');
  }
}

function keptKey(file: string) {
  if (!existsSync(file)) {
    const draft = `${file}.new`;
    const handle = openSync(draft, 'w', 0o600);
    writeSync(handle, randomBytes(keyLength));
    // What is sealed with a key that a power cut takes away is lost.
    fsyncSync(handle);
    closeSync(handle);
    renameSync(draft, file);
  }
  const key = readFileSync(file);
  if (key.length !== keyLength) throw new Error(`${file} is damaged: bring it back from a backup`);
  return key;
}
