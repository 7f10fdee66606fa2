import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { readFile, symlink, writeFile } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, inject, test } from 'vitest';
import { defaultSamplePassword } from '#service/samples.ts';
import { prepareDesk, type Desk } from './desk.ts';

let desk: Desk;
let application: Awaited<ReturnType<Desk['open']>>;
let page: Page;

beforeAll(async () => {
  desk = await prepareDesk(inject('samplesFolder'));
  application = await desk.open();
  page = application.page;
});
afterAll(async () => {
  await application?.close();
  await desk?.clear();
});

test('the page marks itself as desktop and cannot change what the host gave it', async () => {
  expect(await page.locator('html').getAttribute('class')).toContain('electron');
  const changed = await page.evaluate(() => {
    Reflect.set(velmora!.files, 'saveFile', null);
    Reflect.set(window, 'velmora', null);
    return typeof velmora?.files.saveFile;
  });
  expect(changed).toBe('function');
});

test('who signed in stays signed in after a restart', async () => {
  await page.locator('[name=username]').fill('milica.saric');
  await page.locator('[name=password]').fill(defaultSamplePassword);
  await page.keyboard.press('Enter');
  await page.getByText('Milica Šarić').waitFor();
  await application.close();

  application = await desk.open(await desk.writePdf('ugovor.pdf', 'Ugovor'));
  page = application.page;
  await page.getByText('Milica Šarić').waitFor();
});

test('opened PDFs show beside the page, also when the application runs already', async () => {
  const firstPageOf = (name: string) => page.getByRole('region', { name }).getByRole('region').first();
  await page.getByRole('note').filter({ hasText: 'ugovor.pdf' }).waitFor();
  await page.getByText('Sava Oprema d.o.o.').click();
  await firstPageOf('ugovor.pdf').waitFor();

  const end = once(desk.start(await desk.writePdf('aneks.pdf', 'Aneks')), 'exit');
  await firstPageOf('aneks.pdf').waitFor();
  await page.getByRole('button', { name: 'ugovor.pdf' }).waitFor();
  expect(await end).toEqual([0, null]);
});

test('an edited PDF goes back to where it came from', async () => {
  const panel = page.getByRole('region', { name: 'aneks.pdf' });
  await panel.getByRole('button', { name: 'Edit', exact: true }).click();
  await panel.getByRole('toolbar').getByRole('button', { name: 'Text', exact: true }).click();
  await panel.locator('[data-page="1"]').click({ position: { x: 100, y: 300 } });
  await page.keyboard.type('Čačak');
  // Another file takes its place beside the page, and what was typed waits for him.
  desk.start(await desk.writePdf('prilog.pdf', 'Prilog'));
  await page.getByRole('region', { name: 'prilog.pdf' }).getByRole('region').first().waitFor();
  await page.getByRole('button', { name: 'aneks.pdf' }).click();
  await page.keyboard.press('Control+s');
  await page.getByText('The document is saved').waitFor();
  await panel.getByText('Saved', { exact: true }).waitFor();
  expect(execFileSync('pdftotext', [desk.at('aneks.pdf'), '-'], { encoding: 'utf8' })).toContain('Čačak');
  // Nothing is left to be lost, so it closes without a question.
  await panel.getByRole('button', { name: 'Close', exact: true }).click();
  await panel.waitFor({ state: 'detached' });
});

test('what leads out of the application opens in the system', async () => {
  const addresses = ['https://example.org/pomoc', 'https://example.org/uslovi'];
  const devtools = await page.context().newCDPSession(page);
  const deed = page.evaluate(([beside, instead]) => {
    window.open(beside);
    location.href = instead!;
  }, addresses);

  await expect
    .poll(async () => {
      // Under test each new window waits for the test, and its opener with it, even when it was closed at once.
      await devtools.send('Runtime.runIfWaitingForDebugger');
      return (await readFile(desk.at('opened-addresses'), 'utf8').catch(() => '')).trim().split('\n').sort();
    })
    .toEqual(addresses);
  await deed;
  expect(await page.getByText('Milica Šarić').isVisible()).toBe(true);
  expect(page.context().pages()).toEqual([page]);
});

test('a file is saved and printed as it is', async () => {
  const bytes = await readFile(await desk.writePdf('faktura.pdf', 'Faktura'));
  const answers = await page.evaluate(async (text) => {
    const file = { buffer: Uint8Array.fromBase64(text), fileName: 'Faktura 12.pdf' };
    return [await velmora!.files.saveFile(file), await velmora!.files.printFile(file)];
  }, bytes.toString('base64'));

  expect(answers).toEqual(['success', { ok: true }]);
  expect(await readFile(desk.at('saved.pdf'))).toEqual(bytes);
  expect(await readFile(desk.at('printed.pdf'))).toEqual(bytes);
});

test('a file is signed, with the time that the service stamps on it', async () => {
  const bytes = await readFile(await desk.writePdf('potpis.pdf', 'Potpis'));
  const result = await page.evaluate(async (text) => {
    const certificates = await velmora!.signing.getCertificates();
    if (certificates === 'failed') throw new Error('no certificates');
    const signer = certificates.find(({ CN }) => CN === 'Đorđe Čurčić')!;
    const input = await velmora!.signing.saveForSigning({ fileBuffer: Uint8Array.fromBase64(text) });
    return velmora!.signing.signFile({
      addSuffix: true,
      thumbprint: signer.Thumbprint,
      input,
      company: 'Ćilim i sinovi d.o.o.',
      pib: '123456789',
      owner: signer.CN,
      address: 'Čačak',
      reason: 'Overa',
      x: 100,
      y: 50,
      width: 200,
      height: 60,
      page: 1,
      longTerm: true
    });
  }, bytes.toString('base64'));

  expect(result).toMatchObject({ Success: true });
  const verdict = execFileSync('pdfsig', ['-nocert', result.Output], { encoding: 'utf8' });
  expect(verdict).toContain('Signature is Valid');
  expect(verdict).toContain('Total document signed');
});

test('a proforma is signed in its panel, and the signed copy goes where the user wants it', async () => {
  await page.evaluate(() => localStorage.setItem('language', 'sr'));
  await page.goto('https://velmora.localhost/?manual=true');
  await page.getByText('Sava Oprema d.o.o.').click();
  await page.waitForURL(/\/company\//);
  await page.goto('https://velmora.localhost/rs/company/domace/invoices');
  await page.getByRole('tab', { name: 'Predračuni' }).click();
  await page.getByRole('row', { name: /P-20/ }).first().click();
  await page.getByRole('button', { name: 'Potpiši elektronski' }).click();
  await page.getByRole('radio', { name: /Đorđe Čurčić/ }).check();
  await page.getByRole('button', { name: 'Potpiši', exact: true }).click();
  await page.getByText('Sačuvano', { exact: true }).waitFor();

  await page.getByRole('button', { name: 'Sačuvaj na računar' }).click();
  await page.getByText('Sačuvano na računaru').waitFor();
  const verdict = execFileSync('pdfsig', ['-nocert', desk.at('saved.pdf')], { encoding: 'utf8' });
  expect(verdict).toContain('Signature is Valid');
});

test('keys that a browser has for its own windows do what the page says', async () => {
  await page.keyboard.press('Control+n');
  await page.getByRole('dialog', { name: 'Arhiviraj dokument' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.keyboard.press('Control+Shift+N');
  await page.waitForURL('**/invoices/add/*');
});

test('two people sign a document of the drive, each at his place on the page', async () => {
  await page.goto('https://velmora.localhost/rs/company/drive');
  const file = page.locator('[data-drive-item-id]', { hasText: 'ugovor.pdf' });
  await page.locator('[data-drive-item-id]').first().waitFor();
  await page.locator('input[type=file]').first().setInputFiles(desk.at('ugovor.pdf'));
  await file.focus();
  await page.keyboard.press('Enter');
  const panel = page.getByRole('region', { name: 'ugovor.pdf' });

  for (const [place, signer] of ['Đorđe Čurčić', 'Milica Šćepanović'].entries()) {
    await panel.getByRole('button', { name: 'Potpiši' }).click();
    await panel.getByRole('radio', { name: signer }).check();
    await panel.locator('[data-page="1"]').click({ position: { x: 60, y: 150 + place * 120 } });
    await panel.getByText('Mesto potpisa je na strani 1.').waitFor();
    await panel.getByRole('button', { name: 'Potpiši' }).click();
    await panel.getByRole('heading', { name: signer }).waitFor();
    await panel.getByText('Sačuvano', { exact: true }).waitFor();
  }
  await panel.getByRole('button', { name: 'Preuzmi' }).click();
  await page.getByRole('menuitem', { name: 'Preuzmi na računar' }).click();
  await expect
    .poll(() => execFileSync('pdfsig', ['-nocert', desk.at('saved.pdf')], { encoding: 'utf8' }))
    .toMatch(/Signature is Valid[^]*Signature is Valid/);
});

test('a time-stamp saves what can still be proved, and what has lapsed is signed again', async () => {
  await page.goto('https://velmora.localhost/rs/company/arhiva/potpisi');
  const rowOf = (name: string) => page.getByRole('row', { name }).first();
  const [lapsed, lapsing] = [rowOf('PDV prijava za mart'), rowOf('Aneks za lokal 2')];
  for (const row of [lapsed, lapsing]) await row.getByRole('checkbox').check();
  await page.getByRole('button', { name: 'Obnovi vremenski žig' }).click();
  await page.getByText('Vremenski žigovi su obnovljeni: 2/2').waitFor();
  await lapsing.filter({ hasText: 'Još 1.8' }).waitFor();
  await lapsed.filter({ hasText: 'Žig je stigao posle isteka' }).waitFor();

  await lapsed.getByRole('checkbox').check();
  await page.getByRole('button', { name: 'Potpiši ponovo' }).click();
  await page.getByRole('radio', { name: /Milica Šćepanović/ }).check();
  await page.getByRole('button', { name: 'Potpiši 1 dokument' }).click();
  await page.getByText('1 potpisan').waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Zatvori' }).last().click();
  await lapsed.filter({ hasText: 'i još 1' }).waitFor();
});

test('whoever an internal act names signs it, and his certificate counts for the archive', async () => {
  await page.goto('https://velmora.localhost/rs/company/settings?tab=archive&subtab=internal-acts');
  await page.getByRole('radio', { name: /Đorđe Čurčić/ }).check();
  await page.getByLabel('Ovlašćeno lice').fill('Đorđe Čurčić');
  await page.getByLabel('Radno mesto').fill('Direktor');
  await page.getByLabel('Broj akta').fill('9/2026');
  await page.getByRole('button', { name: 'Prikaži akt' }).click();
  await page.getByText('Odluka o elektronskom potpisivanju').waitFor();
  await page.getByRole('button', { name: 'Potpiši i sačuvaj' }).click();
  await page.getByText('Interni akt je potpisan i sačuvan').waitFor();

  await page.getByRole('button', { name: 'Odluka 9/2026, Đorđe Čurčić' }).click();
  await page
    .getByRole('region', { name: /Odluka 9/ })
    .getByText('Serijski broj')
    .waitFor();
});

test('several files handed over at once go where the user says, and a share link opens its page', async () => {
  const names = ['ponuda.docx', 'beleška.txt', 'prazan.pdf', 'program.exe'];
  for (const name of names) await writeFile(desk.at(name), name === 'prazan.pdf' ? '' : name);
  await symlink(desk.at('ponuda.docx'), desk.at('prečica.docx'));
  desk.start(...[...names, 'prečica.docx'].map(desk.at));
  const dialog = page.getByRole('dialog');
  await dialog.getByText('beleška.txt').waitFor();
  await page.getByText('Preskočena su 3 fajla, na primer „prazan.pdf“.').waitFor();
  await dialog.getByRole('button', { name: 'Otpremi na disk' }).click();
  await dialog.getByRole('button', { name: 'Otpremi 2 fajla' }).click();
  await expect.poll(() => dialog.getByText('na disku', { exact: true }).count()).toBe(2);
  await dialog.getByRole('button', { name: 'Gotovo' }).click();

  desk.start('velmora://s/sample-cenovnik-2026');
  await page.getByRole('heading', { name: 'Cenovnik 2026.xlsx' }).waitFor();
  expect(new URL(page.url()).pathname).toBe('/s/sample-cenovnik-2026');
});
