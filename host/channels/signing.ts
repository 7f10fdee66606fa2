import { handOut, validateHandedOutPath, validateWorkingCopy } from '../handed-out-paths.ts';
import { runSigner, signerListCertificates, signerListDetails } from '../programs/signer.ts';
import { serve } from '../serve.ts';
import { timestampRelayArgs } from '../timestamp-relay.ts';
import { validateNumber, validateString } from '../validation.ts';

export const getCertificates = serve(
  'get-certificates',
  { onInvalid: 'failed', failureText: 'Error listing certificates:' },
  () => runSigner('list-certificates', {})
);

export const listPdfCertificates = serve(
  'list-pdf-certificates',
  { onInvalid: 'failed', failureText: 'Error listing pdf certificates:' },
  async (payload) => signerListCertificates(validateHandedOutPath(payload.path, 'path'))
);

export const listPdfDetails = serve(
  'list-pdf-details',
  { onInvalid: 'failed', failureText: 'Error listing pdf details:' },
  async (payload) => signerListDetails(validateHandedOutPath(payload.path, 'path'))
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

    const relay = await timestampRelayArgs(request.longTerm);
    const result = await runSigner('sign-file', { request, relay });
    if (result.Success) handOut(result.Output);
    return result;
  }
);
