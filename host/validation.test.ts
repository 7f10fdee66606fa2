import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, test } from 'vitest';
import {
  toBoundedBuffer,
  validateFileName,
  validateNumber,
  validatePath,
  validateString,
  ValidationError
} from './validation.ts';

const refusal = (check: () => unknown) => {
  try {
    check();
  } catch (error) {
    if (error instanceof ValidationError) return error.message;
    throw error;
  }
};

test.each([
  ['passes at the limit', 'a'.repeat(4096), {}, undefined],
  ['is too long after it', 'a'.repeat(4097), {}, 'x: too long (4097 > 4096)'],
  ['is empty before it misses a pattern', '', { pattern: /^a$/ }, 'x: empty string'],
  ['may be empty where allowed', '', { allowEmpty: true }, undefined],
  ['holds a NUL before it is too long', '\0'.repeat(5), { maxLength: 4 }, 'x: contains null byte'],
  ['misses its pattern', 'b', { pattern: /^a$/ }, 'x: pattern mismatch'],
  ['is no text', undefined, {}, 'x: expected string, got undefined']
])('a text %s', (_case, value, rules, message) => {
  expect(refusal(() => validateString(value, 'x', rules))).toBe(message);
});

test.each([
  ['a whole number written with a fraction', 4800.0, undefined],
  ['a fraction', 300.5, 'x: expected integer'],
  ['a fraction out of range', 49.5, 'x: below min (49.5 < 50)'],
  ['a number above the range', 4801, 'x: above max (4801 > 4800)'],
  ['an endless number', Infinity, 'x: expected finite number'],
  ['a number as text', '300', 'x: expected finite number']
])('%s', (_case, value, message) => {
  expect(refusal(() => validateNumber(value, 'x', { min: 50, max: 4800, integer: true }))).toBe(message);
});

describe('bytes', () => {
  test('every shape that a message may give them is read', () => {
    const shapes = [
      Buffer.from('ab'),
      new Uint8Array([97, 98]),
      { type: 'Buffer', data: [97, 98] },
      [97, 98]
    ];
    for (const shape of shapes) expect(toBoundedBuffer(shape, 'x').toString()).toBe('ab');
  });

  test('a part of a larger array stays that part, without a copy', () => {
    const whole = new Uint8Array([1, 2, 3, 4]);
    const buffer = toBoundedBuffer(whole.subarray(1, 3), 'x');
    whole[1] = 9;
    expect([...buffer]).toEqual([9, 3]);
  });

  test.each([
    ['text', 'ab', {}, 'x: expected buffer-like'],
    ['nothing', new Uint8Array(), {}, 'x: empty buffer'],
    ['nothing, where allowed', new Uint8Array(), { allowEmpty: true }, undefined],
    ['too much', new Uint8Array(3), { maxBytes: 2 }, 'x: too large (3 > 2)']
  ])('%s', (_case, value, rules, message) => {
    expect(refusal(() => toBoundedBuffer(value, 'x', rules))).toBe(message);
  });
});

test.each([
  ['a'.repeat(255), undefined],
  ['a'.repeat(256), 'x: too long (256 > 255)'],
  ['..', 'x: invalid file name'],
  ['a/b', 'x: contains separator'],
  ['a:b/', 'x: contains separator'],
  ['a:b', 'x: invalid characters'],
  ['a\n', 'x: invalid characters'],
  ['račun.', 'x: trailing dot/space'],
  ['račun ', 'x: trailing dot/space']
])('file name %j', (value, message) => {
  expect(refusal(() => validateFileName(value, 'x'))).toBe(message);
});

describe('paths', () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-test-'));
  const outside = mkdtempSync(join(tmpdir(), 'velmora-test-'));
  afterAll(() => [folder, outside].forEach((path) => rmSync(path, { recursive: true })));
  writeFileSync(join(folder, 'in'), '');
  writeFileSync(join(outside, 'out'), '');
  symlinkSync(join(outside, 'out'), join(folder, 'link'));

  test.each([
    ['a file inside', join(folder, 'in'), undefined],
    ['a file outside', join(outside, 'out'), 'x: outside the allowed folder'],
    ['a link that leads out', join(folder, 'link'), 'x: outside the allowed folder'],
    ['a way round', `${folder}/../${outside.split('/').pop()}/out`, 'x: outside the allowed folder'],
    ['the folder itself', folder, 'x: outside the allowed folder'],
    ['a missing file', join(folder, 'none'), 'x: no such file'],
    ['a relative path', 'in', 'x: expected absolute path']
  ])('%s', (_case, path, message) => {
    expect(refusal(() => validatePath(path, 'x', { root: folder }))).toBe(message);
  });
});
