import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installPackages } from './chromium.mjs';
import { install, pinnedNode, root, run, toolEnvironment } from './setup.mjs';

await install();
installPackages({
  chromium: 'chromium',
  'chromium-headless-shell': 'chromium-headless-shell',
  pdfsig: 'poppler-utils',
  soffice: 'libreoffice-writer-nogui libreoffice-calc-nogui libreoffice-impress-nogui',
  Xvfb: 'xvfb'
});
await run(pinnedNode, ['scripts/messages.ts']);
await run(pinnedNode, ['node_modules/@sveltejs/kit/svelte-kit.js', 'sync']);

const results = mkdtempSync(join(tmpdir(), 'velmora-test-'));
const report = join(results, 'report.json');
const tests = check(
  'tests',
  'node_modules/vitest/vitest.mjs',
  'run',
  '--reporter=dot',
  '--reporter=json',
  `--outputFile=${report}`
);
const checks = [
  check('formatting', 'node_modules/prettier/bin/prettier.cjs', '--check', '--log-level=warn', '.'),
  check('lint', 'node_modules/eslint/bin/eslint.js', '.'),
  check(
    'types',
    'node_modules/svelte-check/bin/svelte-check',
    '--tsconfig',
    './tsconfig.json',
    '--fail-on-warnings'
  )
];

let passed = 0;
let failed = 0;
for (const { name, succeeded, output } of await Promise.all(checks)) {
  if (succeeded) passed += 1;
  else {
    failed += 1;
    console.log(`\n— ${name} —\n${output}`);
  }
}

const { succeeded, output } = await tests;
const counted = readReport();
passed += counted.numPassedTests;
failed += counted.numFailedTests;
if (!succeeded) {
  console.log(`\n— tests —\n${output}`);
  // A file that can't even be loaded counts no test of its own.
  if (counted.numFailedTests === 0) failed += 1;
}
rmSync(results, { recursive: true, force: true });
console.log(`\n${passed} passed, ${failed} failed`);
process.exitCode = failed === 0 ? 0 : 1;

function readReport() {
  try {
    return JSON.parse(readFileSync(report, 'utf8'));
  } catch {
    return { numPassedTests: 0, numFailedTests: 0 };
  }
}

function check(name, ...args) {
  return new Promise((resolve) => {
    const env = toolEnvironment({ NO_COLOR: '1', FORCE_COLOR: '0' });
    const child = spawn(pinnedNode, args, { cwd: root, env, stdio: ['ignore', 'pipe', 'pipe'] });
    let output = '';
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (output += text));
    child.once('close', (code) => resolve({ name, succeeded: code === 0, output }));
  });
}
