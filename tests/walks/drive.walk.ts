import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { loseAnswer, walk } from '../walk.ts';

const textFile = (name: string, text = name) => ({
  name,
  mimeType: 'text/plain',
  buffer: Buffer.from(text)
});

async function openDrive(
  open: (path: string, options?: { user: string }) => Promise<Page>,
  user = 'milica.saric'
) {
  const page = await open('/?manual=true', { user });
  await page.getByText('108734526').click();
  await page.getByRole('link', { name: 'Disk' }).click();
  await item(page, 'Ugovori').waitFor();
  return page;
}

const item = (page: Page, name: string) => page.locator('[data-drive-item-id]', { hasText: name }).first();
const upload = (page: Page, ...files: ReturnType<typeof textFile>[]) =>
  page.locator('input[type=file]').first().setInputFiles(files);
const finished = (page: Page) => page.getByText(/^Otpremljen/).waitFor();

async function makeFolder(page: Page, name: string) {
  await page.keyboard.press('Shift+F');
  await page.getByLabel('Naziv fascikle').fill(name);
  await page.keyboard.press('Enter');
  await item(page, name).waitFor();
}

walk('a folder is made, filled, tidied and brought back by keyboard alone', async ({ open }) => {
  const page = await openDrive(open);
  await makeFolder(page, 'Sastanci');
  await page.keyboard.press('ArrowDown');
  await item(page, 'Sastanci').focus();
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Sastanci' }).waitFor();
  await page.getByRole('group', { name: 'Sastanci' }).and(page.locator(':focus')).waitFor();

  await upload(page, textFile('plan.txt'));
  await item(page, 'plan.txt').waitFor();
  const halfTyped = Promise.withResolvers<void>();
  await page.route('**/upload', (route) => halfTyped.promise.then(() => route.continue()), { times: 1 });
  await upload(page, textFile('zapisnik.txt'));
  await item(page, 'plan.txt').focus();
  await page.keyboard.press('F2');
  await page.keyboard.type('ras');
  halfTyped.resolve();
  await item(page, 'zapisnik.txt').waitFor();
  await page.keyboard.type('pored');
  await page.keyboard.press('Enter');
  await item(page, 'raspored.txt').waitFor();

  await page.keyboard.press('Delete');
  await page.getByRole('dialog').getByRole('button', { name: 'Premesti u otpad' }).press('Enter');
  await expect.poll(() => item(page, 'raspored.txt').count()).toBe(0);
  await item(page, 'zapisnik.txt').and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Control+z');
  await item(page, 'raspored.txt').waitFor();

  await item(page, 'raspored.txt').focus();
  await page.keyboard.press('Space');
  await page.keyboard.press('Control+x');
  await page.keyboard.press('Backspace');
  await item(page, 'Ugovori').waitFor();
  await page.keyboard.press('Control+v');
  await item(page, 'raspored.txt').waitFor();
  await page.getByRole('searchbox', { name: 'U ovoj fascikli' }).pressSequentially('raspored');
  await expect.poll(() => item(page, 'Ugovori').count()).toBe(0);
  await page.goBack();
  await expect.poll(() => item(page, 'raspored.txt').count()).toBe(0);
});

walk(
  'files that exist already are asked about once, and what is replaced stays in the history',
  async ({ open }) => {
    const page = await openDrive(open);
    await makeFolder(page, 'Cenovnici');
    await item(page, 'Cenovnici').dblclick();
    await page.getByRole('heading', { name: 'Cenovnici' }).waitFor();
    await upload(page, textFile('jun.txt'), textFile('jul.txt'));
    await item(page, 'jul.txt').waitFor();

    await upload(page, textFile('jun.txt', 'novo'), textFile('jul.txt', 'novo'), textFile('avgust.txt'));
    await page.getByRole('button', { name: 'Zameni 2 fajla' }).click();
    await finished(page);
    await expect.poll(() => page.locator('[data-drive-item-id]').count()).toBe(3);

    await item(page, 'jun.txt').click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Istorija verzija' }).click();
    await expect.poll(() => page.getByRole('dialog').locator('tbody tr').count()).toBe(2);
  }
);

walk(
  'nothing is lost or doubled when the service is busy or its answer gets lost',
  async ({ open, order }) => {
    const page = await openDrive(open);
    await makeFolder(page, 'Smetnje');
    await item(page, 'Smetnje').dblclick();
    await page.getByRole('heading', { name: 'Smetnje' }).waitFor();

    await order({
      method: 'POST',
      path: '/drive/nodes',
      kind: 'error',
      status: 503,
      code: 'DRIVE_UPLOAD_BUSY'
    });
    await upload(page, textFile('zauzet.txt'));
    await page.getByText('Server je zauzet').waitFor();
    await item(page, 'zauzet.txt').waitFor();

    await page.route('**/upload', loseAnswer, { times: 1 });
    await upload(page, textFile('izgubljen.txt'));
    await page.getByText('Čeka vezu').waitFor();
    await finished(page);
    await page.keyboard.press('F5');
    await expect
      .poll(() => page.locator('[data-drive-item-id]').allInnerTexts())
      .toEqual([expect.stringContaining('izgubljen.txt'), expect.stringContaining('zauzet.txt')]);

    await order({ method: 'POST', path: '/drive/nodes', kind: 'error', status: 507, code: 'STORAGE_FULL' });
    await upload(page, textFile('veliki.txt'));
    await page.getByText('Nema više mesta na disku firme.').waitFor();
    await page.getByRole('button', { name: 'Pokušaj ponovo' }).click();
    await item(page, 'veliki.txt').waitFor();
  }
);

walk('two windows that change the same file don’t disturb each other', async ({ open }) => {
  const milica = await openDrive(open);
  const nikola = await openDrive(open, 'nikola.djukic');
  await makeFolder(milica, 'Zajedno');
  await item(milica, 'Zajedno').dblclick();
  await milica.getByRole('heading', { name: 'Zajedno' }).waitFor();
  await upload(milica, textFile('ponuda.txt'));
  await item(milica, 'ponuda.txt').waitFor();

  await nikola.keyboard.press('F5');
  await item(nikola, 'Zajedno').dblclick();
  await item(nikola, 'ponuda.txt').click();
  await item(milica, 'ponuda.txt').click();
  await milica.keyboard.press('Shift+Delete');
  await milica.getByRole('dialog').getByRole('button', { name: 'Premesti u otpad' }).click();
  await expect.poll(() => item(milica, 'ponuda.txt').count()).toBe(0);

  await nikola.keyboard.press('F2');
  await nikola.keyboard.type('kasnije');
  await nikola.keyboard.press('Enter');
  await nikola.getByText('Naziv nije promenjen').waitFor();
});

walk('a colleague’s ping leads to the document, and is seen once that is open', async ({ open }) => {
  const nikola = await openDrive(open, 'nikola.djukic');
  await item(nikola, 'Cenovnik 2026.xlsx').click({ button: 'right' });
  await nikola.getByRole('menuitem', { name: 'Skreni pažnju' }).click();
  await nikola.getByRole('dialog').getByText('Milica Šarić').click();
  await nikola.getByLabel('Poruka').fill('Proveri cene za jun.');
  await nikola.keyboard.press('Escape');
  await nikola.getByText('Nastavi uređivanje').click();
  await nikola.getByRole('button', { name: 'Obavesti' }).click();
  await nikola.getByText('Obaveštena je 1 osoba').waitFor();

  const milica = await open('/?manual=true', { user: 'milica.saric' });
  await milica.getByText('108734526').click();
  // Whoever leaves before it is told hasn't seen it.
  const seen = milica.waitForResponse('**/pings/seen');
  await milica.getByText('Proveri cene za jun.').click();
  await milica.getByText('Nikola Đukić vam skreće pažnju').waitFor();
  await item(milica, 'Cenovnik 2026.xlsx').waitFor();
  await milica.waitForURL(({ searchParams }) => !searchParams.has('driveOpen'));
  await seen;
  await milica.goto('/rs/company');
  await milica.getByText('Poslednje promene').waitFor();
  await expect.poll(() => milica.getByText('Proveri cene za jun.').count()).toBe(0);
});

walk('what a rectangle from below the rows touches is selected, and saved as one ZIP', async ({ open }) => {
  const page = await openDrive(open);
  const { x, y, height } = (await page.locator('tr[data-drive-item-id]').last().boundingBox())!;
  await page.mouse.move(x + 500, y + height + 40);
  await page.mouse.down();
  await page.mouse.move(x + 400, y - height / 2, { steps: 5 });
  await page.mouse.up();
  await page.getByText('Izabrana 2 reda').waitFor();
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Preuzmi', exact: true }).click();
  expect((await download).suggestedFilename()).toBe('download-2-files.zip');
});

walk('a drive of the system shows its files and offers no change', async ({ open }) => {
  const page = await openDrive(open);
  await page.getByTitle('Izaberite disk').click();
  await page.getByRole('menuitem', { name: 'Arhiva' }).click();
  await page.getByRole('heading', { name: 'Arhiva' }).waitFor();
  expect(await page.getByRole('button', { name: 'Otpremi', exact: true }).count()).toBe(0);
  await page.keyboard.press('Shift+F');
  await page.getByText('Ovaj disk je samo za čitanje').first().waitFor();
});

walk('a name is changed from the menu, and the folders lead out of the trash', async ({ open }) => {
  const page = await openDrive(open);
  await upload(page, textFile('nacrt.txt'));
  await item(page, 'nacrt.txt').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Preimenuj' }).click();
  await page.getByLabel('Preimenuj').fill('konačno.txt');
  await page.keyboard.press('Enter');
  await item(page, 'konačno.txt').waitFor();

  await page.getByRole('link', { name: 'Otpad' }).click();
  await page.getByRole('heading', { name: 'Otpad' }).waitFor();
  await page.getByRole('treeitem', { name: 'Ugovori' }).click();
  await page.getByRole('heading', { name: 'Ugovori' }).waitFor();
  await page.goBack();
  await page.getByRole('heading', { name: 'Otpad' }).waitFor();
  await page.locator('[aria-live=assertive]:visible', { hasText: 'Otpad' }).waitFor();
  await page.goBack();
  await item(page, 'konačno.txt').waitFor();
});

walk(
  'every place has its address: the way back and forth, a reload and a copy lead there',
  async ({ open }) => {
    for (const start of ['/rs/company/drive', '/rs/company/archive']) {
      const page = await openDrive(open);
      const rail = page.getByRole('navigation', { name: 'Disk', exact: true });
      const places: { name: string; address: string }[] = [];
      const find = async (name: string) => {
        await page.getByRole('heading', { name, level: 1 }).waitFor();
        const marked = rail.locator('[aria-current=page], [aria-selected=true]').filter({ hasText: name });
        if (places.length > 0) await marked.waitFor();
      };
      const arrive = async (name: string) => {
        await find(name);
        places.push({ name, address: page.url() });
      };
      await page.goto(start);
      await page.waitForURL('**?**');
      await arrive('Disk firme');
      for (const entry of await rail.locator('a.entry').all()) {
        await entry.click();
        await arrive((await entry.innerText()).split('\n')[0]!);
      }
      // Another company's folder has its place among the own ones.
      for (const folder of ['Ugovori', 'Crteži ventila']) {
        await rail.getByRole('treeitem', { name: folder }).click();
        await arrive(folder);
      }

      const [first, ...others] = places;
      for (const { name, address } of [...others.slice(0, -1).reverse(), first!]) {
        await page.goBack();
        await page.waitForURL(address);
        if (name !== first!.name) await find(name);
      }
      for (const { name, address } of others) {
        await page.goForward();
        await page.waitForURL(address);
        await page.reload();
        await find(name);
        expect(page.url()).toBe(address);
      }
    }
  }
);
