import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, onTestFinished } from 'vitest';
import { emit } from '#service/core/events.ts';
import type { Service } from '#service/core/service.ts';
import { putMessage } from '#service/email/sample-server.ts';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

const owner = { user: 'milica.saric', theme: 'system' } as const;
const subject = 'Ponuda za hidrauličnu presu HP 60';

const thread = (page: Page, text: string) => page.locator('.rows').getByRole('link', { name: text });
const conversation = (page: Page, name: string) => page.getByRole('region', { name, exact: true });

async function openMail(open: (path: string, options: typeof owner) => Promise<Page>) {
  const page = await open('/?manual=true', owner);
  await page.getByText('108734526').click();
  await page.getByRole('link', { name: 'E-pošta' }).click();
  await thread(page, subject).waitFor();
  return page;
}

walk('mail is read, found, filed and put away', async ({ open, order }) => {
  const page = await openMail(open);
  await thread(page, subject).focus();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  const invoice = conversation(page, 'Faktura ŠT-131/26 za prevoz');
  await invoice.getByText('šaljemo fakturu za prevoz').waitFor();
  await page.getByText('5 nepročitanih').waitFor();
  expect(await findBarriers(page)).toEqual([]);

  await invoice.getByRole('button', { name: 'Faktura ŠT-131-26.pdf', exact: true }).click();
  const panel = page.getByRole('dialog', { name: 'Faktura ŠT-131-26.pdf' });
  await panel.getByText('48.600,00 RSD').first().waitFor();
  await panel.getByRole('button', { name: 'Sačuvaj na disk' }).click();
  const folders = page.getByRole('dialog', { name: 'Sačuvaj na disk' });
  await folders.getByText('Računi dobavljača').click();
  await folders.getByRole('button', { name: 'Sačuvaj ovde' }).click();
  await panel.getByText('Disk firme / Računi dobavljača').waitFor();
  await page.keyboard.press('Escape');
  await panel.waitFor({ state: 'detached' });
  await page.keyboard.press('Escape');
  await invoice.waitFor({ state: 'detached' });

  await page.getByRole('searchbox', { name: 'Pretraži sandučić' }).fill('serijski broj');
  await thread(page, subject).waitFor({ state: 'detached' });
  await thread(page, 'Reklamacija, pumpa PZ 16').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Baci u otpad' }).click();
  await thread(page, 'Reklamacija, pumpa PZ 16').waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Poništi' }).click();
  await page.getByRole('searchbox', { name: 'Pretraži sandučić' }).fill('');
  // Whoever clears his mail by keyboard goes on from where the last thread lay.
  await order({ path: '/email/threads/', kind: 'delay', milliseconds: 2000 });
  await thread(page, 'Reklamacija, pumpa PZ 16').click();
  await page.getByRole('button', { name: 'Radnje za prepisku' }).click();
  const deeds = page.getByRole('menuitem');
  await deeds.first().waitFor();
  const offered = await deeds.allInnerTexts();
  await page.getByText('serijski broj je PZ16-0457').waitFor();
  // How the messages can be answered is known by now, but no entry has moved under the pointer.
  expect(await deeds.allInnerTexts()).toEqual(offered);
  await page.getByRole('menuitem', { name: 'Arhiviraj' }).click();
  await page.locator('a.row:focus').waitFor();

  // The drive opens as usual, although the dialog has asked for its folders before.
  await page.getByRole('link', { name: 'Disk' }).click();
  await page.locator('[data-drive-item-id]', { hasText: 'Računi dobavljača' }).waitFor();
});

walk('a colleague reads what is shared with him, and nothing more', async ({ open }) => {
  const page = await openMail(open);
  await thread(page, subject).click();
  await page.getByRole('button', { name: 'Podeli prepisku' }).click();
  const dialog = page.getByRole('dialog', { name: 'Podeli prepisku' });
  await dialog.getByLabel('Kolega').click();
  await page.getByRole('option', { name: /Nikola Đukić/ }).click();
  await dialog.getByRole('button', { name: 'Podeli', exact: true }).click();
  await dialog.getByText('Nikola Đukić sada čita ovu prepisku.').waitFor();

  const colleague = await open('/rs/company/email?view=shared', { user: 'nikola.djukic' });
  await thread(colleague, subject).click();
  await conversation(colleague, subject).getByText('Samo čitanje').waitFor();
  await conversation(colleague, subject).getByText('u prilogu je ispravljena ponuda').waitFor();
  expect(await colleague.getByRole('button', { name: 'Radnje za prepisku' }).count()).toBe(0);
});

/** Whatever runs marks the window, whatever loads asks the trap. */
const hostile = `<html><head><base href="https://zamka.example/"><meta http-equiv="refresh" content="0;url=/go">
<link rel="stylesheet" href="a.css"><style>@import "https://zamka.example/b.css"; body { background: url(https://zamka.example/bg.png) }
@font-face { font-family: z; src: url(https://zamka.example/f.woff) } p { font-family: z }</style>
<script>top.pwned = 1</script></head><body onload="top.pwned = 2"><p>Platite danas.</p>
<img src="x" onerror="top.pwned = 3"><img srcset="https://zamka.example/s.png 1x"><img src="https://zamka.example/open.gif" width="1" height="1">
<form action="https://zamka.example/login"><input type="password"><button>Prijava</button></form>
<a href="javascript:top.pwned=4">Otvori</a> <a href="https://zamka.example/banka">https://moja-banka.example</a>
<svg><image href="https://zamka.example/u.png"/><animate onbegin="top.pwned=5" attributeName="x" dur="1s"/></svg>
<iframe srcdoc="<script>top.pwned=6</script>"></iframe><video poster="https://zamka.example/v.png"></video></body></html>`;

async function deliver(service: Service, subject: string, html: string) {
  const { db } = service;
  const address = 'prodaja@savaoprema.rs';
  const letter = [
    'From: "Banka" <racuni@zamka.example>',
    `To: ${address}`,
    `Subject: ${subject}`,
    'Content-Type: text/html; charset=utf-8',
    '',
    html
  ].join('\r\n');
  await putMessage(service, address, Buffer.from(letter), { folder: 'INBOX' });
  db.transaction(() => emit(db, 'email.sample-delivered', { address }));
}

walk(
  'an offer keeps its table, and gets its pictures from outside once they are wanted',
  async ({ open, running }) => {
    const asked: (string | undefined)[] = [];
    const picture = await sharp({ create: { width: 90, height: 60, channels: 3, background: 'teal' } })
      .png()
      .toBuffer();
    const server = createServer(({ url }, answer) => {
      asked.push(url);
      answer.end(picture);
    });
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
    const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
    const { VELMORA_INNER_HOSTS: known = '' } = process.env;
    process.env.VELMORA_INNER_HOSTS = host;
    onTestFinished(() => {
      process.env.VELMORA_INNER_HOSTS = known;
      server.close();
    });
    await deliver(
      running.service,
      'Jesenja ponuda',
      `<div style="min-height:100vh"><table><tr><th colspan="2">Artikal</th><th>Cena</th></tr>
     <tr><td><img src="http://${host}/pumpa.png" width="90" style="border-width:0"></td>
     <td>Pumpa</td><td>48.600</td></tr></table></div><img src="http://${host}/linija.png" width="400" height="2">
     <img src="http://${host}/otvoreno.png" width="1" height="1">`
    );

    const page = await openMail(open);
    await thread(page, 'Jesenja ponuda').click();
    const message = page.frameLocator('iframe[title="Tekst poruke"]');
    const head = await message.getByText('Cena').boundingBox();
    const price = await message.getByText('48.600').boundingBox();
    expect(Math.abs(head!.x - price!.x)).toBeLessThan(30);
    expect(asked).toEqual([]);
    await page.getByRole('button', { name: 'Prikaži slike' }).click();
    const sizes = () =>
      message
        .locator('img')
        .evaluateAll((images) => images.map(({ clientWidth, clientHeight }) => [clientWidth, clientHeight]));
    await expect.poll(sizes).toEqual([
      [90, 60],
      [400, 2]
    ]);
    expect(asked.toSorted()).toEqual(['/linija.png', '/pumpa.png']);
    // As high as its window, which is as high as the message.
    expect((await page.locator('iframe[title="Tekst poruke"]').boundingBox())!.height).toBeLessThan(800);
  }
);

walk('nothing in a message runs, loads or asks for a password', async ({ open, running }) => {
  await deliver(running.service, 'Poslednja opomena', hostile);
  const page = await openMail(open);
  const reached: string[] = [];
  await page.context().route(/zamka\.example/, (route) => {
    reached.push(route.request().url());
    return route.abort();
  });
  await page.getByRole('searchbox', { name: 'Pretraži sandučić' }).fill('opomena');
  await thread(page, 'Poslednja opomena').click();
  const message = page.frameLocator('iframe[title="Tekst poruke"]');
  await message.getByText('Platite danas.').waitFor();
  const link = message.getByRole('link', { name: 'moja-banka' });
  expect(await link.getAttribute('title')).toBe('https://zamka.example/banka');
  expect(await link.getAttribute('target')).toBe('_blank');
  expect(await message.locator('input, button, form, iframe, svg, [href^="javascript"]').count()).toBe(0);
  // It has loaded once all that it asks for has come or failed.
  const text = await page.locator('iframe[title="Tekst poruke"]').elementHandle();
  await (await text!.contentFrame())!.waitForLoadState('load');
  expect(reached).toEqual([]);
  expect(await page.evaluate(() => 'pwned' in window)).toBe(false);
});
