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

/** What can't be read isn't a signed PDF. */
export const continuesSigned = ({ pdf, length }: { pdf: Uint8Array; length: number }) =>
  addsOnlySignatures(Buffer.from(pdf), length).catch(() => false);

export async function inspect({ pdf, certificates }: { pdf: Uint8Array; certificates: string }) {
  try {
    return await readSignatures(Buffer.from(pdf), certificates);
  } catch (error) {
    throw new Refusal(422, 'UNREADABLE_PDF', `The signatures could not be read: ${(error as Error).message}`);
  }
}
