import { spawn } from 'node:child_process';

const longestOutput = 32_768;

/** For short questions to the system: answers what the program printed, or nothing when it failed or took too long. */
export function runBounded(program: string, args: string[], timeoutMs = 2500): Promise<string> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'ignore'], windowsHide: true });
    const finish = (output: string) => {
      clearTimeout(timer);
      resolve(output);
    };
    const timer = setTimeout(() => {
      child.kill('SIGKILL');
      finish('');
    }, timeoutMs);

    let output = '';
    child.stdout.setEncoding('utf8');
    child.stdout.on('data', (text: string) => (output = (output + text).slice(0, longestOutput)));
    child.on('error', () => finish(''));
    child.on('close', (code) => finish(code === 0 ? output.trim() : ''));
  });
}
