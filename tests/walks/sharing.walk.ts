import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { ContextFiles, HandedOverItem } from '#contract/bridge.ts';
import { findBarriers } from '#tests/barriers.ts';
import { signIn } from '#tests/sign-in.ts';
import { walk } from '#tests/walk.ts';

type Open = (path: string, options?: { user: string; theme?: 'system' }) => Promise<Page>;

async function enter(open: Open, user: string, path: string) {
  const page = await open('/?manual=true', { user, theme: 'system' });
  const company = page
    .getByText(user === 'vrsac.prodaja' ? 'Vršac Metal d.o.o.' : 'Sava Oprema d.o.o.')
    .first();
  await company.click();
  await page.waitForURL('**/company/**');
  await page.goto(`/rs/company/${path}`);
  await page.getByRole('main').getByRole('heading', { level: 1 }).waitFor();
  return page;
}

const row = (page: Page, name: string) => page.getByRole('row', { name });

walk('a stranger sees what a link allows, nothing before its password', async ({ open, order, running }) => {
  const headers = await signIn(running.address, 'milica.saric');
  const call = async (method: string, path: string, body?: object) => {
    const answer = await fetch(`${running.address}/v1${path}`, {
      method,
      headers: body ? { ...headers, 'Content-Type': 'application/json' } : headers,
      ...(body && { body: JSON.stringify(body) })
    });
    return (await answer.json().catch(() => null)) as never;
  };
  const { accesses } = (await call('GET', '/user/access')) as {
    accesses: { company_id: string; company_name: string }[];
  };
  Object.assign(headers, {
    company_id: accesses.find(({ company_name: name }) => name.startsWith('Sava'))!.company_id
  });
  const [drive] = (await call('GET', '/drive/recent?limit=1')) as { id: string }[];
  const node =
    drive ?? ((await call('GET', '/drive/search?q=cenovnik&limit=1')) as { results: never[] }).results[0];
  const link = (await call('POST', '/share/links', {
    node_id: node!.id,
    allow_download: false,
    watermark: false,
    expires_in: 7,
    password: 'plavi-most',
    message: 'Samo za vas'
  })) as { id: string; url: string; name: string };

  const page = await open(new URL(link.url).pathname, { theme: 'system' });
  await page.getByRole('heading', { name: 'Dokument traži lozinku' }).waitFor();
  expect(await page.locator('body').innerText()).not.toMatch(/Sava Oprema|Samo za vas/);
  await page.getByRole('textbox', { name: 'Lozinka' }).fill('zeleni-most');
  await page.keyboard.press('Enter');
  await page.getByText('Lozinka nije tačna.').waitFor();
  await page.getByRole('textbox', { name: 'Lozinka' }).fill('plavi-most');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: link.name }).waitFor();
  await page.getByText('Samo za vas').waitFor();
  expect(await page.getByRole('button', { name: 'Preuzmi' }).count()).toBe(0);
  await page.reload();
  await page.getByRole('heading', { name: link.name }).waitFor();

  await call('DELETE', `/share/links/${link.id}`);
  await page.reload();
  await page.getByRole('heading', { name: 'Link više ne važi' }).waitFor();
  await page.getByRole('link', { name: 'Prijavite se' }).click();
  await page.waitForURL(({ searchParams }) => searchParams.get('return_to') === new URL(link.url).pathname);

  await page.goto('/s/sample-pregled-dokumenata');
  await page.getByRole('button', { name: 'Otvori' }).first().click();
  await page.getByRole('document', { name: 'Ponuda 44-26.pdf' }).getByText('Ventili DN50').first().waitFor();
  // A download that fails takes nothing from what he sees.
  await order({ method: 'GET', path: '/share/public/', kind: 'error', status: 403 });
  await page.getByRole('button', { name: 'Preuzmi sve' }).click();
  await page.getByText('Preuzimanje nije uspelo. Pokušajte ponovo.').waitFor();
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Preuzmi sve' }).click();
  expect((await download).suggestedFilename()).toBe('Dokumenti za mart.zip');
  expect(await findBarriers(page)).toEqual([]);
});

walk('two companies work in one folder and part again without losing a file', async ({ open }) => {
  const owner = await enter(open, 'milica.saric', 'drive');
  await row(owner, 'Ugovori').click({ button: 'right' });
  await owner.getByRole('menuitem', { name: 'Podeli sa drugom firmom' }).click();
  const sharing = owner.getByRole('dialog', { name: 'Podeli fasciklu sa drugom firmom' });
  await sharing.getByText('Fascikla se ne deli ni sa jednom firmom.').waitFor();
  await sharing.getByRole('textbox').fill('niko@nigde.rs');
  await owner.keyboard.press('Enter');
  await sharing.getByText('Niko iz druge firme ovde nije potvrdio ovu adresu.').waitFor();
  await sharing.getByRole('textbox').fill('kancelarija@vrsacmetal.rs');
  await sharing.getByRole('combobox', { name: 'Prava', exact: true }).click();
  await owner.getByRole('option', { name: 'Može da menja', exact: true }).click();
  await sharing.getByRole('button', { name: 'Podeli', exact: true }).click();
  await sharing.getByText('Još nije na disku').waitFor();

  const guest = await enter(open, 'vrsac.prodaja', 'shared-with-me');
  expect(await findBarriers(guest)).toEqual([]);
  // The owner's address leads to the offer, too.
  const address = new URL(owner.url());
  const folderId = await owner
    .locator('[data-drive-item-id]', { hasText: 'Ugovori' })
    .getAttribute('data-drive-item-id');
  address.searchParams.set('driveNode', folderId!);
  await guest.goto(address.href);
  await guest.getByRole('heading', { name: 'Od drugih firmi', level: 1 }).waitFor();
  await guest
    .getByRole('listitem')
    .filter({ hasText: 'Ugovori' })
    .getByRole('button', { name: 'Smesti na disk' })
    .click();
  await guest.getByRole('dialog').getByRole('button', { name: 'Smesti na disk' }).click();
  await guest.getByText('Fascikla „Ugovori“ je na vašem disku').waitFor();
  await guest.getByRole('treeitem', { name: 'Ugovori' }).click();
  await guest.getByRole('heading', { name: 'Ugovori' }).waitFor();
  await guest
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name: 'aneks.txt', mimeType: 'text/plain', buffer: Buffer.from('Aneks') });
  await row(guest, 'aneks.txt').waitFor();

  await sharing.getByRole('button', { name: 'Prekini deljenje' }).click();
  const question = owner.getByRole('dialog', { name: 'Prekinuti deljenje?' });
  await question.getByRole('button', { name: 'Prekini deljenje' }).click();
  await sharing.getByText('Fascikla se ne deli ni sa jednom firmom.').waitFor();
  await sharing.getByRole('button', { name: 'Zatvori' }).last().click();
  await row(owner, 'Ugovori').dblclick();
  await owner.getByRole('heading', { name: 'Ugovori', level: 1 }).waitFor();
  await row(owner, 'aneks.txt').waitFor();
  await guest.goto('/rs/company/drive?driveView=files');
  await guest.getByRole('heading', { name: 'Disk firme', level: 1 }).waitFor();
  await expect.poll(() => guest.getByRole('treeitem', { name: 'Ugovori' }).count()).toBe(0);
});

walk('what another company sends is announced once, read and saved', async ({ open }) => {
  const page = await enter(open, 'milica.saric', '');
  await page.getByRole('status', { name: 'Primljeni dokumenti' }).waitFor();
  // The home doesn't say it once more.
  expect(await page.getByRole('link', { name: '1 primljen dokument' }).count()).toBe(0);
  // The guide's offer lies over the news.
  await page.getByRole('region', { name: 'Pomoć' }).getByRole('button', { name: 'Zatvori' }).click();
  await page.getByRole('status', { name: 'Primljeni dokumenti' }).getByRole('link').click();
  await page.getByRole('region', { name: 'Ponuda 44-26.pdf' }).getByText('Ventili DN50').first().waitFor();
  await page.waitForURL(({ search }) => search === '');
  await page
    .getByRole('region', { name: 'Ponuda 44-26.pdf' })
    .getByRole('button', { name: 'Zatvori' })
    .click();

  await row(page, 'Ponuda 44-26.pdf').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Sačuvaj na disk' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Sačuvaj na disk' }).click();
  await row(page, 'Ponuda 44-26.pdf').getByText('Sačuvan').waitFor();

  await page.getByRole('button', { name: 'Pravila' }).click();
  const rules = page.getByRole('dialog', { name: 'Pravila za primljene dokumente' });
  await rules.getByRole('button', { name: 'Novo pravilo' }).click();
  await rules.getByRole('button', { name: 'Dodaj pravilo' }).click();
  await rules.getByRole('alert').getByText('Izaberite firmu ili osobu koja šalje.').waitFor();
  await rules.getByRole('combobox', { name: 'Firma' }).click();
  await page.getByRole('option', { name: 'Vršac Metal d.o.o.' }).click();
  await rules.getByRole('treeitem', { name: 'Ugovori' }).click();
  await rules.getByRole('button', { name: 'Dodaj pravilo' }).click();
  await rules.getByText('→ Sava Oprema d.o.o. / Disk firme / Ugovori').waitFor();

  await page.goto('/rs/company');
  await page.getByRole('heading', { name: 'Čeka vas' }).waitFor();
  await page.waitForLoadState('networkidle');
  expect(await page.getByRole('status', { name: 'Primljeni dokumenti' }).count()).toBe(0);
});

/** What the desktop's host offers the page, as far as handed-over files need it. */
function pretendDesktop() {
  const never = () => () => {};
  const skipped = { prazan: 'EMPTY', precica: 'SYMLINK', film: 'TOO_LARGE' } as Record<string, string>;
  const read = (items: HandedOverItem[]) => ({
    results: items
      .filter(({ name }) => !(name in skipped))
      .map(({ id, name }) => {
        const buffer = new TextEncoder().encode(`${name} ${id}`);
        return { name, path: id, buffer, size: buffer.length };
      }),
    skipped: items
      .filter(({ name }) => name in skipped)
      .map(({ id, name }) => ({ name, path: id, reason: skipped[name] }))
  });
  Object.assign(window, {
    velmora: {
      window: {},
      platform: { os: 'darwin', deviceInfo: async () => ({}) },
      // None of the files is signed.
      signing: { saveForSigning: async () => 'aneks.pdf', listPdfCertificates: async () => [] },
      fs: {
        onViewerOpenFile: never,
        onContextMenuFiles: (take: (event: object) => void) => {
          Object.assign(window, { handOver: (items: HandedOverItem[]) => take({ items }) });
          return () => {};
        },
        readContextFiles: async (items: HandedOverItem[]) => read(items) as ContextFiles
      },
      links: { onDeepLink: never }
    }
  });
}

walk(
  'files from the operating system go where the user says, and none gets lost on the way',
  async ({ open, order }) => {
    const page = await enter(open, 'milica.saric', 'notes');
    await page.context().addInitScript(pretendDesktop);
    // The desktop keeps the company elsewhere than a browser's tab does.
    await page.goto('/');
    await page.getByText('Sava Oprema d.o.o.').first().click();
    await page.waitForURL('**/company/**');
    const handOver = (...names: string[]) =>
      page.evaluate(
        (items) => (window as unknown as { handOver: (items: object[]) => void }).handOver(items),
        names.map((name) => ({ id: `${name}-${names.length}`, name }))
      );

    const many = Array.from({ length: 497 }, (_, index) => `racun-${index}.pdf`);
    await handOver('prazan', 'precica', 'film', ...many);
    const dialog = page.getByRole('dialog');
    await dialog.getByText(/^497 fajlova/).waitFor();
    await page.getByText('Preskočena su 3 fajla, na primer „prazan“. Fajl je prazan.').waitFor();
    await dialog.getByRole('button', { name: 'Odustani' }).click();

    await handOver('ugovor.docx', 'aneks.pdf');
    await dialog.getByRole('button', { name: 'Zavedi u arhivu' }).click();
    expect(await findBarriers(page)).toEqual([]);
    await dialog.getByRole('combobox', { name: 'Vrsta za sve koji je nemaju' }).click();
    await page.getByRole('option').first().click();
    await dialog.getByRole('button', { name: 'Popuni' }).click();
    await order({ kind: 'error', method: 'POST', path: '/archive/documents' });
    await dialog.getByRole('button', { name: 'Arhiviraj 2 fajla' }).click();
    await dialog.getByText('1 fajl nije arhiviran').waitFor();
    // What comes meanwhile waits until the outcome was seen.
    await handOver('kasniji.txt');
    await dialog.getByRole('button', { name: 'Nastavi sa još 1 fajlom' }).click();
    await dialog.getByRole('button', { name: 'Arhiviraj 1 fajl' }).click();
    await dialog.getByText('1 fajl je u arhivi').waitFor();
    await dialog.getByRole('button', { name: 'Gotovo' }).click();

    await dialog.getByText('kasniji.txt').waitFor();
    await dialog.getByRole('button', { name: 'Otpremi na disk' }).click();
    await dialog.getByRole('button', { name: 'Otpremi 1 fajl' }).click();
    await dialog.getByText('na disku', { exact: true }).waitFor();
  }
);
