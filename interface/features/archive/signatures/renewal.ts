import type { ExpiringSignature } from '#contract/archive-signatures.ts';
import type { SigningCertificate } from '#contract/signer.ts';
import { coreApi } from '#core/core-api.ts';
import { translate } from '#core/language.svelte.ts';
import {
  acquireContentEditSession,
  makeContentOperationId,
  readSessionContent,
  saveNodeContent,
  signPdf
} from '#features/documents/index.ts';
import { PlatformCapability, platformProvider } from '#platform/provider.ts';

type SignedFile = Pick<ExpiringSignature, 'id' | 'drive_node_id' | 'name'>;
type Work = (pdf: ArrayBuffer) => Promise<Uint8Array<ArrayBuffer>>;

/** Adds a fresh archive time-stamp to the file as it is now. */
export const renewTimestamp = (row: SignedFile) =>
  saveRenewed(row, 'web-signature-renew', async (pdf) => {
    const { Success, Path, Message, ErrorCode } = await coreApi.reTimestamp(await coreApi.saveFile(pdf));
    if (!Success || !Path) {
      // No card takes part in it, so what the signer's general code advises doesn't help here.
      const code = !ErrorCode || ErrorCode === 'SIGN_FAILED' ? 'RENEWAL_FAILED' : ErrorCode;
      throw Object.assign(new Error(Message || 'Re-timestamp failed'), { code });
    }
    const renewed = await platformProvider.readSignedFile({ path: Path });
    if (!renewed) throw new Error('The renewed file could not be read');
    return renewed as Uint8Array<ArrayBuffer>;
  });

/** Whose certificate has expired signs again; the new signature shows nowhere, so that it covers nothing. */
export const signAgain = (row: SignedFile, certificate: SigningCertificate) =>
  saveRenewed(row, 'web-signature-again', (pdf) =>
    signPdf(pdf, { certificate, place: { page: 1, x: 0, y: 0, width: 0, height: 0 }, longTerm: true })
  );

/** The new file continues the revision that was read, so nobody's edits can be overwritten. */
async function saveRenewed({ drive_node_id: driveId, id, name }: SignedFile, tag: string, work: Work) {
  const nodeId = driveId || id;
  if (!nodeId) throw new Error('The signed file is not known');
  // A browser has no signer, so there is no use in loading anything.
  if (!platformProvider.supports(PlatformCapability.NATIVE_SIGNING)) {
    throw new Error(translate('signatures.needsDesktop'));
  }
  const session = await acquireContentEditSession(nodeId).catch((cause: unknown) => {
    throw new Error(translate('errors.contentEditSessionUnavailable'), { cause });
  });
  const content = await readSessionContent(nodeId, session);
  const renewed = await work(await content.arrayBuffer());
  await saveNodeContent({
    nodeId,
    file: new File([renewed], name || 'document.pdf', { type: 'application/pdf' }),
    expectedRevision: session.contentRevision,
    operationId: makeContentOperationId(tag)
  });
}
