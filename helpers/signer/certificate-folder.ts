import { readdir, readFile } from 'node:fs/promises';
import { join, parse } from 'node:path';
import type { CertificatePasswords } from '#contract/signer.ts';
import type { FoundIdentities, SigningIdentity } from './certificate-sources.ts';
import { isCertificateFile, openCertificateFile } from './certificate-file.ts';

/**
 * Certificate files (.p12, .pfx) in the folder named by VELMORA_CERTIFICATES. The password of "ana.p12"
 * stands in "ana.password", or comes from the caller.
 */
export async function certificateFolder(passwords: CertificatePasswords): Promise<FoundIdentities> {
  const folder = process.env.VELMORA_CERTIFICATES;
  if (!folder) return { identities: [], locked: [] };

  const identities: SigningIdentity[] = [];
  const locked: string[] = [];
  for (const name of (await namesIn(folder)).filter((name) => /\.(p12|pfx)$/i.test(name)).sort()) {
    // One file that can't be opened must not hide the certificates that can be used.
    try {
      const file = await readFile(join(folder, name));
      const password =
        passwords[name] ?? (await readPassword(join(folder, `${parse(name).name}.password`))) ?? '';
      try {
        identities.push(...openCertificateFile(file, password));
      } catch (error) {
        if (!isCertificateFile(file)) throw error;
        locked.push(name);
      }
    } catch (error) {
      console.error(`[signer] ${name} can't be opened: ${(error as Error).message}`);
    }
  }
  return { identities, locked };
}

async function namesIn(folder: string) {
  try {
    return await readdir(folder);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

async function readPassword(path: string) {
  try {
    return (await readFile(path, 'utf8')).replace(/\r?\n$/, '');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return;
    throw error;
  }
}
