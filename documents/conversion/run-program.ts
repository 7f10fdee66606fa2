import { spawn, spawnSync } from 'node:child_process';

export type ProgramFault = 'missing' | 'too-slow' | 'failed';

export class ProgramFailure extends Error {
  readonly fault: ProgramFault;

  constructor(fault: ProgramFault, message: string) {
    super(message);
    this.fault = fault;
  }
}

type Options = {
  timeoutMs: number;
  input?: Uint8Array | string;
  cwd?: string;
  /** Added to our own environment. */
  env?: Record<string, string>;
  onStderr?: (text: string) => void;
};

const longestComplaint = 4000;

/** Runs a program of this machine and answers what it printed. Fails unless it ended well. */
export async function runProgram(program: string, args: string[], options: Options) {
  const { code, stdout, stderr } = await runToEnd(program, args, options);
  // A program that starts others says so when it doesn't find them.
  if (code === 127) throw new ProgramFailure('missing', stderr.trim());
  if (code !== 0) throw new ProgramFailure('failed', stderr.trim() || `${program} ended with ${code}`);
  return stdout;
}

/** For programs that say themselves how it went. Fails only when it can't start or takes too long. */
export function runToEnd(
  program: string,
  args: string[],
  { timeoutMs, input, cwd, env, onStderr }: Options
): Promise<{ code: number | null; stdout: Buffer; stderr: string }> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      cwd,
      env: { ...process.env, ...env },
      // What the program starts, as LibreOffice does, is in a group with it, and ends with it.
      detached: process.platform !== 'win32',
      windowsHide: true
    });
    const timer = setTimeout(() => {
      reject(new ProgramFailure('too-slow', `${program} took longer than ${timeoutMs / 1000} seconds`));
      endWithItsChildren(child.pid!);
    }, timeoutMs);

    const output: Buffer[] = [];
    let complaint = '';
    child.stdout.on('data', (chunk: Buffer) => output.push(chunk));
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      complaint = (complaint + text).slice(-longestComplaint);
      onStderr?.(text);
    });
    child.on('error', () => {
      clearTimeout(timer);
      reject(new ProgramFailure('missing', `"${program}" is not installed on this computer`));
    });
    child.on('close', (code) => {
      clearTimeout(timer);
      resolve({ code, stdout: Buffer.concat(output), stderr: complaint });
    });
    // A program that ends early no longer reads its input, which is no failure of ours.
    child.stdin.on('error', () => {});
    child.stdin.end(input);
  });
}

function endWithItsChildren(processId: number) {
  try {
    if (process.platform === 'win32') spawnSync('taskkill', ['/pid', String(processId), '/t', '/f']);
    else process.kill(-processId, 'SIGKILL');
  } catch {
    // It has just ended by itself.
  }
}
