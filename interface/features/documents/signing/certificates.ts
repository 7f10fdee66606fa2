import type { SigningCertificate } from '#contract/signer.ts';
import { coreApi } from '#core/core-api.ts';

const timeLimit = 15_000;

/** One that is locked, has expired or isn't valid yet signs nothing. */
export const isUsable = ({ ValidFrom, ValidTo }: SigningCertificate) =>
  Date.parse(ValidFrom) <= Date.now() && Date.now() <= Date.parse(ValidTo);

/** A card reader that hangs must not keep the user waiting for ever. */
export async function listCertificates(): Promise<SigningCertificate[]> {
  const timeUp = new Promise<never>((_, reject) =>
    setTimeout(() => reject(new Error('Certificate loading timed out')), timeLimit)
  );
  return Promise.race([coreApi.getCertificates(), timeUp]);
}

/** Who issued a certificate: the last common name in the issuer's text, else the whole text. */
export const issuerName = (issuer: string) =>
  [...issuer.matchAll(/CN=([^,;]*)/g)].at(-1)?.[1]?.trim() ?? issuer;
