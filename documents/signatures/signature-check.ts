import * as pki from 'pkijs';
import { objectIds } from './object-ids.ts';
import { checkRevocation, type Revocation } from './revocation.ts';
import { readTimestampInfo } from './timestamp-info.ts';
import { findTrustedPath } from './trust.ts';

export type CheckedSignature = {
  /** The content is the one that was signed, with the key of this certificate. */
  isIntact: boolean;
  certificate: pki.Certificate;
  /** The certificate led to a trusted issuer at the time that counts. */
  isTrusted: boolean;
  revocation: Revocation;
  hasTimestamp: boolean;
  /** When a trusted authority saw the signature. */
  stampedAt?: Date;
};

export type CheckedTimestamp = {
  isIntact: boolean;
  isTrusted: boolean;
  certificate?: pki.Certificate;
  time?: Date;
};

/**
 * Checks a signature over `content` that is known to have existed at the given time. A time-stamp inside it
 * takes the check further back, to a time when a certificate that has expired since was still good. Nothing is
 * answered when the signature can't be read.
 */
export async function checkSignature(
  encoded: Uint8Array,
  content: Uint8Array,
  trusted: pki.Certificate[],
  existedAt: Date
): Promise<CheckedSignature | undefined> {
  const message = readMessage(encoded);
  // With content of its own the message would vouch for that, whatever the document says.
  if (!message || message.encapContentInfo.eContent) return;
  const { isIntact, certificate } = await verify(message, content);
  if (!certificate) return;

  const stamp = await checkInnerTimestamp(message, trusted, existedAt);
  const at = stamp?.isTrusted && stamp.time ? stamp.time : existedAt;
  const path = await findTrustedPath(certificate, certificatesIn(message), trusted, at);
  return {
    isIntact,
    certificate,
    isTrusted: path !== undefined,
    revocation: path && isIntact ? await checkRevocation(path, at) : 'unknown',
    hasTimestamp: stamp?.isIntact ?? false,
    stampedAt: stamp?.isTrusted ? stamp.time : undefined
  };
}

/** Checks a time-stamp over `content`. */
export async function checkTimestamp(
  encoded: Uint8Array,
  content: Uint8Array,
  trusted: pki.Certificate[],
  existedAt: Date
): Promise<CheckedTimestamp> {
  const message = readMessage(encoded);
  if (!message) return { isIntact: false, isTrusted: false };
  try {
    const time = readTimestampInfo(message).genTime;
    const { isIntact, certificate } = await verify(message, content);
    const path =
      isIntact && certificate && mayStamp(certificate)
        ? await findTrustedPath(certificate, certificatesIn(message), trusted, existedAt)
        : undefined;
    return { isIntact, isTrusted: path !== undefined, certificate, time };
  } catch {
    return { isIntact: false, isTrusted: false };
  }
}

function checkInnerTimestamp(message: pki.SignedData, trusted: pki.Certificate[], existedAt: Date) {
  const signer = message.signerInfos[0]!;
  const token = signer.unsignedAttrs?.attributes.find(({ type }) => type === objectIds.signatureTimestamp);
  if (!token) return;
  const signature = new Uint8Array(signer.signature.valueBlock.valueHexView);
  return checkTimestamp(new Uint8Array(token.values[0].toBER()), signature, trusted, existedAt);
}

function readMessage(encoded: Uint8Array) {
  try {
    const { contentType, content } = pki.ContentInfo.fromBER(new Uint8Array(encoded));
    return contentType === objectIds.signedData ? new pki.SignedData({ schema: content }) : undefined;
  } catch {
    return;
  }
}

async function verify(message: pki.SignedData, content: Uint8Array) {
  const data = new Uint8Array(content).buffer;
  const result = await message
    .verify({ signer: 0, data, extendedMode: true })
    .catch((failure: pki.SignedDataVerifyError) => failure);
  return { isIntact: result.signatureVerified === true, certificate: result.signerCertificate ?? undefined };
}

const certificatesIn = (message: pki.SignedData) =>
  (message.certificates ?? []).filter((item) => item instanceof pki.Certificate);

/** Anybody's certificate can sign something that looks like a time-stamp. */
function mayStamp(certificate: pki.Certificate) {
  const usage = certificate.extensions?.find(({ extnID }) => extnID === pki.id_ExtKeyUsage)?.parsedValue as
    pki.ExtKeyUsage | undefined;
  return usage?.keyPurposes.includes(objectIds.timestamping) ?? false;
}
