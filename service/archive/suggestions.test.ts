import { expect, test } from 'vitest';
import { suggestNodeType, type TypeSuggestion } from '#contract/archive.ts';
import { listDriveWorkspaces } from '#contract/drive.ts';
import { useService } from '../core/service.double.ts';
import { suggestType } from './suggestions.ts';

const running = useService();

test.each<[promise: string, name: string, text: string, answer: keyof TypeSuggestion, type: string]>([
  ['the name says it', 'Izvod 119, Savska banka', '', 'sure', 'Izvodi i nalozi za plaćanje'],
  ['in Cyrillic, too', 'Путни налог 14', '', 'sure', 'Putni nalozi'],
  [
    'the title says it',
    'scan7',
    'OTPREMNICA br. 15/2026\nPrimalac: Vršac',
    'sure',
    'Otpremnice i prijemnice'
  ],
  ['in another language', 'scan 12', 'Lieferschein Nr. 77', 'maybe', 'Otpremnice i prijemnice'],
  ['own invoices go out', 'Faktura 12', 'Faktura 12\nPIB: OWN', 'sure', 'Izlazne fakture'],
  ['others have come in', 'Faktura 12', 'Faktura 12\nProdavac: Vršac d.o.o.', 'sure', 'Ulazne fakture'],
  ['one that names nobody, too', 'scan 4', 'INVOICE 4411\nTotal: 120.00 EUR', 'sure', 'Ulazne fakture'],
  [
    'a permit has nothing to do with taxes',
    'scan 5',
    'Gradska uprava za urbanizam\nREŠENJE O GRAĐEVINSKOJ DOZVOLI',
    'maybe',
    'Projekti i građevinske dozvole'
  ],
  [
    'a lease that speaks of insurance is no policy',
    'scan 7',
    'UGOVOR O ZAKUPU. Zakupac dostavlja polisu osiguranja.',
    'maybe',
    'Polise osiguranja'
  ],
  [
    'a lease employs nobody',
    'scan 6',
    'ANEKS ugovora o zakupu, radi produženja',
    'maybe',
    'Ugovori sa kupcima i dobavljačima'
  ],
  ['of two kinds the one', 'Ugovor o radu, Jelena Ilić', '', 'sure', 'Ugovori o radu i aneksi'],
  ['a doubt stays one', 'Ugovor 4', '', 'maybe', 'Ugovori sa kupcima i dobavljačima']
])('%s', (_promise, name, text, answer, type) => {
  const { db } = running.service();
  const companyId = running.companyId('Sava');
  const { pib } = db.one<{ pib: string }>('SELECT pib FROM companies WHERE id = :companyId', { companyId })!;
  expect(suggestType(db, companyId, { name, text: text.replace('OWN', pib) })).toMatchObject({
    [answer]: { type }
  });
});

test('a file of the drive is told its type by its text', async () => {
  const milica = await running.person('milica.saric', 'Sava');
  const drives = await milica.call(listDriveWorkspaces);
  const { root_node_id: root } = drives.find((drive) => !drive.is_system)!;
  const form = new FormData();
  form.set('file', new Blob(['Putni nalog 15']), 'IMG_2042.txt');
  const { body } = await milica.send('POST', `/drive/nodes/${root}/upload`, form);
  await running.jobsDone();
  const { node } = body as unknown as { node: { id: string } };
  const suggestion = await milica.call(suggestNodeType, { params: { nodeId: node.id } });
  expect(suggestion).toMatchObject({ sure: { type: 'Putni nalozi' } });
});

test('a file that the page could not read is read here', async () => {
  const nikola = await running.person('nikola.djukic', 'Sava');
  const form = new FormData();
  form.set('name', 'IMG_2041');
  form.set('file', new Blob(['Putni nalog 15']), 'IMG_2041.txt');
  const { body } = await nikola.send('POST', '/archive/documents/type-suggestion', form);
  expect(body).toMatchObject({ sure: { type: 'Putni nalozi' } });
});
