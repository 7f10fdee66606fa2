import { readFile } from 'node:fs/promises';
import type { SignerInput, SignFileRequest, SignFileResult } from '#contract/signer.ts';
import { subjectPart } from '#documents/signatures/certificate-facts.ts';
import { findIdentity } from './certificate-sources.ts';
import { saveResult } from './save-result.ts';
import { appendSignature } from './signature-field.ts';
import { createSignedMessage } from './signed-message.ts';
import { inStage, SigningFailure } from './signing-failure.ts';
import { requestTimestamp } from './time-stamp.ts';

export async function signFile({
  request,
  relay,
  passwords
}: SignerInput['sign-file']): Promise<SignFileResult> {
  try {
    const identity = await findIdentity(request.thumbprint, passwords);
    const signerName = subjectPart(identity.certificate, 'CN');
    const signed = await appendSignature(
      await inStage('input', 'SIGN_FAILED', () => readFile(request.input)),
      {
        kind: 'signature',
        reason: request.reason,
        signerName,
        seal:
          request.width && request.height
            ? {
                box: request,
                page: request.page,
                picturePath: request.signature,
                lines: sealLines(signerName, request)
              }
            : undefined
      },
      (content) =>
        createSignedMessage(
          content,
          identity,
          request.longTerm ? (signature) => requestTimestamp(signature, relay) : undefined
        )
    );
    const output = await saveResult(signed, request.input);
    return { Success: true, Output: output, Message: '', ErrorCode: '', Stage: '' };
  } catch (error) {
    const { message, code, stage } =
      error instanceof SigningFailure
        ? error
        : { message: (error as Error).message, code: 'SIGN_FAILED' as const, stage: 'signature' as const };
    return { Success: false, Output: '', Message: message, ErrorCode: code, Stage: stage };
  }
}

function sealLines(signerName: string, { company, pib, owner, address, reason }: SignFileRequest) {
  const now = new Date().toLocaleString('sr-Latn-RS', { dateStyle: 'medium', timeStyle: 'short' });
  return [signerName, now, reason, company, pib && `PIB ${pib}`, owner === signerName ? '' : owner, address];
}
