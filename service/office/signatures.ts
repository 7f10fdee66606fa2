import { join } from 'node:path';
import type { PdfSignatureDetails } from '#contract/signer.ts';
import { Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { inThreads } from '../core/workers.ts';
import type * as converting from './converting.ts';

const elsewhere = inThreads<typeof converting>(new URL('./converting.ts', import.meta.url));

export const largestSigned = 200 * 1024 * 1024;

/** The signatures and time-stamps of a stored PDF, with their verdicts. */
export async function inspectSignatures(
  service: Service,
  hash: string,
  { inspect } = elsewhere
): Promise<PdfSignatureDetails> {
  if ((await service.files.size(hash)) > largestSigned) {
    throw new Refusal(413, 'FILE_TOO_LARGE', 'The file is too large');
  }
  return inspect(async () => ({
    pdf: await service.files.bytes(hash),
    certificates: join(service.dataFolder, 'certificates')
  }));
}

/** A signature names the bytes that it covers in the clear, so most files need no closer look. */
export const mayBeSigned = ({ files }: Service, hash: string) =>
  elsewhere.namesSignedBytes(() => files.bytes(hash));

type Content = { hash: string; size: number };

/** Whether a signed PDF only got further signatures or time-stamps. */
export async function addsOnlySignatures({ files }: Service, before: Content, after: Content) {
  if (after.size <= before.size || after.size > largestSigned) return false;
  return elsewhere.continuesSigned(async () => ({
    before: await files.bytes(before.hash),
    after: await files.bytes(after.hash)
  }));
}
