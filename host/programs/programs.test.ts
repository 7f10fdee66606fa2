import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { runToEnd } from '#documents/conversion/run-program.ts';
import { findOfficeProgram } from './find-program.ts';
import { extractHelperJson } from './helper-json.ts';
import { runBounded } from './run-bounded.ts';

test.each([
  ['a plain value', '[]', []],
  ['an answer before a help listing', '{"a":1}\nCommands:\n  list {x}', { a: 1 }],
  ['an answer after a log line, with a brace in its text', 'reading…\n{"a":"}"}\ndone', { a: '}' }],
  ['an escaped quote', 'log\n{"a":"\\"}"}', { a: '"}' }],
  ['a bracketed word before the answer', '[info] reading\n{"a":1}', null],
  ['a bracket that closes another one', 'log {"a":1]', null],
  ['an answer cut off', 'log {"a":', null],
  ['nothing', '', null],
  ['no text', undefined, null]
])('helper output: %s', (_case, text, value) => {
  expect(extractHelperJson(text)).toEqual(value);
});

const helpers = mkdtempSync(join(tmpdir(), 'velmora-test-'));
afterAll(() => rmSync(helpers, { recursive: true }));
for (const path of ['mac/velmora-office', 'mac-x64/velmora-office', 'win/velmora-office.exe']) {
  mkdirSync(join(helpers, path, '..'), { recursive: true });
  writeFileSync(join(helpers, path), '');
}

test.each([
  ['darwin', 'x64', 'mac-x64/velmora-office'],
  ['darwin', 'arm64', 'mac/velmora-office'],
  ['win32', 'x64', 'win/velmora-office.exe'],
  ['linux', 'x64', 'velmora-office']
])('on %s %s the converter is %s', (platform, arch, path) => {
  expect(relative(helpers, findOfficeProgram(helpers, { platform, arch }))).toBe(path);
});

test('a short question gets the trimmed output, and nothing from a program that fails, hangs or is missing', async () => {
  const ask = (script: string, timeoutMs = 60_000) => runBounded(process.execPath, ['-e', script], timeoutMs);
  expect(await ask('console.log(" yes ")')).toBe('yes');
  expect(await ask('process.stdout.write("x".repeat(100000))')).toHaveLength(32768);
  expect(await ask('console.log("no"); process.exit(1)')).toBe('');
  expect(await ask('console.log("no"); setInterval(() => {}, 1000)', 300)).toBe('');
  expect(await runBounded('no-such-program', [])).toBe('');
});

test('a helper gets its input and answers whole; one that hangs ends together with what it started', async () => {
  const run = (script: string, options: { input?: string; timeoutMs: number }) =>
    runToEnd(process.execPath, ['-e', script], options);
  const echo = await run('process.stdin.pipe(process.stdout)', { input: 'č', timeoutMs: 60_000 });
  expect(echo).toEqual({ code: 0, stdout: Buffer.from('č'), stderr: '' });

  const marker = join(helpers, 'child-lived-on');
  const grandchild = `setTimeout(() => require('fs').writeFileSync(${JSON.stringify(marker)}, ''), 700)`;
  const parent = `require('child_process').spawn(process.execPath, ['-e', ${JSON.stringify(grandchild)}]); setInterval(() => {}, 1000)`;
  await expect(run(parent, { timeoutMs: 400 })).rejects.toThrow('longer than 0.4 seconds');
  await new Promise((resolve) => setTimeout(resolve, 700));
  expect(existsSync(marker)).toBe(false);
});
