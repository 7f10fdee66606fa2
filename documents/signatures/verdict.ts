/*
 * Turns the results of the signature checks into one status with a reason, and picks the worst of
 * several statuses. The first condition that holds decides, so the order of the checks settles
 * which reason people read.
 */
import type { SignatureVerdict } from '#contract/signer.ts';
import type { CheckedSignature } from './signature-check.ts';

type Verdict = { Status: SignatureVerdict; StatusReason?: string };

/** What the checks add up to, with the reason as people read it beside the signature. */
export function judge(
  signature: CheckedSignature | undefined,
  { isSupported, isDocumentModified }: { isSupported: boolean; isDocumentModified: boolean }
): Verdict {
  if (!isSupported) return indeterminate('Ova vrsta potpisa ne može da se proveri.');
  // A signature that couldn't be read is undefined and fails here too.
  if (!signature?.isIntact) {
    return failed('Dokument je izmenjen posle potpisivanja ili je potpis oštećen.');
  }
  if (signature.revocation === 'revoked') {
    // Without a time-stamp nobody knows whether the signature or the revocation came first.
    return signature.stampedAt
      ? failed('Sertifikat je bio opozvan pre potpisivanja.')
      : indeterminate('Sertifikat je opozvan, a vreme potpisivanja nije potvrđeno.');
  }
  // Comes before the unknown revocation, because checkSignature leaves that unknown whenever it
  // found no trusted path.
  if (!signature.isTrusted) {
    return hasExpired(signature)
      ? indeterminate('Sertifikat je istekao, a vreme potpisivanja nije potvrđeno.')
      : indeterminate('Izdavalac sertifikata nije na listi pouzdanih.');
  }
  if (signature.revocation === 'unknown')
    return indeterminate('Nije moguće proveriti da li je sertifikat opozvan.');
  if (isDocumentModified) return indeterminate('Dokument je dopunjen posle ovog potpisa.');
  return { Status: 'TOTAL-PASSED' };
}

/**
 * Worst first: worstOf returns the first one present, so a passed and an indeterminate give
 * INDETERMINATE, and an empty list gives undefined.
 */
const order: SignatureVerdict[] = ['TOTAL-FAILED', 'INDETERMINATE', 'TOTAL-PASSED'];

export const worstOf = (verdicts: SignatureVerdict[]) => order.find((verdict) => verdicts.includes(verdict));

const failed = (reason: string): Verdict => ({ Status: 'TOTAL-FAILED', StatusReason: reason });
const indeterminate = (reason: string): Verdict => ({ Status: 'INDETERMINATE', StatusReason: reason });
/**
 * With a trusted stamp the path was checked at the stamped time, so expiry since then can't
 * explain missing trust.
 */
const hasExpired = ({ certificate, stampedAt }: CheckedSignature) =>
  !stampedAt && certificate.notAfter.value < new Date();
