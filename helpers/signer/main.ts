import { signerCommands, type SignerAnswer, type SignerInput } from '#contract/signer.ts';

type Command = keyof SignerAnswer;

const [command = '', path = ''] = process.argv.slice(2);
// Each command loads only what it needs, since loading takes most of a short command's time.
const certificates = () => import('./certificate-sources.ts');
const details = () => import('#documents/signatures/pdf-details.ts');
const renewal = () => import('./retimestamp.ts');
const signing = () => import('./sign-file.ts');

const run: { [Name in Command]: () => Promise<SignerAnswer[Name]> } = {
  'list-certificates': async () =>
    (await certificates()).listCertificates((await readInput('list-certificates')).passwords),
  'list-pdf-certificates': async () => (await details()).listPdfCertificates(path),
  'list-pdf-details': async () => (await details()).listPdfDetails(path),
  'sign-file': async () => (await signing()).signFile(await readInput('sign-file')),
  're-timestamp': async () => (await renewal()).reTimestamp(await readInput('re-timestamp')),
  're-timestamp-batch': async () => (await renewal()).reTimestampBatch(await readInput('re-timestamp-batch'))
};

try {
  // Callers on macOS write commands without the dashes that they have elsewhere.
  const name = command.replace(/^-+/, '');
  if (!Object.hasOwn(run, name)) {
    throw new Error(`Unknown command "${command}". Known are: ${Object.values(signerCommands).join(', ')}`);
  }
  process.stdout.write(JSON.stringify(await run[name as Command]()));
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exitCode = 1;
}

async function readInput<Name extends keyof SignerInput>(_command: Name): Promise<SignerInput[Name]> {
  let text = '';
  if (!process.stdin.isTTY) for await (const chunk of process.stdin.setEncoding('utf8')) text += chunk;
  return JSON.parse(text.trim() || '{}');
}
