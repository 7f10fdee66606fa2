/*
 * Checks how the kind of an entry follows from its links, its file type and its content.
 */
import { expect, test } from 'vitest';
import { delovodnikFileKind } from './file-kind.ts';

const word = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document';

// Several rows hold the order of the signs: without a link an entry is manual though its content
// ends in .pdf, an invoice wins over a document, and a file type wins over the content.
test.each([
  ['manual', { sadrzaj: 'ugovor.pdf' }],
  ['invoice', { invoice_id: '1', document_id: '2' }],
  ['invoice', { receipt_id: '1' }],
  ['word', { document_id: '1', document_file_type: ' .DOCX', sadrzaj: 'ugovor.pdf' }],
  ['word', { document_id: '1', document_file_type: word }],
  ['image', { document_id: '1', document_file_type: 'image/png' }],
  ['image', { drive_node_id: '1', sadrzaj: 'scan.tiff' }],
  ['archive', { document_id: '1', document_file_type: '7z' }],
  ['excel', { document_id: '1', document_file_type: 'csv' }],
  ['text', { document_id: '1', document_file_type: 'json' }],
  ['other', { document_id: '1', sadrzaj: 'Odluka pdf' }]
] as const)('%s: %o', (kind, entry) => expect(delovodnikFileKind(entry)).toBe(kind));
