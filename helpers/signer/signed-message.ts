import { createHash } from 'node:crypto';
import * as asn1 from 'asn1js';
import * as pki from 'pkijs';
import type { SigningIdentity } from './certificate-sources.ts';
import { objectIds } from '#documents/signatures/object-ids.ts';

/**
 * The signature over `data` as it stands in a PDF: a CMS message that names its certificate and carries the
 * chain. `stamp` gives the time-stamp over the signature itself, where one is wanted.
 */
export async function createSignedMessage(
  data: Uint8Array,
  { certificate, issuers, sign }: SigningIdentity,
  stamp?: (signature: Uint8Array) => Promise<Uint8Array>
): Promise<Uint8Array> {
  const [own, ...others] = [certificate, ...issuers].map(({ raw }) =>
    pki.Certificate.fromBER(new Uint8Array(raw))
  );
  const attributes = new pki.SignedAndUnsignedAttributes({
    type: 0,
    attributes: [
      attribute(objectIds.contentType, new asn1.ObjectIdentifier({ value: objectIds.data })),
      attribute(objectIds.messageDigest, new asn1.OctetString({ valueHex: sha256(data) })),
      attribute(objectIds.signingCertificate, certificateId(certificate.raw))
    ]
  });
  const signature = await sign(encodeForSigning(attributes));

  const message = new pki.SignedData({
    version: 1,
    digestAlgorithms: [algorithm(objectIds.sha256)],
    encapContentInfo: new pki.EncapsulatedContentInfo({ eContentType: objectIds.data }),
    certificates: [own!, ...others],
    signerInfos: [
      new pki.SignerInfo({
        version: 1,
        sid: new pki.IssuerAndSerialNumber({ issuer: own!.issuer, serialNumber: own!.serialNumber }),
        digestAlgorithm: algorithm(objectIds.sha256),
        signedAttrs: attributes,
        signatureAlgorithm:
          certificate.publicKey.asymmetricKeyType === 'ec'
            ? new pki.AlgorithmIdentifier({ algorithmId: objectIds.sha256WithEcdsa })
            : algorithm(objectIds.sha256WithRsa),
        signature: new asn1.OctetString({ valueHex: new Uint8Array(signature) }),
        ...(stamp && { unsignedAttrs: await stampAttributes(await stamp(signature)) })
      })
    ]
  });
  const content = new pki.ContentInfo({ contentType: objectIds.signedData, content: message.toSchema(true) });
  return new Uint8Array(content.toSchema().toBER());
}

async function stampAttributes(token: Uint8Array) {
  const { result } = asn1.fromBER(new Uint8Array(token));
  return new pki.SignedAndUnsignedAttributes({
    type: 1,
    attributes: [attribute(objectIds.signatureTimestamp, result)]
  });
}

/** What is signed is the set of attributes, though the message holds it under a tag of its own. */
function encodeForSigning(attributes: pki.SignedAndUnsignedAttributes) {
  const encoded = new Uint8Array(attributes.toSchema().toBER());
  encoded[0] = 0x31;
  return encoded;
}

/** Ties the signature to this one certificate: its hash in a list of lists, whose other parts keep their defaults. */
const certificateId = (certificate: Uint8Array) =>
  sequence(sequence(sequence(new asn1.OctetString({ valueHex: sha256(certificate) }))));

const sequence = (value: asn1.BaseBlock) => new asn1.Sequence({ value: [value] });
const attribute = (type: string, value: asn1.BaseBlock) => new pki.Attribute({ type, values: [value] });
const algorithm = (algorithmId: string) =>
  new pki.AlgorithmIdentifier({ algorithmId, algorithmParams: new asn1.Null() });
const sha256 = (data: Uint8Array) => new Uint8Array(createHash('sha256').update(data).digest());
