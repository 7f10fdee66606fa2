import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import type { PdfSignatureDetails } from '#contract/signer.ts';
import type { Service } from '../core/service.ts';
import { inThreads } from '../core/workers.ts';
import type * as converting from './converting.ts';

const elsewhere = inThreads<typeof converting>(new URL('./converting.ts', import.meta.url));

/** The signatures and time-stamps of a stored PDF, with their verdicts. */
export async function inspectSignatures(service: Service, hash: string) {
  return inspect(service, await buffer(service.files.read(hash)));
}

const inspect = ({ dataFolder }: Service, pdf: Buffer): Promise<PdfSignatureDetails> =>
  elsewhere.inspect({ pdf, certificates: join(dataFolder, 'certificates') });

const largestSigned = 200 * 1024 * 1024;
type Content = { hash: string; size: number };

/**
 * Whether a signed PDF only got further signatures or time-stamps. What is added at the end of a PDF can also change
 * what it shows, and only a signature that was there before tells.
 */
export async function addsOnlySignatures(service: Service, before: Content, after: Content) {
  if (after.size <= before.size || after.size > largestSigned) return false;
  const [old, next] = await Promise.all(
    [before, after].map(async ({ hash }) => buffer(service.files.read(hash)))
  );
  if (!next!.subarray(0, old!.length).equals(old!)) return false;
  try {
    const [known, found] = await Promise.all([inspect(service, old!), inspect(service, next!)]);
    const isIntact = (found.Signatures ?? []).every((signature) => !signature.IsDocumentModified);
    return Boolean(known.Signatures) && isIntact && countOf(found) > countOf(known);
  } catch {
    // What can't be read isn't a signed PDF.
    return false;
  }
}

const countOf = ({ Signatures = [], Timestamps = [] }: PdfSignatureDetails) =>
  Signatures.length + Timestamps.length;
