import type { SigningErrorCode, SigningStage } from '#contract/signer.ts';
import type { FailureTexts } from './failures.ts';

/** What the signer's codes mean to the user. */
export const signingFailures = {
  SIGN_APPEARANCE_FAILED: 'preview.signFailures.appearance',
  SIGN_CERTIFICATE_FAILED: 'preview.signFailures.certificate',
  SIGN_FAILED: 'preview.signFailures.other',
  SIGN_SAVE_FAILED: 'preview.signFailures.save',
  TSA_INVALID_RESPONSE: 'preview.signFailures.timestamp',
  TSA_RELAY_SESSION_UNAVAILABLE: 'preview.signFailures.timestamp',
  TSA_UNREACHABLE: 'preview.signFailures.timestamp'
} satisfies FailureTexts;

type Refusal = { Message: string; ErrorCode: SigningErrorCode | ''; Stage: SigningStage | '' };

/** The signer has one code for most things; what the user can do about them depends on how far it came. */
export function signingFailure({ Message, ErrorCode, Stage }: Refusal) {
  const isCertificate = ErrorCode === 'SIGN_FAILED' && Stage === 'certificate';
  return Object.assign(new Error(Message), {
    code: isCertificate ? 'SIGN_CERTIFICATE_FAILED' : ErrorCode || 'SIGN_FAILED'
  });
}
