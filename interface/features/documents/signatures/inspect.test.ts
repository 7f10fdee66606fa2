import { expect, test } from 'vitest';
import type { platformProvider } from '#platform/provider.ts';
import { inspectPdfSignatures } from './inspect.ts';

const desktopWith = (answer: 'failed' | []) =>
  ({
    supports: () => true,
    signing: {
      saveForSigning: async () => '/tmp/document.pdf',
      listPdfCertificates: async () => answer,
      listPdfDetails: async () => (answer === 'failed' ? answer : { Signatures: [] })
    }
  }) as unknown as typeof platformProvider;

test('a signer that fails is told from a PDF without signatures', async () => {
  const inspect = (answer: 'failed' | []) =>
    inspectPdfSignatures(new Uint8Array(), { includeDetails: true, platformRef: desktopWith(answer) });
  expect(await inspect('failed')).toMatchObject({
    certificates: [],
    details: null,
    error: expect.any(Error)
  });
  expect(await inspect([])).toMatchObject({ certificates: [], details: { Signatures: [] }, error: null });
});
