import type { CertificatePasswords } from '#contract/signer.ts';
import { handOut, validateHandedOutPath, validateWorkingCopy, whileUsed } from '../handed-out-paths.ts';
import { runSigner, signerListCertificates, signerListDetails } from '../programs/signer.ts';
import { serve, serveCall } from '../serve.ts';
import { timestampRelayArgs } from '../timestamp-relay.ts';
import { validateFileName, validateNumber, validateString } from '../validation.ts';

export const getCertificates = serve(
  'get-certificates',
  { onInvalid: 'failed', failureText: 'Error listing certificates:' },
  () => runSigner('list-certificates', { passwords })
);

/** What the user has typed to open his certificate files. Kept until the application ends, and nowhere else. */
const passwords: CertificatePasswords = {};

/** Answers whether the password is the right one. */
export const unlockCertificate = serveCall('unlock-certificate', async (payload) => {
  const file = validateFileName(payload.file, 'file');
  const password = validateString(payload.password, 'password', { allowEmpty: true, maxLength: 1024 });
  const tried = { ...passwords, [file]: password };
  const found = await runSigner('list-certificates', { passwords: tried });
  const isOpen = !found.some(({ LockedFile }) => LockedFile === file);
  if (isOpen) passwords[file] = password;
  return isOpen;
});

export const listPdfCertificates = serve(
  'list-pdf-certificates',
  { onInvalid: 'failed', failureText: 'Error listing pdf certificates:' },
  async (payload) => {
    const path = validateHandedOutPath(payload.path, 'path');
    return whileUsed([path], () => signerListCertificates(path));
  }
);

export const listPdfDetails = serve(
  'list-pdf-details',
  { onInvalid: 'failed', failureText: 'Error listing pdf details:' },
  async (payload) => {
    const path = validateHandedOutPath(payload.path, 'path');
    return whileUsed([path], () => signerListDetails(path));
  }
);

const failed = { Success: false, Output: '', ErrorCode: 'SIGN_FAILED', Stage: '' } as const;

export const signFile = serve(
  'sign-file',
  {
    onInvalid: { ...failed, Message: 'invalid input', Stage: 'input' },
    onFailure: ({ message }) => ({ ...failed, Message: message }),
    failureText: 'Error signing file:'
  },
  async (payload) => {
    const text = (name: 'company' | 'pib' | 'owner' | 'address' | 'reason') =>
      validateString(payload[name] ?? '', name, { allowEmpty: true });
    const length = (name: 'x' | 'y' | 'width' | 'height') => validateNumber(payload[name], name);
    const request = {
      addSuffix: true as const,
      thumbprint: validateString(payload.thumbprint, 'thumbprint', { maxLength: 256 }),
      input: validateWorkingCopy(payload.input, 'input'),
      signature: payload.signature ? validateWorkingCopy(payload.signature, 'signature') : '',
      company: text('company'),
      pib: text('pib'),
      owner: text('owner'),
      address: text('address'),
      reason: text('reason'),
      x: length('x'),
      y: length('y'),
      width: length('width'),
      height: length('height'),
      page: validateNumber(payload.page, 'page', { min: 1, integer: true }),
      longTerm: payload.longTerm === true
    };

    const result = await whileUsed([request.input, request.signature].filter(Boolean), async () => {
      const relay = await timestampRelayArgs(request.longTerm);
      return runSigner('sign-file', { request, relay, passwords });
    });
    if (result.Success) handOut(result.Output);
    return result;
  }
);
