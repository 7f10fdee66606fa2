import { readdir, readFile } from 'node:fs/promises';
import { join, parse } from 'node:path';
import type { SigningIdentity } from './certificate-sources.ts';
import { openCertificateFile } from './certificate-file.ts';

/**
 * Certificate files (.p12, .pfx) in the folder named by VELMORA_CERTIFICATES. The password of "ana.p12"
 * stands in "ana.password"; a file without one is tried with the password that the caller gave.
 */
export async function certificateFolder(password = ''): Promise<SigningIdentity[]> {
  const folder = process.env.VELMORA_CERTIFICATES;
  if (!folder) return [];

  const identities: SigningIdentity[] = [];
  for (const name of (await namesIn(folder)).filter((name) => /\.(p12|pfx)$/i.test(name)).sort()) {
    try {
      const ownPassword = await readPassword(join(folder, `${parse(name).name}.password`));
      identities.push(...openCertificateFile(await readFile(join(folder, name)), ownPassword ?? password));
    } catch (error) {
      // One file with another password must not hide the certificates that can be used.
      console.error(`[signer] ${name} can't be opened: ${(error as Error).message}`);
    }
  }
  return identities;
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
