import { spawn, spawnSync } from 'node:child_process';

export type ProgramFault = 'missing' | 'too-slow' | 'failed';

export class ProgramFailure extends Error {
  readonly fault: ProgramFault;

  constructor(fault: ProgramFault, message: string) {
    super(message);
    this.fault = fault;
  }
}

type Options = { timeoutMs: number; input?: Uint8Array; env?: Record<string, string> };

/** Runs a program of this machine to its end and answers what it printed. */
export function runProgram(program: string, args: string[], { timeoutMs, input, env }: Options) {
  return new Promise<Buffer>((resolve, reject) => {
    const child = spawn(program, args, {
      env: { ...process.env, ...env },
      // LibreOffice is a chain of processes. In a group of their own they can be ended together.
      detached: process.platform !== 'win32',
      windowsHide: true
    });
    const timer = setTimeout(() => {
      reject(new ProgramFailure('too-slow', `${program} took longer than ${timeoutMs / 1000} seconds`));
      endWithItsChildren(child.pid!);
    }, timeoutMs);
    const fail = (fault: ProgramFault, message: string) => {
      clearTimeout(timer);
      reject(new ProgramFailure(fault, message));
    };

    const output: Buffer[] = [];
    let complaint = '';
    child.stdout.on('data', (chunk: Buffer) => output.push(chunk));
    child.stderr
      .setEncoding('utf8')
      .on('data', (text: string) => (complaint = (complaint + text).slice(-4000)));
    child.on('error', () => fail('missing', `"${program}" is not installed on this computer`));
    child.on('close', (code) => {
      // A program that starts others says so when it doesn't find them.
      if (code === 127) return fail('missing', complaint.trim());
      if (code !== 0) return fail('failed', complaint.trim() || `${program} ended with ${code}`);
      clearTimeout(timer);
      resolve(Buffer.concat(output));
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
