import { execFileSync } from 'node:child_process';
import { copyFileSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { SignFileRequest, SigningCertificate, TimestampRelay } from '#contract/signer.ts';
import { startTestRelay } from '#service/signing/test-relay.ts';
import { listCertificates } from './certificate-sources.ts';
import { listPdfCertificates, listPdfDetails } from '#documents/signatures/pdf-details.ts';
import { reTimestamp, reTimestampBatch } from './retimestamp.ts';
import { signFile } from './sign-file.ts';
import { requestToSign, writeDocument } from './test-documents.ts';

let desk: Awaited<ReturnType<typeof startTestRelay>>;
let djordje: SigningCertificate, milica: SigningCertificate, expired: SigningCertificate;

beforeAll(async () => {
  desk = await startTestRelay();
  vi.stubEnv('VELMORA_CERTIFICATES', desk.certificates);
  [djordje, milica, expired] = (await listCertificates()) as [
    SigningCertificate,
    SigningCertificate,
    SigningCertificate
  ];
});
afterAll(() => desk.stop());

test.each([
  ['a plain document', { useObjectStreams: false }],
  ['a compressed document with turned pages', { useObjectStreams: true, turn: 90 }]
])('signs %s twice, renews it, and keeps every signature valid', async (_case, form) => {
  const input = await writeDocument(desk.folder, form);
  const first = await sign(input, { longTerm: true });
  const second = await sign(first.Output, { thumbprint: milica.SerialNumber });
  const renewed = await reTimestamp({ inputPath: second.Output, relay: desk.relay });

  expect(pdfsig(first.Output)).toEqual(['Signature is Valid.']);
  expect(pdfsig(second.Output)).toEqual(['Signature is Valid.', 'Signature is Valid.']);
  // The third is the time-stamp, which this program can't judge.
  expect(pdfsig(renewed.Path).slice(0, 2)).toEqual(['Signature is Valid.', 'Signature is Valid.']);

  const steps = [input, first.Output, second.Output, renewed.Path].map((path) => readFileSync(path));
  steps.slice(1).forEach((pdf, index) => {
    expect(pdf.subarray(0, steps[index]!.length).equals(steps[index]!)).toBe(true);
    // Some readers call a document without this line break signed only in part.
    expect(pdf.subarray(-6).toString()).toBe('%%EOF\n');
  });
  expect(await listPdfDetails(renewed.Path)).toMatchObject({
    OverallStatus: 'TOTAL-PASSED',
    Signatures: [
      { SignerName: 'Đorđe Čurčić', Reason: 'Overa', PageNumber: 2, HasTimestamp: true, IsQualified: true },
      {
        SignerName: 'Milica Šćepanović',
        HasTimestamp: false,
        Certificate: { SerialNumber: milica.SerialNumber }
      }
    ],
    Timestamps: [{ TSAName: 'Velmora Test Time-Stamp Authority', Status: 'TOTAL-PASSED' }]
  });
});

test('lists a certificate once, however many copies of its file there are', async () => {
  const copy = (ending: string) =>
    copyFileSync(join(desk.certificates, `djordje-curcic.${ending}`), join(desk.certificates, `a.${ending}`));
  copy('p12');
  copy('password');
  const listed = await listCertificates();
  expect(listed.filter(({ Thumbprint }) => Thumbprint === djordje.Thumbprint)).toHaveLength(1);
});

test('a certificate file is locked until its password is given', async () => {
  copyFileSync(join(desk.certificates, 'djordje-curcic.p12'), join(desk.certificates, 'nova.p12'));
  writeFileSync(join(desk.certificates, 'pokvarena.p12'), 'nije sertifikat');
  const password = readFileSync(join(desk.certificates, 'djordje-curcic.password'), 'utf8').trim();
  const lockedWith = async (passwords?: Record<string, string>) =>
    (await listCertificates(passwords)).flatMap(({ LockedFile }) => LockedFile ?? []);
  expect(await lockedWith()).toEqual(['nova.p12']);
  expect(await lockedWith({ 'nova.p12': 'pogrešna' })).toEqual(['nova.p12']);
  expect(await lockedWith({ 'nova.p12': password })).toEqual([]);
  for (const name of ['nova.p12', 'pokvarena.p12']) rmSync(join(desk.certificates, name));
});

test('one changed byte breaks the signature', async () => {
  const { Output } = await sign(await writeDocument(desk.folder));
  const pdf = readFileSync(Output);
  pdf[pdf.indexOf('595')] = '6'.charCodeAt(0);
  writeFileSync(Output, pdf);

  expect(pdfsig(Output)).toEqual(['Digest Mismatch.']);
  expect(await listPdfCertificates(Output)).toMatchObject([
    { SerialNumber: djordje.SerialNumber, Status: 'TOTAL-FAILED', IsValid: false }
  ]);
});

type Failure = [
  promise: string,
  change: () => Partial<SignFileRequest> | Promise<Partial<SignFileRequest>>,
  relay: () => TimestampRelay,
  result: object
];
const longTerm = () => ({ longTerm: true });
test.each<Failure>([
  ['an expired certificate', () => ({ thumbprint: expired.Thumbprint }), () => [], { Stage: 'certificate' }],
  [
    'a certificate that readers cannot check',
    async () => ({ thumbprint: await unreadableCertificate() }),
    () => [],
    { Stage: 'certificate' }
  ],
  ['an unknown certificate', () => ({ thumbprint: 'AB12' }), () => [], { Stage: 'certificate' }],
  ['a missing document', () => ({ input: '/nowhere.pdf' }), () => [], { Stage: 'input' }],
  ['text before the document', async () => ({ input: await shifted() }), () => [], { Stage: 'input' }],
  ['a document without its end', async () => ({ input: await cutOff() }), () => [], { Stage: 'input' }],
  ['a page that is not there', () => ({ page: 9 }), () => [], { ErrorCode: 'SIGN_APPEARANCE_FAILED' }],
  [
    'a picture that is none',
    () => ({ signature: join(desk.certificates, 'djordje-curcic.p12') }),
    () => [],
    { ErrorCode: 'SIGN_APPEARANCE_FAILED' }
  ],
  ['no session', longTerm, () => null, { ErrorCode: 'TSA_RELAY_SESSION_UNAVAILABLE' }],
  [
    'a session that the relay refuses',
    longTerm,
    () => [desk.relay[0], 'old', 'old'],
    { ErrorCode: 'TSA_RELAY_SESSION_UNAVAILABLE' }
  ],
  ['a silent relay', longTerm, () => ['http://127.0.0.1:1', 'a', 'r'], { ErrorCode: 'TSA_UNREACHABLE' }]
])('says what went wrong: %s', async (_case, change, relay, result) => {
  const request = {
    ...requestToSign(await writeDocument(desk.folder), djordje.Thumbprint),
    ...(await change())
  };
  expect(await signFile({ request, relay: relay() })).toMatchObject({
    Success: false,
    Output: '',
    ...result
  });
});

test('renews a batch, where a file that fails stands for itself alone', async () => {
  const { Output: good } = await sign(await writeDocument(desk.folder));
  const result = await reTimestampBatch({ filePaths: [good, '/nowhere.pdf', good], relay: desk.relay });
  expect(result).toMatchObject({
    Success: false,
    Results: [
      { Input: good, Success: true },
      { Input: '/nowhere.pdf', Success: false, Path: '' },
      { Input: good, Success: true }
    ]
  });
});

test('an answer that gets lost costs one file of a batch', async () => {
  const { Output } = await sign(await writeDocument(desk.folder));
  vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new Error('connection reset'));
  const { Results } = await reTimestampBatch({ filePaths: Array(6).fill(Output), relay: desk.relay });
  expect(Results?.filter((result) => result.Success)).toHaveLength(5);
});

async function unreadableCertificate() {
  const [key, certificate, file] = ['pem', 'crt', 'p12'].map((ending) =>
    join(desk.certificates, `unreadable.${ending}`)
  ) as [string, string, string];
  const openssl = (...args: string[]) => execFileSync('openssl', args, { stdio: 'pipe' });
  const keyKind = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:secp256k1'];
  openssl(
    'req',
    '-x509',
    '-nodes',
    ...keyKind,
    '-subj',
    '/CN=Unreadable',
    '-keyout',
    key,
    '-out',
    certificate
  );
  openssl('pkcs12', '-export', '-inkey', key, '-in', certificate, '-passout', 'pass:', '-out', file);
  const listed = await listCertificates();
  return listed.find(({ Issuer }) => Issuer.includes('Unreadable'))!.Thumbprint;
}

async function shifted() {
  const path = await writeDocument(desk.folder);
  writeFileSync(path, Buffer.concat([Buffer.from('\n'), readFileSync(path)]));
  return path;
}

async function cutOff() {
  const path = await writeDocument(desk.folder);
  writeFileSync(path, readFileSync(path).subarray(0, -100));
  return path;
}

const sign = (input: string, change: Partial<SignFileRequest> = {}) =>
  signFile({ request: { ...requestToSign(input, djordje.Thumbprint), ...change }, relay: desk.relay });

/** What an independent program says of each signature. */
function pdfsig(path: string) {
  try {
    const report = execFileSync('pdfsig', ['-nocert', path], { encoding: 'utf8', stdio: 'pipe' });
    return [...report.matchAll(/Signature Validation: (.*)/g)].map(([, verdict]) => verdict);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    throw new Error('This test needs the program "pdfsig": install the package poppler-utils', {
      cause: error
    });
  }
}
