import { AxiosError } from 'axios';
import { expect, test } from 'vitest';
import {
  buildErrorDiagnostics,
  clientErrorFingerprint,
  errorDetailText,
  normalizeErrorDiagnostics
} from './diagnostics.ts';
import { refused } from './refused-request.double.ts';

test.each([
  ['a long message is cut', { message: 'x'.repeat(5000) }, { message: 'x'.repeat(4000) }],
  ['a status may come as text', { statusCode: '500' }, { statusCode: 500 }],
  ['an unreadable status is none', { statusCode: 'abc' }, { statusCode: null }],
  ['an empty status is none, not zero', { statusCode: '' }, { statusCode: null }],
  [
    'a created document completes the operation',
    { despatchCreated: true },
    { operationCompleted: true, invoiceCreated: false }
  ]
])('%s', (_promise, input, expected) => {
  expect(normalizeErrorDiagnostics({ source: 'server', ...input })).toMatchObject(expected);
});

test.each([null, 'text', [], {}, { source: 'elsewhere' }])('%o describes no failure', (input) => {
  expect(normalizeErrorDiagnostics(input)).toBeNull();
});

test.each([
  [
    refused(409, { error: 'Already sent', code: 'ALREADY_SENT' }, { headers: { 'x-request-id': ' r-1 ' } }),
    { source: 'server', statusCode: 409, code: 'ALREADY_SENT', message: 'Already sent', requestId: 'r-1' }
  ],
  [
    new AxiosError('Network Error', 'ERR_NETWORK'),
    { source: 'request', statusCode: null, code: 'ERR_NETWORK' }
  ],
  [
    new TypeError('x is undefined'),
    { source: 'javascript', errorType: 'TypeError', message: 'x is undefined' }
  ]
])('tells whose failure it was: %s', (error, expected) => {
  expect(buildErrorDiagnostics(error, { invoiceCreated: true })).toMatchObject({
    ...expected,
    operationCompleted: true
  });
});

test.each([
  [refused(400, { error: 'Name missing' }), 'Name missing'],
  [refused(400, { error: '', detail: 'Too long' }), 'Too long'],
  [refused(400, '<html>'), 'Request failed'],
  ['plain words', 'plain words'],
  [undefined, '']
])('takes the service’s words first: %s', (error, text) => {
  expect(errorDetailText(error)).toBe(text);
});

test('equal failures have one fingerprint, others another', () => {
  const fingerprint = (path: string, data: unknown) =>
    clientErrorFingerprint(refused(500, data), 'GET', path);
  expect(fingerprint('/a', { error: 'x' })).toMatch(/^client-[0-9a-f]{16}$/);
  expect(fingerprint('/a', { error: 'x' })).toBe(fingerprint('/a', { error: 'x' }));
  expect(fingerprint('/a', { error: 'x' })).not.toBe(fingerprint('/b', { error: 'x' }));
  // FNV-1a and the djb2 variant of "GET", NUL, "/a", NUL, "b", computed by another program.
  expect(fingerprint('/a', 'b')).toBe('client-8406b67f0d9e0a3f');
});
