import { createPrivateKey, randomBytes, X509Certificate } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import * as asn1 from 'asn1js';
import * as pki from 'pkijs';
import { authorityFileName, prepareTestCertificates } from './test-certificates.ts';

const ids = {
  sha256: '2.16.840.1.101.3.4.2.1',
  sha384: '2.16.840.1.101.3.4.2.2',
  sha512: '2.16.840.1.101.3.4.2.3',
  signedData: '1.2.840.113549.1.7.2',
  timestampInfo: '1.2.840.113549.1.9.16.1.4',
  contentType: '1.2.840.113549.1.9.3',
  messageDigest: '1.2.840.113549.1.9.4',
  signingCertificate: '1.2.840.113549.1.9.16.2.47',
  // An example's arc: stamps of this authority prove nothing outside of tests and samples.
  policy: '2.999.1'
};
const acceptedHashes = [ids.sha256, ids.sha384, ids.sha512];

/** The bits by which RFC 3161 names the reason of a refusal. */
const refusals = { badAlgorithm: 0, badDataFormat: 5 };

export type TimestampAuthority = (query: Uint8Array) => Promise<Uint8Array>;

/** A time-stamp authority for samples and tests, as RFC 3161 describes one: the bytes of a query in, of the answer out. */
export async function openTimestampAuthority(certificateFolder: string): Promise<TimestampAuthority> {
  await prepareTestCertificates(certificateFolder);
  const pem = await readFile(join(certificateFolder, authorityFileName));
  const certificate = pki.Certificate.fromBER(new Uint8Array(new X509Certificate(pem).raw));
  const key = await crypto.subtle.importKey(
    'pkcs8',
    new Uint8Array(createPrivateKey(pem).export({ type: 'pkcs8', format: 'der' })),
    { name: 'RSASSA-PKCS1-v1_5', hash: 'SHA-256' },
    false,
    ['sign']
  );

  return async (query) => {
    const request = readQuery(query);
    if (!request) return refuse(refusals.badDataFormat);
    if (!acceptedHashes.includes(request.messageImprint.hashAlgorithm.algorithmId)) {
      return refuse(refusals.badAlgorithm);
    }
    const token = await signToken(request, certificate, key);
    const answer = new pki.TimeStampResp({
      status: new pki.PKIStatusInfo({ status: pki.PKIStatus.granted }),
      timeStampToken: new pki.ContentInfo({ contentType: ids.signedData, content: token.toSchema(true) })
    });
    return new Uint8Array(answer.toSchema().toBER());
  };
}

function readQuery(query: Uint8Array) {
  try {
    return pki.TimeStampReq.fromBER(new Uint8Array(query));
  } catch {
    return;
  }
}

function refuse(reason: number) {
  const failInfo = new Uint8Array([0x80 >> reason]);
  const status = new pki.PKIStatusInfo({
    status: pki.PKIStatus.rejection,
    failInfo: new asn1.BitString({ valueHex: failInfo.buffer, unusedBits: 7 - reason })
  });
  return new Uint8Array(new pki.TimeStampResp({ status }).toSchema().toBER());
}

async function signToken(request: pki.TimeStampReq, certificate: pki.Certificate, key: CryptoKey) {
  const info = new pki.TSTInfo({
    version: 1,
    policy: ids.policy,
    messageImprint: request.messageImprint,
    serialNumber: new asn1.Integer({ valueHex: new Uint8Array([1, ...randomBytes(8)]).buffer }),
    genTime: new Date(),
    // The library writes what is named here, even when it is undefined.
    ...(request.nonce && { nonce: request.nonce })
  });
  const content = info.toSchema().toBER();
  const certificateHash = await crypto.subtle.digest('SHA-256', certificate.toSchema(true).toBER());

  const token = new pki.SignedData({
    version: 3,
    encapContentInfo: new pki.EncapsulatedContentInfo({
      eContentType: ids.timestampInfo,
      eContent: new asn1.OctetString({ valueHex: content })
    }),
    ...(request.certReq && { certificates: [certificate] }),
    signerInfos: [
      new pki.SignerInfo({
        version: 1,
        sid: new pki.IssuerAndSerialNumber({
          issuer: certificate.issuer,
          serialNumber: certificate.serialNumber
        }),
        signedAttrs: new pki.SignedAndUnsignedAttributes({
          type: 0,
          attributes: [
            attribute(ids.contentType, new asn1.ObjectIdentifier({ value: ids.timestampInfo })),
            attribute(
              ids.messageDigest,
              new asn1.OctetString({ valueHex: await crypto.subtle.digest('SHA-256', content) })
            ),
            attribute(ids.signingCertificate, nested(new asn1.OctetString({ valueHex: certificateHash })))
          ]
        })
      })
    ]
  });
  await token.sign(key, 0, 'SHA-256');
  return token;
}

const attribute = (type: string, value: unknown) => new pki.Attribute({ type, values: [value] });

/** A certificate's hash stands in a list of lists, whose other parts keep their defaults. */
const nested = (hash: asn1.OctetString) =>
  new asn1.Sequence({
    value: [new asn1.Sequence({ value: [new asn1.Sequence({ value: [hash] })] })]
  });
