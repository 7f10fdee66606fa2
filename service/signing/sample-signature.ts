import { X509Certificate } from 'node:crypto';
import { PDFDocument, PDFHexString, PDFName, PDFString } from '@cantoo/pdf-lib';
import forge from 'node-forge';
import { certificateFacts } from '#documents/signatures/certificate-facts.ts';
import type { issueSampleCertificate } from './test-certificates.ts';

type Identity = Awaited<ReturnType<typeof issueSampleCertificate>>;

export const factsOf = (certificate: forge.pki.Certificate) =>
  certificateFacts(new X509Certificate(forge.pki.certificateToPem(certificate)));

const reserved = 8000;
const emptyContents = `<${'0'.repeat(reserved * 2)}>`;
const unknownPosition = 9_999_999_999;

/** A sample PDF with a signature that readers accept. People sign with the desktop's signer. */
export async function signSample(pdf: Uint8Array, { certificate, key }: Identity, signedAt: Date) {
  const document = await PDFDocument.load(pdf, { updateMetadata: false });
  const { context, catalog } = document;
  const page = document.getPage(0);
  const value = context.register(
    context.obj({
      Type: 'Sig',
      Filter: 'Adobe.PPKLite',
      SubFilter: 'adbe.pkcs7.detached',
      M: PDFString.fromDate(signedAt),
      Name: PDFHexString.fromText(factsOf(certificate).CN),
      ByteRange: [0, unknownPosition, unknownPosition, unknownPosition],
      Contents: PDFHexString.of('0'.repeat(reserved * 2))
    })
  );
  const widget = context.register(
    context.obj({
      Type: 'Annot',
      Subtype: 'Widget',
      FT: 'Sig',
      T: PDFString.of('Signature1'),
      V: value,
      P: page.ref,
      F: 4 + 128,
      Rect: [0, 0, 0, 0]
    })
  );
  page.node.set(PDFName.of('Annots'), context.obj([widget]));
  catalog.set(PDFName.of('AcroForm'), context.obj({ Fields: [widget], SigFlags: 1 + 2 }));

  const signed = Buffer.from(await document.save({ useObjectStreams: false, updateFieldAppearances: false }));
  const start = signed.indexOf(emptyContents, 0, 'latin1');
  const end = start + emptyContents.length;
  const rangeStart = signed.indexOf('/ByteRange', 0, 'latin1');
  const rangeEnd = signed.indexOf(']', rangeStart, 'latin1') + 1;
  const range = `/ByteRange [0 ${start} ${end} ${signed.length - end}]`;
  signed.write(range.padEnd(rangeEnd - rangeStart), rangeStart, 'latin1');

  const message = forge.pkcs7.createSignedData();
  message.content = forge.util.createBuffer(
    Buffer.concat([signed.subarray(0, start), signed.subarray(end)]).toString('latin1')
  );
  message.addCertificate(certificate);
  message.addSigner({
    key,
    certificate,
    digestAlgorithm: forge.pki.oids.sha256!,
    authenticatedAttributes: [
      { type: forge.pki.oids.contentType!, value: forge.pki.oids.data! },
      { type: forge.pki.oids.messageDigest! }
    ]
  });
  message.sign({ detached: true });
  const bytes = forge.asn1.toDer(message.toAsn1()).getBytes();
  signed.write(Buffer.from(bytes, 'latin1').toString('hex'), start + 1, 'latin1');
  return signed;
}
