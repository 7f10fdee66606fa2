import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { hasPassword } from './office-kind.ts';

/** A container of the older formats with one stream. */
function container(stream: string, content: string) {
  const file = Buffer.alloc(2048);
  file.write('d0cf11e0a1b11ae1', 0, 'hex');
  file.writeUInt16LE(9, 0x1e);
  file.write(stream, 1024, 'utf16le');
  file.writeUInt32LE(2, 1024 + 0x74);
  file.write(content, 1536, 'hex');
  return file;
}

const openText = 'eca5c1000000000000000002';
const lockedText = 'eca5c1000000000000000003';
const beginning = '0908040000060500';

test.each([
  ['a text', container('WordDocument', openText), false],
  ['a text with a password', container('WordDocument', lockedText), true],
  ['a text that ends too early', container('WordDocument', lockedText).subarray(0, 1100), false],
  ['a workbook', container('Workbook', `${beginning}e100`), false],
  ['a workbook with a password', container('Workbook', `${beginning}2f00`), true],
  [
    'an open document with a password',
    zipSync({ 'META-INF/manifest.xml': strToU8('<m:encryption-data/>') }),
    true
  ]
])('%s', (_kind, file, isLocked) => {
  expect(hasPassword(file)).toBe(isLocked);
});
