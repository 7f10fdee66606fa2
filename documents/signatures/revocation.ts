import * as pki from 'pkijs';

/** How long an issuer may take to hand out its list. */
const patience = 5_000;

export type Revocation = 'none' | 'revoked' | 'unknown';

/**
 * Asks the issuers along a trusted path for their lists of revoked certificates. A certificate that was
 * revoked only after the given time was good then. One that names no list can't be revoked by one.
 */
export async function checkRevocation(path: pki.Certificate[], at: Date): Promise<Revocation> {
  const answers = await Promise.all(
    path.slice(0, -1).map((certificate, index) => checkOne(certificate, path[index + 1]!, at))
  );
  return (
    answers.find((answer) => answer === 'revoked') ?? answers.find((answer) => answer === 'unknown') ?? 'none'
  );
}

async function checkOne(
  certificate: pki.Certificate,
  issuer: pki.Certificate,
  at: Date
): Promise<Revocation> {
  const addresses = listAddresses(certificate);
  if (!addresses.length) return 'none';
  for (const address of addresses) {
    try {
      const response = await fetch(address, { signal: AbortSignal.timeout(patience) });
      const list = pki.CertificateRevocationList.fromBER(await response.arrayBuffer());
      if (isOutdated(list) || !(await list.verify({ issuerCertificate: issuer }))) continue;
      const entry = list.revokedCertificates?.find((revoked) =>
        revoked.userCertificate.isEqual(certificate.serialNumber)
      );
      return entry && entry.revocationDate.value <= at ? 'revoked' : 'none';
    } catch {
      // The next address may answer; without any, nothing is known.
    }
  }
  return 'unknown';
}

/** Somebody on the way could hand out an old list, from before the revocation. */
const isOutdated = ({ nextUpdate }: pki.CertificateRevocationList) =>
  nextUpdate !== undefined && nextUpdate.value < new Date();

function listAddresses(certificate: pki.Certificate): string[] {
  const points = certificate.extensions?.find(({ extnID }) => extnID === pki.id_CRLDistributionPoints)
    ?.parsedValue as pki.CRLDistributionPoints | undefined;
  return (points?.distributionPoints ?? [])
    .flatMap(({ distributionPoint }) => (Array.isArray(distributionPoint) ? distributionPoint : []))
    .map(({ value }) => String(value))
    .filter((address) => /^https?:/i.test(address));
}
