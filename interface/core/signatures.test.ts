import { beforeEach, expect, test, vi } from 'vitest';

const { signing, registered } = vi.hoisted(() => {
  const signing = {
    listPdfCertificates: vi.fn<() => Promise<unknown>>(),
    saveForSigning: async () => '/tmp/akt.pdf'
  };
  Object.assign(globalThis, { velmora: { window: {}, platform: {}, files: {}, fs: {}, links: {}, signing } });
  return { signing, registered: vi.fn<() => Promise<unknown>>() };
});
vi.mock('./http.ts', () => ({ apiClient: { call: registered } }));

import { checkAkt, checkDigitalFile, isSignatureValid, pdfContainsSignature } from './signatures.ts';

const passed = { SerialNumber: 'A1', IsValid: true, Status: 'TOTAL-PASSED' };
const open = { SerialNumber: 'B2', IsValid: true, Status: 'INDETERMINATE' };
const broken = { SerialNumber: 'A1', IsValid: false, Status: 'TOTAL-FAILED' };

beforeEach(() => {
  registered.mockResolvedValue([{ serial_number: 'A1' }]);
});

test.each([
  ['one good signature is enough', [open, broken, passed], { valid: true, status: 'TOTAL-PASSED' }],
  ['one that cannot be judged counts as good', [broken, open], { valid: true, status: 'INDETERMINATE' }],
  [
    'a signature without a verdict does not',
    [{ SerialNumber: 'A1' }],
    { valid: false, status: 'TOTAL-FAILED' }
  ],
  ['an unsigned file', [], { valid: false, error: 'Nije pronađen sertifikat u PDF fajlu!' }],
  ['a file that cannot be read', 'failed', { valid: false, error: 'Neuspešno čitanje potpisa iz PDF-a.' }]
])('verdict: %s', async (_case, signatures, verdict) => {
  signing.listPdfCertificates.mockResolvedValue(signatures);
  expect(await isSignatureValid('/tmp/a.pdf')).toMatchObject(verdict);
});

test.each([
  ['a registered certificate', [open, passed], undefined],
  ['one that says nothing of its state', [{ SerialNumber: 'A1' }], undefined],
  ['a registered certificate on a broken signature', [broken], 'Sertifikat nije validan!'],
  [
    'somebody else’s certificate',
    [open],
    'Možete koristi samo sertifikate koje ste registrovali internim aktom!'
  ],
  ['no signature', [], 'Nije pronadjen sertifikat u PDF fajlu!'],
  ['an unreadable file', 'failed', 'Neuspešno čitanje potpisa iz PDF-a.']
])('internal act signed with %s', async (_case, signatures, error) => {
  signing.listPdfCertificates.mockResolvedValue(signatures);
  expect(await checkDigitalFile(new Blob())).toEqual(error ? { found: false, error } : { found: true });
});

test.each([
  ['A1', [passed], undefined],
  ['A1', [broken], 'Sertifikat nije validan!'],
  ['C3', [passed], 'Fajl nije potpisan izabranim sertifikatom!'],
  ['A1', 'failed', 'Fajl nije potpisan izabranim sertifikatom!']
])('certificate %s in %j', async (SerialNumber, signatures, error) => {
  signing.listPdfCertificates.mockResolvedValue(signatures);
  const finding = await pdfContainsSignature('/tmp/a.pdf', { SerialNumber });
  expect(finding).toEqual(error ? { found: false, error } : { found: true });
});

test.each([
  ['expired', '2020-01-01T00:00:00+01:00', '2022-01-01T00:00:00+01:00', false],
  ['not yet valid', '2999-01-01T00:00:00+01:00', '3001-01-01T00:00:00+01:00', false],
  ['valid', '2020-01-01T00:00:00+01:00', '2999-01-01T00:00:00+01:00', true]
])('who signs with a certificate that is %s', (_state, ValidFrom, ValidTo, maySign) => {
  expect(checkAkt({ ValidFrom, ValidTo }).error === undefined).toBe(maySign);
});
