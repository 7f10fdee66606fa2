import { afterEach, expect, test, vi } from 'vitest';
import type { ReceivedShare } from '#contract/share-received.ts';
import { resolveDestinationAncestry } from './destination.ts';
import { resolveLogoUrl } from './logo-url.ts';
import { quickInfoFields } from './quick-info.ts';
import { receivedDocumentIcon, receivedDocumentTypeLabel, toReceivedDocument } from './received.ts';
import { receivedShareRuleDestinationLabel } from './rules.ts';

const share = (document: Partial<ReceivedShare['document']>) =>
  ({ id: 's1', document: { name: '', type: 'file', mime_type: '', ...document } }) as ReceivedShare;

test.each([
  [{ name: 'archive.tar.gz' }, 'GZ', 'lucide:file-archive'],
  [{ name: 'Ugovor.DOCX' }, 'DOCX', 'lucide:file-type'],
  [{ name: 'racun.', mime_type: 'application/PDF; charset=utf-8' }, 'PDF', 'lucide:file-text'],
  [{ name: 'Faktura 12', type: 'INVOICE' }, '', 'lucide:receipt'],
  [{ name: 'OT-12', type: 'dispatch_advice' }, '', 'lucide:truck']
])('%o is labelled "%s" and drawn as %s', (document, label, icon) => {
  expect(receivedDocumentTypeLabel(share(document))).toBe(label);
  expect(receivedDocumentIcon(share(document))).toBe(icon);
});

test('only a receipt in its own form is shown as one', () => {
  const mime_type = 'application/json; charset=utf-8';
  expect(toReceivedDocument(share({ type: 'fiscal_receipt', mime_type })).safe_fiscal_preview).toBe(true);
  expect(toReceivedDocument(share({ type: 'invoice', mime_type })).safe_fiscal_preview).toBe(false);
});

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['', ''],
  ['/logos/7.png?v=2', 'https://api.velmora.example/logos/7.png?v=2'],
  ['https://cdn.example/logos/7.png', 'https://cdn.example/logos/7.png'],
  ['http://localhost:4810/logos/7.png', 'http://localhost:4810/logos/7.png'],
  ['http://cdn.example/logos/7.png', ''],
  ['//cdn.example/logos/7.png', ''],
  ['/logos/../v1/user/me', ''],
  ['https://cdn.example/logos/%2e%2e/me', ''],
  ['javascript:alert(1)', '']
])('a logo at "%s" is fetched from "%s"', (address, shown) => {
  vi.stubGlobal('window', { __VELMORA_CONFIG__: { apiBase: 'https://api.velmora.example/v1' } });
  expect(resolveLogoUrl(address)).toBe(shown);
});

test('facts that say nothing are left out, and amounts carry their currency', () => {
  const extracted = {
    amount: 1234.5,
    currency: 'eur',
    vendor: 'Vršac Metal',
    net_total: ' ',
    due_date: 'uskoro'
  };
  const fields = quickInfoFields(
    { extracted, extracted_data: { vendor: '', invoice_number: '12' } },
    'sr-Latn-RS'
  );
  expect(fields.map(({ key, value }) => [key, value])).toEqual([
    ['invoice_number', '12'],
    ['vendor', 'Vršac Metal'],
    ['due_date', 'uskoro'],
    ['amount', '1.234,50 EUR']
  ]);
});

const folder = (id: string, parent_id: string | null) => ({ id, name: id.toUpperCase(), parent_id });
const way = (folders: ReturnType<typeof folder>[], maxDepth?: number) =>
  resolveDestinationAncestry({
    targetResponse: folders[0],
    rootNodeId: 'root',
    loadFolder: async (id) => folders.find((one) => one.id === id),
    maxDepth
  });

test('the way to a folder begins below the root, and is refused where it makes no sense', async () => {
  expect(await way([folder('c', 'b'), folder('b', 'a'), folder('a', 'root')])).toEqual(
    ['a', 'b', 'c'].map((id) => ({ id, name: id.toUpperCase() }))
  );
  expect(await way([folder('root', null)])).toEqual([]);
  await expect(way([folder('a', 'b'), folder('b', 'a')])).rejects.toThrow('contains a cycle');
  await expect(way([folder('a', 'gone')])).rejects.toThrow('could not be verified');
  await expect(way([folder('b', 'a'), folder('a', 'root')], 1)).rejects.toThrow('too deep');
});

test.each([
  [{ name: '2026', path: 'Drive / Invoices / 2026' }, 'A / Drive / Invoices / 2026'],
  [{ name: 'Invoices', path: 'Invoices' }, 'A / Drive / Invoices'],
  [{ name: 'Inbox', path: '' }, 'A / Drive / Inbox'],
  [{ name: 'Drive', path: '' }, 'A / Drive']
])('a rule that files into %o says "%s"', (place, label) => {
  const rule = {
    company: { id: '1', name: 'A' },
    workspace: { id: '2', name: 'Drive' },
    folder: { id: '3', ...place }
  };
  expect(receivedShareRuleDestinationLabel(rule)).toBe(label);
});
