/*
 * Pins down, with tables of records and expected results, whether a document is shown, asked about
 * or not fetched, which kind its name and media types give it, and which content paths count as
 * internal. The rows go straight into the policy's functions, with no service in between. The last
 * test checks the texts that a failed request is turned into.
 */
import { expect, test } from 'vitest';
import { describeLoadFailure } from './load-failure.ts';
import { decidePreview, isInternalActPreview, previewKindOf } from './policy.ts';
import type { DocumentRecord } from '../record.ts';

const pdf = { name: 'Ugovor.pdf' };
/**
 * Carries no size, so the decision on it hangs on the path that a row adds.
 */
const act = { is_generated: true, file_type: 'pdf', name: 'Akt.pdf' };
const path = '/company/interni-akt/7/pdf';

// A size equal to the limit still passes, and a limit of -5 is raised to 0, so a single byte
// already asks. Without a size, a received share passes as fiscal, while the image Slika.png has
// to ask.
test.each<[DocumentRecord, number | undefined, string, string]>([
  [{ ...pdf, size_bytes: 10 }, undefined, 'preview', 'allowed'],
  [{ ...pdf, size_bytes: 0, has_file: true }, 0, 'preview', 'allowed'],
  [{ ...pdf, size_bytes: 10 }, 10, 'preview', 'allowed'],
  [{ ...pdf, size_bytes: 11 }, 10, 'confirm', 'large'],
  [{ ...pdf, size_bytes: 1 }, -5, 'confirm', 'large'],
  [pdf, undefined, 'confirm', 'unknown-size'],
  [{ ...pdf, size_bytes: 10, has_file: '0' }, undefined, 'metadata', 'missing-content'],
  [{ name: 'Film.mp4', size_bytes: 10 }, undefined, 'metadata', 'unsupported-type'],
  [
    { received_share_id: 's', is_generated: true, safe_fiscal_preview: true },
    undefined,
    'preview',
    'allowed'
  ],
  [{ received_share_id: 's', name: 'Slika.png' }, undefined, 'confirm', 'unknown-size'],
  [{ ...act, preview_content_path: path }, undefined, 'preview', 'allowed'],
  [{ ...act, preview_content_path: `${path}?a` }, undefined, 'confirm', 'unknown-size']
])('%j with the limit %s: %s, %s', (record, limitBytes, action, reason) => {
  expect(decidePreview(record, { limitBytes })).toMatchObject({ action, reason });
});

// An extension in the name leads, and media types can only veto it: a.xlsx stays Excel as a ZIP,
// but a second type of image/png makes it null. A ZIP type without an extension names no kind.
test.each([
  [{ name: 'a.docx', mime_type: 'image/png' }, null],
  [{ name: 'a.xlsx', mime_type: 'application/zip; charset=binary' }, 'excel'],
  [{ name: 'a.xlsx', mime_type: 'application/zip', content_type: 'image/png' }, null],
  [{ name: 'Skenirano', mime_type: 'image/tiff' }, 'image'],
  [{ name: 'Skenirano', file_type: '.PPTX' }, 'presentation'],
  [{ name: 'slika.png', mime_type: 'application/pdf' }, 'pdf'],
  [{ name: 'Skenirano', mime_type: 'application/zip' }, null]
])('%j is shown as %s', (record, kind) => {
  expect(previewKindOf(record)).toBe(kind);
});

// The first path starts with two slashes, since the constant brings its own, and would be read as
// a host. The one with ".." resolves to /user/me/pdf.
test.each([
  `/${path}`,
  `${path}#a`,
  `${path}?`,
  `${path}/`,
  'https://elsewhere.example/company/interni-akt/7/pdf',
  '/company/interni-akt/../../user/me/pdf',
  '\\company\\interni-akt\\7\\pdf',
  '/company/interni-akt//pdf'
])('content is never fetched from %s', (preview_content_path) => {
  expect(isInternalActPreview({ ...act, preview_content_path }, 'pdf')).toBe(false);
});

test('a failed request is described for the user and for support', () => {
  const request = { path: '/drive/nodes/7/download', status: 404, statusText: 'Not Found' };
  expect(describeLoadFailure({}, { ...request, backendMessage: ' Nema fajla ' })).toMatchObject({
    message: 'Nema fajla',
    detail: 'HTTP 404 Not Found (/drive/nodes/7/download)'
  });
  expect(describeLoadFailure({}, request).message).toBe('Greška pri učitavanju dokumenta.');
  const failure = describeLoadFailure({ code: 'ERR_NETWORK', message: 'Network Error' }, { path: '/a' });
  expect(failure.detail).toBe('ERR_NETWORK: Network Error (/a)');
  // Fixes the order and padding of the lines: GET stands there though the request named no method,
  // and the client's own message comes last.
  expect(failure.diagnostics).toMatch(
    /^Vreme: {3}.+\nZahtev: {2}GET \/a\nStatus: {2}\(nema odgovora sa servera\)\nKod: {5}ERR_NETWORK\n/
  );
  expect(failure.diagnostics).toMatch(/Greška \(klijent\):\nNetwork Error$/);
});
