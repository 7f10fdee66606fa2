import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { makeHelperProgram } from '#scripts/desktop-programs.ts';
import { startTestRelay } from '#service/signing/test-relay.ts';
import { requestToSign, writeDocument } from './test-documents.ts';

let desk: Awaited<ReturnType<typeof startTestRelay>>;
beforeAll(async () => {
  desk = await startTestRelay();
});
afterAll(() => desk.stop());

test.each([
  ['from its source', () => [process.execPath, join(import.meta.dirname, 'main.ts')]],
  ['as it is installed', async () => [await makeHelperProgram('signer', join(desk.folder, 'installed'))]]
])('answers as a program %s: one record in, one JSON value out', async (_form, make) => {
  const [program = '', ...first] = await make();
  const signer = (args: string[], input?: object) => run(program, [...first, ...args], input);
  const [certificate] = JSON.parse((await signer(['--list-certificates'], {})).answer);
  const request = {
    ...requestToSign(await writeDocument(desk.folder), certificate.Thumbprint),
    longTerm: true
  };
  const signed = JSON.parse((await signer(['sign-file'], { request, relay: desk.relay })).answer);
  const listed = await signer(['--list-pdf-certificates', signed.Output, '--use-trusted-list']);
  expect(JSON.parse(listed.answer)).toMatchObject([{ CN: 'Đorđe Čurčić', Status: 'TOTAL-PASSED' }]);

  const failed = await signer(['--list-pdf-details', '/nowhere.pdf']);
  expect(failed).toEqual({ answer: '', problem: expect.stringContaining('ENOENT'), code: 1 });
});

async function run(path: string, args: string[], input?: object) {
  const program = spawn(path, args, {
    env: { ...process.env, VELMORA_CERTIFICATES: desk.certificates }
  });
  // Only commands that take a record may wait for the end of their input.
  if (input) program.stdin.end(JSON.stringify(input));
  const ended = new Promise((resolve) => program.once('exit', resolve));
  const [answer, problem, code] = await Promise.all([text(program.stdout), text(program.stderr), ended]);
  return { answer, problem, code };
}
