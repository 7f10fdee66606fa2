import type { PdfSignatureDetails } from '#contract/signer.ts';

type Proof = { madeAt: number; until: string; isStamp: boolean; provesEarlier: boolean };

/**
 * Until when a signed PDF can be proved. A time-stamp proves all that stood in the file before it, as long as that could
 * still be proved by itself; so could a signature with a time-stamp of its own, whose end nobody knows here. What counts
 * is the last proof of this kind and what came since; of these the one that lapses first.
 */
export function provableUntil({
  Signatures = [],
  Timestamps = [],
  OverallStatus = 'INDETERMINATE'
}: PdfSignatureDetails) {
  const signed = Signatures.flatMap(({ Certificate, ...signature }) =>
    Certificate ? [{ ...signature, certificate: Certificate }] : []
  );
  const first = signed[0];
  if (!first) return;
  const proofs: Proof[] = [
    ...signed.map(({ SignedDate, HasTimestamp, certificate }) => ({
      madeAt: Date.parse(SignedDate) || 0,
      until: certificate.ValidTo,
      isStamp: false,
      provesEarlier: HasTimestamp
    })),
    ...Timestamps.filter(({ Status, TSAValidTo }) => Status !== 'TOTAL-FAILED' && TSAValidTo).map(
      ({ Time, TSAValidTo }) => ({
        madeAt: Date.parse(Time),
        until: TSAValidTo,
        isStamp: true,
        provesEarlier: true
      })
    )
  ];
  let counting: Proof[] = [];
  for (const proof of proofs.sort((one, other) => one.madeAt - other.madeAt)) {
    const hasEnded = ({ until, isStamp, provesEarlier }: Proof) =>
      (isStamp || !provesEarlier) && Date.parse(until) < proof.madeAt;
    const comesLate = proof.isStamp && counting.some(hasEnded);
    counting = proof.provesEarlier && !comesLate ? [proof] : [...counting, proof];
  }
  const weakest = firstToLapse(counting);
  return {
    signer_name: first.SignerName || first.certificate.CN,
    signature_count: signed.length,
    serial_number: first.certificate.SerialNumber,
    verdict: OverallStatus,
    signature_valid_until: firstToLapse(signed.map(({ certificate }) => ({ until: certificate.ValidTo })))
      .until,
    timestamp_valid_until: weakest.until,
    timestamp_is_placeholder: !weakest.isStamp,
    is_stamped_late: counting.some(({ isStamp, madeAt }) => isStamp && madeAt > Date.parse(weakest.until))
  };
}

const firstToLapse = <Limited extends { until: string }>(proofs: Limited[]) =>
  proofs.reduce((first, proof) => (Date.parse(proof.until) < Date.parse(first.until) ? proof : first));
