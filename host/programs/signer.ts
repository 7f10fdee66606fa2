import { dirname, join } from 'node:path';
import type { SignerAnswer, SignerInput } from '#contract/signer.ts';
import { runToEnd } from '#documents/conversion/run-program.ts';
import { app } from '../electron.ts';
import { signerCommand } from './helper-commands.ts';
import { extractHelperJson } from './helper-json.ts';

const minute = 60_000;

/** Where users keep their certificate files, unless they say otherwise. */
const certificateFolder = process.env.VELMORA_CERTIFICATES || join(app.getPath('userData'), 'certificates');

export async function signerListCertificates(path: string) {
  const answer = await run('list-pdf-certificates', { args: [path, '--use-trusted-list'] });
  return [answer].flat();
}

export function signerListDetails(path: string) {
  return run('list-pdf-details', { args: [path] });
}

/** The input holds session tokens, which other programs could read among the arguments. */
export function runSigner<Command extends keyof SignerInput>(
  command: Command,
  input: SignerInput[Command],
  timeoutMs = 2 * minute
): Promise<SignerAnswer[Command]> {
  return run(command, { input: JSON.stringify(input), timeoutMs });
}

type RunOptions = { args?: string[]; input?: string; timeoutMs?: number };

async function run<Command extends keyof SignerAnswer>(
  command: Command,
  { args = [], input, timeoutMs = minute }: RunOptions
): Promise<SignerAnswer[Command]> {
  const signer = signerCommand();
  const [program, ...first] = signer;
  // The macOS build of the signer takes its commands as words, the others as options.
  const option = process.platform === 'darwin' ? command : `--${command}`;
  const { code, stdout, stderr } = await runToEnd(program!, [...first, option, ...args], {
    cwd: dirname(signer.at(-1)!),
    env: { VELMORA_CERTIFICATES: certificateFolder },
    input,
    timeoutMs,
    onStderr: (text) => console.log(`stderr: ${text}`)
  });
  console.log(`${command === 'list-pdf-certificates' ? 'Child process' : command} exited with code ${code}`);

  const answer = extractHelperJson(stdout.toString());
  if (answer === null) {
    throw Object.assign(new Error(`${command}: failed to parse JSON`), {
      code,
      stderr,
      stdout: stdout.toString()
    });
  }
  return answer as SignerAnswer[Command];
}
