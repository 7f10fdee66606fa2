import { spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';

const folder = mkdtempSync(join(tmpdir(), 'velmora-test-'));
afterAll(() => rmSync(folder, { recursive: true }));

const isInstalled = (program: string) => !spawnSync(program, ['--version']).error;
const canConvert = isInstalled('soffice') && isInstalled('pdftoppm');

function convert(...args: string[]) {
  const { status, stdout } = spawnSync(process.execPath, [join(import.meta.dirname, 'main.ts'), ...args], {
    encoding: 'utf8',
    env: { ...process.env, NODE_OPTIONS: '' }
  });
  return { status, answer: JSON.parse(stdout) };
}

test('a conversion that it does not offer has its code', () => {
  expect(convert('--docx-to-sfdt', 'a', 'b')).toMatchObject({
    status: 1,
    answer: { code: 'OFFICE_OPERATION_UNAVAILABLE' }
  });
});

// Flat OpenDocument is the one office format that can be written down in a test.
const presentation = `<?xml version="1.0" encoding="UTF-8"?>
<office:document xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0"
  xmlns:draw="urn:oasis:names:tc:opendocument:xmlns:drawing:1.0" office:version="1.3"
  office:mimetype="application/vnd.oasis.opendocument.presentation">
  <office:body><office:presentation><draw:page/><draw:page/></office:presentation></office:body>
</office:document>`;

test.skipIf(!canConvert)(
  'a presentation becomes a PDF and pictures, a picture for each slide',
  { timeout: 180_000 },
  () => {
    const [input, pdf, slides] = ['in.fodp', 'out.pdf', '.'].map((name) => join(folder, name)) as [
      string,
      string,
      string
    ];
    writeFileSync(input, presentation);
    expect(convert('--pptx-to-pdf', input, pdf)).toEqual({ status: 0, answer: {} });
    expect(readFileSync(pdf, 'latin1')).toMatch(/^%PDF-/);
    convert('--pptx-to-images', input, slides);
    expect(readdirSync(folder).filter((name) => name.endsWith('.png'))).toEqual([
      'slide-1.png',
      'slide-2.png'
    ]);
  }
);

test.skipIf(!canConvert)(
  'what is no document fails instead of giving an empty file',
  { timeout: 180_000 },
  () => {
    const input = join(folder, 'broken.docx');
    writeFileSync(input, 'PK\u0003\u0004 broken');
    expect(convert('--docx-to-pdf', input, join(folder, 'broken.pdf'))).toMatchObject({
      status: 1,
      answer: { code: 'OFFICE_CONVERSION_FAILED' }
    });
  }
);
