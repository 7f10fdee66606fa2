import { signerCommands, type SignerAnswer, type SignerInput } from '#contract/signer.ts';
import { listCertificates } from './certificate-sources.ts';
import { listPdfCertificates, listPdfDetails } from './pdf-details.ts';
import { reTimestamp, reTimestampBatch } from './retimestamp.ts';
import { signFile } from './sign-file.ts';

type Command = keyof SignerAnswer;

const [command = '', path = ''] = process.argv.slice(2);
const run: { [Name in Command]: () => Promise<SignerAnswer[Name]> } = {
  'list-certificates': async () => listCertificates((await readInput('list-certificates')).password),
  'list-pdf-certificates': () => listPdfCertificates(path),
  'list-pdf-details': () => listPdfDetails(path),
  'sign-file': async () => signFile(await readInput('sign-file')),
  're-timestamp': async () => reTimestamp(await readInput('re-timestamp')),
  're-timestamp-batch': async () => reTimestampBatch(await readInput('re-timestamp-batch'))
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
