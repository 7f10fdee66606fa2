import { expect, test } from 'vitest';
import { isLocalOnlyItem, isPdfItem, isProtectedDocument, officeKindOf } from './record.ts';

test.each([
  [{ e_invoice_id: '  ' }, null, false],
  [{ e_invoice_id: 0 }, null, true],
  [{ kind: ' Fiscal-Receipt' }, null, true],
  [{ type: 'Receipt_Advice ' }, null, true],
  [{ name: 'Ugovor.pdf' }, 'purchase_invoice', true],
  [{ name: 'Ugovor.pdf' }, 'drive', false]
])('%j in a panel "%s" is protected: %s', (record, type, expected) => {
  expect(isProtectedDocument(record, type)).toBe(expected);
});

test.each([
  [{ name: 'Račun.PDF' }, true, null],
  [{ file_type: '.pdf' }, true, null],
  [{ file_type: '.xlsx' }, false, null],
  [{ name: 'Prikaz.PPSM' }, false, 'pptx'],
  [{ name: 'Plate.xls', mime_type: 'application/msword' }, false, 'xlsx'],
  [{ name: 'Dopis', mime_type: '', content_type: 'application/msword' }, false, 'docx']
])('%j is a PDF: %s, an office document: %s', (record, isPdf, kind) => {
  expect([isPdfItem(record), officeKindOf(record)]).toEqual([isPdf, kind]);
});

test.each([
  [null, false],
  [{}, true],
  [{ provider: 'LOCAL ', workspace: { provider: 'local' } }, true],
  [{ provider: 'local', storage_provider: 's3' }, false],
  [{ mime_type: ' Application/vnd.google-apps.document' }, false],
  [{ received_share_id: 'd1' }, false]
])('%j lies in the own drive alone: %s', (record, expected) => {
  expect(isLocalOnlyItem(record)).toBe(expected);
});
