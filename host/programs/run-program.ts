import { spawn, type ChildProcess } from 'node:child_process';

type ProgramRun = { code: number | null; stdout: string; stderr: string };
type RunOptions = {
  timeoutMs: number;
  input?: string;
  cwd?: string;
  /** Added to the host's own environment. */
  env?: Record<string, string>;
  onStderr?: (text: string) => void;
};

/** Runs a helper program to its end; fails when it can't start or exceeds its time. */
export function runProgram([program, ...args]: string[], options: RunOptions): Promise<ProgramRun> {
  return new Promise((resolve, reject) => {
    const child = spawn(program!, args, {
      cwd: options.cwd,
      env: { ...process.env, ...options.env },
      // A group of its own, so that what the program started ends with it.
      detached: process.platform !== 'win32',
      windowsHide: true
    });
    const timer = setTimeout(() => {
      endWithChildren(child);
      reject(new Error(`The program took longer than ${options.timeoutMs / 1000} seconds`));
    }, options.timeoutMs);

    let stdout = '';
    let stderr = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => (stdout += text));
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      stderr += text;
      options.onStderr?.(text);
    });
    child.on('error', (error) => {
      console.error(`Failed to start subprocess: ${error}`);
      clearTimeout(timer);
      reject(error);
    });
    child.on('close', (code) => {
      clearTimeout(timer);
      resolve({ code, stdout, stderr });
    });

    // A program that ends without reading its input is judged by its answer.
    child.stdin.on('error', () => {});
    child.stdin.end(options.input);
  });
}

function endWithChildren(child: ChildProcess) {
  if (!child.pid) return;
  if (process.platform === 'win32') {
    spawn('taskkill', ['/pid', String(child.pid), '/t', '/f'], { stdio: 'ignore', windowsHide: true });
    return;
  }
  try {
    process.kill(-child.pid, 'SIGKILL');
  } catch {
    // It ended in the same moment.
  }
}
