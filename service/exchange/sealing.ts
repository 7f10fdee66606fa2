import { SignedXml } from 'xml-crypto';

const algorithms = {
  signature: 'http://www.w3.org/2001/04/xmldsig-more#rsa-sha256',
  canonical: 'http://www.w3.org/2001/10/xml-exc-c14n#',
  enveloped: 'http://www.w3.org/2000/09/xmldsig#enveloped-signature',
  digest: 'http://www.w3.org/2001/04/xmlenc#sha256'
} as const;

/** The only place that the invoice's schema has for a signature: before all else, among its additions. */
const place = '<ext:UBLExtension><ext:ExtensionContent></ext:ExtensionContent></ext:UBLExtension>';
const additions = /<ext:UBLExtensions [^>]*>/;
const withPlace = (xml: string) =>
  additions.test(xml)
    ? xml.replace(additions, `$&${place}`)
    : xml.replace(
        /<\w[^>]*>/,
        '$&<ext:UBLExtensions xmlns:ext="urn:oasis:names:specification:ubl:schema:xsd:CommonExtensionComponents-2">' +
          `${place}</ext:UBLExtensions>`
      );

export type Seal = { key: string; certificate: string };

export function seal({ xml, key, certificate }: Seal & { xml: string }) {
  const signature = new SignedXml({
    privateKey: key,
    publicCert: certificate,
    signatureAlgorithm: algorithms.signature,
    canonicalizationAlgorithm: algorithms.canonical
  });
  signature.addReference({
    xpath: '/*',
    uri: '',
    isEmptyUri: true,
    transforms: [algorithms.enveloped, algorithms.canonical],
    digestAlgorithm: algorithms.digest
  });
  signature.computeSignature(withPlace(xml), {
    prefix: 'ds',
    location: { reference: "//*[local-name()='ExtensionContent']", action: 'append' }
  });
  return signature.getSignedXml();
}
