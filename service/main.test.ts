import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';

const strange = mkdtempSync(join(tmpdir(), 'velmora-strange-'));
writeFileSync(join(strange, 'velmora.sqlite'), 'a letter to my sister'.repeat(100));
afterAll(() => rmSync(strange, { recursive: true }));

test.concurrent.each([
  [{ PORT: 'abc' }, 'PORT must be a number up to 65535, and not "abc".'],
  [
    { VELMORA_DATA: '/dev/null/podaci' },
    /^The data can't lie in \/dev\/null\/podaci: \S.*\. Choose another folder/
  ],
  [{ VELMORA_DATA: strange }, /^The data can't lie in .*: file is not a database\. Choose another folder/]
])('a start with %o ends with one sentence', async (settings, reason) => {
  const env = { ...process.env, PORT: '0', ...settings };
  const said = await new Promise<string>((resolve) =>
    execFile(process.execPath, [join(import.meta.dirname, 'main.ts')], { env }, (_error, _output, fault) =>
      resolve(fault)
    )
  );
  expect(said.trim().split('\n')).toEqual([expect.stringMatching(reason)]);
});
