import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import type { PdfSignatureDetails } from '#contract/signer.ts';
import { Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { inThreads } from '../core/workers.ts';
import type * as converting from './converting.ts';

const elsewhere = inThreads<typeof converting>(new URL('./converting.ts', import.meta.url));

export const largestSigned = 200 * 1024 * 1024;

/** The signatures and time-stamps of a stored PDF, with their verdicts. */
export async function inspectSignatures(service: Service, hash: string): Promise<PdfSignatureDetails> {
  if ((await service.files.size(hash)) > largestSigned) {
    throw new Refusal(413, 'FILE_TOO_LARGE', 'The file is too large');
  }
  return elsewhere.inspect(async () => ({
    pdf: await buffer(service.files.read(hash)),
    certificates: join(service.dataFolder, 'certificates')
  }));
}

type Content = { hash: string; size: number };

/** Whether a signed PDF only got further signatures or time-stamps. */
export async function addsOnlySignatures({ files }: Service, before: Content, after: Content) {
  if (after.size <= before.size || after.size > largestSigned) return false;
  const [old, next] = await Promise.all([before, after].map(({ hash }) => buffer(files.read(hash))));
  if (!next!.subarray(0, old!.length).equals(old!)) return false;
  return elsewhere.continuesSigned({ pdf: next!, length: old!.length });
}
