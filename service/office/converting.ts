import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import type { OfficeOperation } from '#contract/office.ts';
import type { Language } from '#contract/shapes.ts';
import { ConversionFailure } from '#documents/conversion/conversion-failure.ts';
import { convertOffice } from '#documents/conversion/convert-office.ts';
import { addsOnlySignatures, readSignatures } from '#documents/signatures/pdf-details.ts';
import { Refusal } from '../core/refusal.ts';

type Conversion = { operation: OfficeOperation; input: string; output: string; language: Language };

const statuses: Record<string, number> = { OFFICE_ENGINE_MISSING: 503, OFFICE_TIMEOUT: 504 };

export async function convert({ operation, input, output, language }: Conversion) {
  try {
    return await convertOffice(operation, input, output, language);
  } catch (error) {
    if (!(error instanceof ConversionFailure)) throw error;
    throw new Refusal(statuses[error.code] ?? 422, error.code, error.message);
  }
}

export async function packSlides(folder: string) {
  const names = (await readdir(folder)).filter((name) => name.endsWith('.png')).sort();
  const slides = await Promise.all(
    names.map(async (name) => [name, await readFile(join(folder, name))] as const)
  );
  // Pictures are packed already.
  return zipSync(Object.fromEntries(slides), { level: 0 });
}

export const namesSignedBytes = (pdf: Uint8Array) => Buffer.from(pdf.buffer).includes('/ByteRange');

/** What can't be read isn't a signed PDF. */
export async function continuesSigned({ before, after }: { before: Uint8Array; after: Uint8Array }) {
  const pdf = Buffer.from(after);
  if (!pdf.subarray(0, before.length).equals(before)) return false;
  return addsOnlySignatures(pdf, before.length).catch(() => false);
}

export async function inspect({ pdf, certificates }: { pdf: Uint8Array; certificates: string }) {
  try {
    return await readSignatures(Buffer.from(pdf), certificates);
  } catch (error) {
    throw new Refusal(422, 'UNREADABLE_PDF', `The signatures could not be read: ${(error as Error).message}`);
  }
}
