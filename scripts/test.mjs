import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { constants, setPriority, tmpdir } from 'node:os';
import { join } from 'node:path';
import { installPackages } from './chromium.mjs';
import { install, pinnedNode, root, run, toolEnvironment } from './setup.mjs';

await install();
const languages = ['eng', 'srp', 'srp-latn', 'deu', 'slv'].map((name) => `tesseract-ocr-${name}`);
installPackages({
  ...Object.fromEntries(languages.map((name) => [`/var/lib/dpkg/info/${name}.list`, name])),
  tesseract: 'tesseract-ocr',
  chromium: 'chromium',
  'chromium-headless-shell': 'chromium-headless-shell',
  pdfsig: 'poppler-utils',
  soffice: 'libreoffice-writer-nogui libreoffice-calc-nogui libreoffice-impress-nogui',
  Xvfb: 'xvfb'
});
await run(pinnedNode, ['scripts/messages.ts']);
await run(pinnedNode, ['node_modules/@sveltejs/kit/svelte-kit.js', 'sync']);

const results = mkdtempSync(join(tmpdir(), 'velmora-test-'));
const checks = [
  // One run for all tests: it begins no more of them than the machine has processors.
  test(),
  check('lint', 'node_modules/eslint/bin/eslint.js', '.'),
  check(
    'types',
    'node_modules/svelte-check/bin/svelte-check',
    '--tsconfig',
    './tsconfig.json',
    '--fail-on-warnings'
  ),
  check(
    'formatting',
    'node_modules/prettier/bin/prettier.cjs',
    '--check',
    '--log-level=warn',
    '--cache',
    '--cache-strategy=content',
    '.'
  )
];

let passed = 0;
let failed = 0;
for (const { name, output, ...counted } of await Promise.all(checks)) {
  passed += counted.passed;
  failed += counted.failed;
  if (counted.failed > 0) console.log(`\n— ${name} —\n${output}`);
}
rmSync(results, { recursive: true, force: true });
console.log(`\n${passed} passed, ${failed} failed`);
process.exitCode = failed === 0 ? 0 : 1;

async function test() {
  const report = join(results, 'tests.json');
  const reporters = ['--reporter=dot', '--reporter=json', `--outputFile=${report}`];
  const checked = await check('tests', 'node_modules/vitest/vitest.mjs', 'run', ...reporters);
  const { numPassedTests: passed, numFailedTests: failed } = readReport(report);
  // A file that can't even be loaded counts no test of its own.
  return { ...checked, passed, failed: Math.max(failed, checked.failed) };
}

function readReport(report) {
  try {
    return JSON.parse(readFileSync(report, 'utf8'));
  } catch {
    return { numPassedTests: 0, numFailedTests: 0 };
  }
}

function check(name, ...args) {
  const start = Date.now();
  return new Promise((resolve) => {
    const env = toolEnvironment({ NO_COLOR: '1', FORCE_COLOR: '0' });
    const child = spawn(pinnedNode, args, { cwd: root, env, stdio: ['ignore', 'pipe', 'pipe'] });
    // Everybody waits for the tests, and these for the page's build; what only reads the code has time until then.
    if (!args[0].includes('vitest') && child.pid)
      setPriority(child.pid, constants.priority.PRIORITY_BELOW_NORMAL);
    let output = '';
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (output += text));
    child.once('close', (code) => {
      console.log(`${name}: ${Math.round((Date.now() - start) / 1000)} s`);
      resolve({ name, output, passed: code === 0 ? 1 : 0, failed: code === 0 ? 0 : 1 });
    });
  });
}
