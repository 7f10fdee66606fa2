import { execFileSync } from 'node:child_process';
import { buffer } from 'node:stream/consumers';
import { PDFDocument, PDFName, PDFString, StandardFonts } from '@cantoo/pdf-lib';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect } from 'vitest';
import { annotationsOf, contentOf, drawingOf } from '#documents/pdf/pdf-objects.ts';
import type { startTemporaryService } from '#service/temporary.ts';
import { walk } from '../walk.ts';

async function writePdf(...pages: string[]) {
  const document = await PDFDocument.create();
  const font = await document.embedFont(StandardFonts.Helvetica);
  document.setTitle(pages[0]!);
  for (const text of pages) document.addPage([595, 842]).drawText(text, { x: 60, y: 742, size: 20, font });
  return Buffer.from(await document.save());
}

async function edit(
  open: (path: string, options: { user: string }) => Promise<Page>,
  name: string,
  pdf: Buffer
) {
  const page = await open('/?manual=true', { user: 'milica.saric' });
  await page.getByText('108734526').click();
  await page.getByRole('link', { name: 'Disk' }).click();
  const file = page.locator('[data-drive-item-id]', { hasText: name });
  await page.locator('[data-drive-item-id]').first().waitFor();
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name, mimeType: 'application/pdf', buffer: pdf });
  await file.focus();
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Uredi', exact: true }).click();
  const sheet = page.locator('[data-page="1"]');
  await sheet.getByRole('img').or(sheet.locator('img')).first().waitFor();
  return page;
}

const tool = (page: Page, name: string) =>
  page.getByRole('toolbar').getByRole('button', { name, exact: true }).click();

/** In points of the first page, which is shown at its full size. */
async function drag(page: Page, from: [number, number], to: [number, number]) {
  // Found and measured in one go: a change of the pages may put another in its place.
  const { x, y } = await page.evaluate(() =>
    document.querySelector('[data-page="1"]')!.getBoundingClientRect().toJSON()
  );
  await page.mouse.move(x + from[0], y + from[1]);
  await page.mouse.down();
  await page.mouse.move(x + to[0], y + to[1], { steps: 8 });
  await page.mouse.up();
}

async function download(page: Page) {
  await page.getByRole('region', { name: '.pdf' }).getByRole('button', { name: 'Preuzmi' }).click();
  const [file] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('menuitem', { name: 'Preuzmi na računar' }).click()
  ]);
  return Buffer.concat(await Array.fromAsync(await file.createReadStream()));
}
/** What a save has left, and not what the editor shows. */
async function stored({ service }: Awaited<ReturnType<typeof startTemporaryService>>, name: string) {
  const { hash } = service.db.one<{ hash: string }>(
    `SELECT hash FROM drive_versions versions JOIN drive_nodes n ON n.id = node_id AND n.content = versions.number
     WHERE n.name = :name`,
    { name }
  )!;
  return buffer(service.files.read(hash));
}

const textOf = (pdf: Buffer) =>
  execFileSync('pdftotext', ['-layout', '-', '-'], { input: pdf, encoding: 'utf8' });

walk(
  'typed text is whole in the saved file, and an untouched one keeps its bytes',
  async ({ open, running }) => {
    const pdf = await writePdf('Ponuda 12');
    const page = await edit(open, 'ponuda.pdf', pdf);
    await tool(page, 'Tekst');
    await drag(page, [100, 200], [100, 200]);
    await page.locator('[contenteditable=true]:focus').waitFor();
    await drag(page, [400, 600], [400, 600]);
    await page.getByText('Sačuvano', { exact: true }).waitFor();
    // A text without words has never been there.
    expect(await download(page)).toEqual(pdf);

    await tool(page, 'Boja i izgled');
    await page.getByLabel('Font', { exact: true }).selectOption('Noto Sans Mono');
    await page.keyboard.press('Escape');
    // Typed at once on a slow machine, too.
    const machine = await page.context().newCDPSession(page);
    await machine.send('Emulation.setCPUThrottlingRate', { rate: 6 });
    await drag(page, [100, 300], [100, 300]);
    await page.keyboard.type('Čačak, Đorđe Ђурић');
    await machine.send('Emulation.setCPUThrottlingRate', { rate: 1 });
    // Still half-typed: saving ends the typing by itself.
    await page.keyboard.press('Control+s');
    await page.getByText('Dokument je sačuvan').waitFor();
    await page.getByText('Sačuvano', { exact: true }).waitFor();
    // He types on, and then in another place, without a pause.
    await page.keyboard.type(' i Niš');
    await page.getByText('Nesačuvane izmene', { exact: true }).waitFor();
    await drag(page, [300, 500], [300, 500]);
    await page.keyboard.type('Drugo mesto');
    await page.keyboard.press('Control+s');
    await expect
      .poll(async () => textOf(await stored(running, 'ponuda.pdf')))
      .toMatch(/Čačak, Đorđe Ђурић i Niš[^]*Drugo mesto/);
    const saved = await download(page);
    expect(execFileSync('pdffonts', ['-'], { input: saved, encoding: 'utf8' })).toContain('NotoSansMono');

    // The first touch with the next tool draws already.
    await tool(page, 'Polje obrasca');
    await page.getByRole('menuitem', { name: 'Lista', exact: true }).click();
    await drag(page, [100, 400], [250, 460]);
    await expect
      .poll(() => page.getByLabel('Opcije, svaka u svom redu').inputValue())
      .toBe('Opcija 1\nOpcija 2\nOpcija 3');

    // The next touch ends the selection to which the field for its words belongs.
    await tool(page, 'Komentar');
    await drag(page, [400, 300], [400, 300]);
    const comment = page.getByRole('textbox', { name: 'Komentar' });
    await comment.click();
    await page.keyboard.type('Proveriti');
    await drag(page, [400, 600], [400, 600]);
    await expect.poll(() => comment.inputValue()).toBe('');
    await drag(page, [405, 305], [405, 305]);
    await expect.poll(() => comment.inputValue()).toBe('Proveriti');
  }
);

walk('what other programs drew stays as it is, also deleted and brought back', async ({ open }) => {
  const document = await PDFDocument.load(await writePdf('Ugovor'));
  const { context } = document;
  const drawings = ['1 0 0 RG 3 w 2 2 196 36 re S', '0 0.6 0 rg 0 0 80 40 re f'];
  const [note, stamp] = drawings.map((content) =>
    context.register(context.flateStream(content, { Subtype: 'Form', BBox: [0, 0, 200, 40] }))
  );
  for (const annotation of [
    { Subtype: 'FreeText', Rect: [60, 600, 260, 640], Contents: PDFString.of('Okvir'), AP: { N: note! } },
    { Subtype: 'Stamp', Rect: [60, 500, 260, 540], AP: { N: stamp! } }
  ])
    document.getPage(0).node.addAnnot(context.register(context.obj({ Type: 'Annot', ...annotation })));
  const page = await edit(open, 'beleske.pdf', Buffer.from(await document.save()));
  await drag(page, [80, 320], [80, 320]);
  await tool(page, 'Obriši');
  await page.keyboard.press('Control+z');
  await tool(page, 'Tekst');
  await drag(page, [100, 500], [100, 500]);
  await page.keyboard.type('Čačak 中');
  const saved = await PDFDocument.load(await download(page));
  const kept = annotationsOf(saved, 0).map(({ dictionary }) => contentOf(drawingOf(dictionary)));
  expect(kept).toEqual(expect.arrayContaining(drawings));
  await page.getByText('Ovi znakovi ne mogu da se upišu u PDF: 中').waitFor();
});

walk('what can’t be read, stored or signed here says so', async ({ open, order }) => {
  const signed = Buffer.concat([await writePdf('Ugovor'), Buffer.from('\n%/ByteRange')]);
  await order({ path: '/office/signatures', kind: 'error', status: 503, times: 2 });
  const page = await edit(open, 'potpisan.pdf', signed);
  await page.getByRole('tab', { name: 'Potpisi' }).click();
  await page.getByText('Potpisi nisu mogli da se pročitaju.').waitFor();

  const save = async (status: number, code: string) => {
    await order({ method: 'PUT', path: '/drive/nodes/', kind: 'error', status, code });
    await page.keyboard.press('Control+s');
  };
  const sign = page.getByRole('button', { name: 'Potpiši', exact: true });
  expect(await sign.isEnabled()).toBe(false);
  expect(await sign.getAttribute('title')).toContain('desktop aplikacija');
  await tool(page, 'Tekst');
  await drag(page, [100, 300], [100, 300]);
  await page.keyboard.type('Aneks');
  await save(503, 'UNAVAILABLE');
  await page.getByText('Nije sačuvano').waitFor();
  await save(409, 'REVISION_CONFLICT');
  await page.getByText('Neko je u međuvremenu sačuvao drugu verziju').waitFor();
});

/** Signed by somebody who allows no changes, with a text field, a box to tick and a yellow mark. */
async function writeLockedForm() {
  const document = await PDFDocument.load(await writePdf('Izjava'));
  const { catalog, context } = document;
  const form = document.getForm();
  const place = { x: 60, width: 200, height: 24 };
  form.createTextField('Ime').addToPage(document.getPage(0), { ...place, y: 600 });
  form.createCheckBox('Saglasan').addToPage(document.getPage(0), { ...place, y: 500, width: 24 });
  const mark = context.obj({
    Type: 'Annot',
    Subtype: 'Square',
    Rect: [60, 300, 260, 400],
    IC: [1, 1, 0],
    F: 4
  });
  document.getPage(0).node.addAnnot(context.register(mark));
  const signature = context.register(
    context.obj({
      Type: 'Sig',
      ByteRange: [0, 1, 2, 3],
      Reference: [{ TransformMethod: 'DocMDP', TransformParams: { P: 1 } }]
    })
  );
  const field = context.register(
    context.obj({
      Type: 'Annot',
      Subtype: 'Widget',
      Rect: [300, 440, 500, 480],
      F: 4,
      FT: 'Sig',
      T: PDFString.of('Potpis'),
      V: signature
    })
  );
  form.acroForm.addField(field);
  document.getPage(0).node.addAnnot(field);
  catalog.set(PDFName.of('Perms'), context.obj({ DocMDP: signature }));
  return Buffer.from(await document.save({ useObjectStreams: false }));
}

walk('what its signer has closed is filled in and changed only once the user agrees', async ({ open }) => {
  const pdf = await writeLockedForm();
  const page = await edit(open, 'izjava.pdf', pdf);
  const question = page.getByRole('dialog', { name: 'Promeniti potpisan dokument?' });
  const name = page.getByRole('textbox', { name: 'Ime' });
  const answers = async () => {
    const form = (await PDFDocument.load(await download(page))).getForm();
    return [form.getTextField('Ime').getText(), form.getCheckBox('Saglasan').isChecked()];
  };

  await name.click();
  await page.keyboard.type('P');
  await question.getByRole('button', { name: 'Odustani' }).click();
  await expect.poll(() => name.inputValue()).toBe('');
  await page.getByText('Sačuvano', { exact: true }).waitFor();
  expect(await download(page)).toEqual(pdf);

  // The signature itself can't be touched.
  await drag(page, [400, 380], [420, 420]);
  await page.keyboard.press('Delete');
  await drag(page, [160, 490], [160, 490]);
  await page.getByRole('button', { name: 'Obriši', exact: true }).click();
  await question.getByRole('button', { name: 'Odustani' }).click();
  expect(await download(page)).toEqual(pdf);

  await drag(page, [72, 330], [72, 330]);
  await question.getByRole('button', { name: 'Ipak dodaj' }).click();
  await name.click();
  await page.keyboard.type('Petar');
  await expect.poll(answers).toEqual(['Petar', true]);
});

walk('what is removed for good is no longer in the file', async ({ open }) => {
  const document = await PDFDocument.load(await writePdf('Tajna 4711', 'Javno'));
  const field = document.getForm().createTextField('sifra');
  field.setText('4711');
  field.addToPage(document.getPage(0), { x: 30, y: 720, width: 290, height: 60 });
  const page = await edit(open, 'tajna.pdf', Buffer.from(await document.save()));
  await tool(page, 'Ukloni podatke');
  // The mark begins in the field, which isn't to be filled in now.
  await drag(page, [40, 70], [300, 115]);
  await page.getByRole('button', { name: 'Ukloni zauvek' }).waitFor();
  // What is marked can still be read, also for who opens the file another day.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+s');
  await page.getByRole('button', { name: 'Uredi', exact: true }).click();
  await page.getByRole('button', { name: 'Ukloni zauvek' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Ukloni zauvek' }).click();
  await page.getByText('Označeni podaci su uklonjeni').waitFor();

  const redacted = await download(page);
  expect(textOf(redacted)).not.toContain('4711');
  expect(textOf(redacted)).toContain('Javno');
  const left = await PDFDocument.load(redacted);
  expect(left.getTitle()).toBe('█');
  expect(left.getForm().getFields()).toEqual([]);
});

walk('a page from which nothing can be removed alone becomes a picture of itself', async ({ open }) => {
  const document = await PDFDocument.load(await writePdf('Javno i pretrazivo'));
  const red = { create: { width: 60, height: 40, channels: 3, background: 'red' } } as const;
  const logo = await document.embedPng(await sharp(red).png().toBuffer());
  // What is removed from the one would be missing in the other.
  for (const y of [200, 500]) document.getPage(0).drawImage(logo, { x: 60, y, width: 300, height: 150 });
  const page = await edit(open, 'znak.pdf', Buffer.from(await document.save()));
  await tool(page, 'Ukloni podatke');
  await drag(page, [80, 220], [200, 300]);
  await page.getByRole('button', { name: 'Ukloni zauvek' }).click();
  const question = page.getByRole('dialog');
  await question.getByRole('button', { name: 'Ukloni zauvek' }).click();
  await question.getByText('postaje slika').waitFor();
  await question.getByRole('button', { name: 'Ukloni zauvek' }).click();
  await page.getByText('Označeni podaci su uklonjeni').waitFor();
  expect(textOf(await download(page)).trim()).toBe('Javno i pretrazivo');
});

walk('pages are put in order, and every step can be taken back', async ({ open }) => {
  const page = await edit(open, 'strane.pdf', await writePdf('Prva', 'Druga', 'Treca'));
  const pages = page.getByRole('navigation', { name: 'Strane' });
  const choose = async (number: number, deed: string) => {
    await pages.getByRole('button', { name: `Na stranu ${number}` }).hover();
    await pages.getByRole('button', { name: `Radnje za stranu ${number}` }).click();
    await page.getByRole('menuitem', { name: deed }).click();
  };
  await choose(3, 'Pomeri gore');
  await choose(1, 'Obriši stranu');
  await pages.getByText('2 strane').waitFor();
  expect(textOf(await download(page)).match(/\w+/g)).toEqual(['Treca', 'Druga']);

  const machine = await page.context().newCDPSession(page);
  await machine.send('Emulation.setCPUThrottlingRate', { rate: 6 });
  await page.keyboard.press('Control+z');
  await page.keyboard.press('Control+z');
  // The file waits for both.
  expect(textOf(await download(page)).match(/\w+/g)).toEqual(['Prva', 'Druga', 'Treca']);

  // What is done while the pages still change belongs to the page on which it was done.
  await choose(2, 'Pomeri gore');
  await tool(page, 'Tekst');
  await drag(page, [100, 300], [100, 300]);
  await page.keyboard.type('Usput');
  await machine.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  expect(
    textOf(await download(page))
      .match(/\w+/g)
      ?.sort()
  ).toEqual(['Druga', 'Prva', 'Treca', 'Usput']);

  // A step back means what was done before it, and not what follows while the pages still change.
  await machine.send('Emulation.setCPUThrottlingRate', { rate: 6 });
  await choose(1, 'Okreni');
  await page.keyboard.press('Control+z');
  await tool(page, 'Tekst');
  await drag(page, [100, 400], [100, 400]);
  await page.keyboard.type('Potom');
  await machine.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  const kept = await download(page);
  expect(textOf(kept)).toContain('Potom');
  const anglesIn = async (pdf: Buffer) =>
    (await PDFDocument.load(pdf)).getPages().map((one) => one.getRotation().angle);
  expect(await anglesIn(kept)).toEqual([0, 0, 0]);

  // So it does where the pages keep their change, and a step that comes again comes before newer texts, too.
  const write = async (text: string, y: number) => {
    await drag(page, [400, y], [400, y]);
    await page.keyboard.type(text);
  };
  await machine.send('Emulation.setCPUThrottlingRate', { rate: 6 });
  await choose(1, 'Okreni');
  await tool(page, 'Tekst');
  await write('Ranije', 350);
  await page.keyboard.press('Control+z');
  await write('Kasnije', 450);
  await machine.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  const turned = await download(page);
  expect(textOf(turned)).toContain('Kasnije');
  expect(textOf(turned)).not.toContain('Ranije');
  expect(await anglesIn(turned)).toEqual([90, 0, 0]);
  await page.keyboard.press('Control+z');
  await machine.send('Emulation.setCPUThrottlingRate', { rate: 6 });
  await page.keyboard.press('Control+z');
  await page.keyboard.press('Control+y');
  await tool(page, 'Tekst');
  await write('Najzad', 550);
  await machine.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  const again = await download(page);
  expect(textOf(again)).toContain('Najzad');
  expect(await anglesIn(again)).toEqual([90, 0, 0]);

  // Two steps back at once mean what was there, however long the engine takes, and nothing that follows.
  await machine.send('Emulation.setCPUThrottlingRate', { rate: 6 });
  await choose(1, 'Okreni');
  await page.keyboard.press('Control+z');
  await page.keyboard.press('Control+z');
  await tool(page, 'Tekst');
  await write('Naposletku', 650);
  await machine.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  const last = await download(page);
  expect(textOf(last)).toContain('Naposletku');
  expect(textOf(last)).not.toContain('Najzad');
});

walk('a field that is filled in while the pages change keeps its answer', async ({ open }) => {
  const document = await PDFDocument.load(await writePdf('Prva', 'Druga'));
  for (const [at, name] of ['prvo', 'drugo'].entries())
    document.getForm().createTextField(name).addToPage(document.getPage(at), { x: 60, y: 600 });
  const page = await edit(open, 'polja.pdf', Buffer.from(await document.save()));
  const pages = page.getByRole('navigation', { name: 'Strane' });
  const { x, y } = (await page.locator('[data-page="1"]').boundingBox())!;
  const machine = await page.context().newCDPSession(page);
  // On a fast machine the new order comes before the touch, on a slow one behind the typing.
  for (const rate of [1, 6]) {
    await machine.send('Emulation.setCPUThrottlingRate', { rate });
    await pages.getByRole('button', { name: 'Na stranu 2' }).hover();
    await pages.getByRole('button', { name: 'Radnje za stranu 2' }).click();
    await page.getByRole('menuitem', { name: 'Pomeri gore' }).click();
    await page.mouse.click(x + 240, y + 220);
    await page.keyboard.type('Da');
    await page.mouse.click(x + 400, y + 600);
    await download(page);
  }
  const answers = async () => {
    const form = (await PDFDocument.load(await download(page))).getForm();
    return ['prvo', 'drugo'].map((name) => form.getTextField(name).getText()).join('');
  };
  expect(await answers()).toBe('DaDa');

  // A step back means the answer, and not what is typed on the page before the engine has taken it.
  await machine.send('Emulation.setCPUThrottlingRate', { rate: 6 });
  await pages.getByRole('button', { name: 'Na stranu 2' }).hover();
  await pages.getByRole('button', { name: 'Radnje za stranu 2' }).click();
  await page.getByRole('menuitem', { name: 'Pomeri gore' }).click();
  await page.mouse.click(x + 240, y + 220);
  await page.keyboard.type('Ne');
  await page.mouse.click(x + 400, y + 600);
  await page.keyboard.press('Control+z');
  await tool(page, 'Tekst');
  await page.mouse.click(x + 400, y + 500);
  await page.keyboard.type('Potom');
  await machine.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  expect(textOf(await download(page))).toContain('Potom');
  expect(await answers()).toBe('DaDa');
});

walk('one step takes typed text back, and one brings it whole', async ({ open }) => {
  const page = await edit(open, 'rok.pdf', await writePdf('Ugovor'));
  await tool(page, 'Tekst');
  await drag(page, [100, 300], [100, 300]);
  await page.keyboard.type('Rok isporuke je trideset dana');
  await drag(page, [400, 600], [400, 600]);
  const text = page.getByText('Rok isporuke je trideset dana');
  const place = await text.boundingBox();
  await page.keyboard.press('Control+z');
  await text.waitFor({ state: 'detached' });
  expect(textOf(await download(page))).not.toContain('Rok');
  await page.keyboard.press('Control+y');
  await text.waitFor();
  expect(await text.boundingBox()).toEqual(place);
  expect(textOf(await download(page))).toContain('Rok isporuke je trideset dana');

  // A text that comes back isn't written in: the next step back or forth is for the page again.
  await text.click();
  const color = () => text.evaluate((element) => getComputedStyle(element).color);
  const black = await color();
  await tool(page, 'Boja i izgled');
  await page.getByRole('button', { name: '#b3161c' }).click();
  await page.keyboard.press('Escape');
  await expect.poll(color).not.toBe(black);
  for (const key of ['z', 'z', 'y', 'y']) await page.keyboard.press(`Control+${key}`);
  await expect.poll(color).toBe('rgb(179, 22, 28)');
});

walk('each step back takes something back, on the screen and in the file', async ({ open }) => {
  const document = await PDFDocument.load(await writePdf('Anketa'));
  for (const [x, group] of [
    [60, 'odgovor'],
    [200, 'potvrda']
  ] as const) {
    const answer = document.getForm().createRadioGroup(group);
    for (const [at, name] of ['Da', 'Ne'].entries())
      answer.addOptionToPage(name, document.getPage(0), { x, y: 600 - at * 50, width: 20, height: 20 });
    // Some forms list the answers apart.
    if (group === 'odgovor') answer.acroField.dict.delete(PDFName.of('Opt'));
  }
  const place = document.getForm().createDropdown('adresa.mesto');
  place.addOptions(['Niš', 'Bor']);
  place.addToPage(document.getPage(0), { x: 60, y: 480, width: 100, height: 20 });
  const page = await edit(open, 'anketa.pdf', Buffer.from(await document.save()));
  const form = async () => (await PDFDocument.load(await download(page))).getForm();
  const chosen = async (group: string) => (await form()).getRadioGroup(group).getSelected();
  const chosenPlace = async () => (await form()).getDropdown('adresa.mesto').getSelected().join('');
  await tool(page, 'Tekst');
  await drag(page, [100, 400], [100, 400]);
  await page.keyboard.type('Beleška');
  await page.keyboard.press('Escape');
  await tool(page, 'Tekst');
  const text = page.getByText('Beleška');
  // Chosen, and touched at a corner by which it could be made larger.
  await drag(page, [110, 400], [110, 400]);
  await drag(page, [94, 391], [94, 391]);
  for (const [x, group, answer] of [
    [70, 'odgovor', '1'],
    [70, 'odgovor', '1'],
    [210, 'potvrda', 'Ne'],
    [210, 'potvrda', 'Ne']
  ] as const) {
    await drag(page, [x, 282], [x, 282]);
    await expect.poll(() => chosen(group)).toBe(answer);
    await page.keyboard.press('Control+z');
    await expect.poll(() => chosen(group)).toBeUndefined();
  }
  // A box that is brought back belongs to its group, with its tick.
  await page.keyboard.press('Control+y');
  await tool(page, 'Polje obrasca');
  await page.getByRole('menuitem', { name: 'Polje za potvrdu', exact: true }).click();
  await drag(page, [210, 282], [210, 282]);
  await page.keyboard.press('Delete');
  await expect.poll(() => chosen('potvrda')).toBeUndefined();
  await page.keyboard.press('Control+z');
  await expect.poll(() => chosen('potvrda')).toBe('Ne');
  await page.keyboard.press('Control+z');
  await tool(page, 'Izaberi');
  await page.locator('[data-page="1"] select').selectOption('Bor');
  await expect.poll(chosenPlace).toBe('Bor');
  await page.keyboard.press('Control+z');
  await expect.poll(chosenPlace).toBe('');
  await text.waitFor();
  await page.keyboard.press('Control+z');
  await text.waitFor({ state: 'detached' });

  // What was drawn and deleted again is none, also once the pages have changed.
  const pages = page.getByRole('navigation', { name: 'Strane' });
  const duplicate = async (count: string) => {
    await pages.getByRole('button', { name: 'Na stranu 1' }).hover();
    await pages.getByRole('button', { name: 'Radnje za stranu 1' }).click();
    await page.getByRole('menuitem', { name: 'Dupliraj' }).click();
    await pages.getByText(count).waitFor();
  };
  await duplicate('2 strane');
  await tool(page, 'Olovka');
  await drag(page, [300, 500], [400, 550]);
  await tool(page, 'Izaberi');
  await drag(page, [350, 525], [350, 525]);
  await page.keyboard.press('Delete');
  await duplicate('3 strane');
  for (const count of ['2 strane', '1 strana']) {
    await page.keyboard.press('Control+z');
    await pages.getByText(count).waitFor();
  }
});

walk('a form is filled in, and so it is in the file', async ({ open, running }) => {
  const document = await PDFDocument.create();
  const sheet = document.addPage([595, 842]);
  const form = document.getForm();
  form.createTextField('ime').addToPage(sheet, { x: 60, y: 700, width: 200, height: 24 });
  form.createCheckBox('saglasnost').addToPage(sheet, { x: 60, y: 660, width: 16, height: 16 });
  const page = await edit(open, 'obrazac.pdf', Buffer.from(await document.save()));
  await drag(page, [68, 174], [68, 174]);
  // With a tool in hand the page is meant, and not the field that lies there.
  await tool(page, 'Tekst');
  await drag(page, [240, 130], [240, 130]);
  await page.keyboard.type('Preko');
  await tool(page, 'Tekst');
  await page.getByLabel('ime', { exact: true }).click();
  await page.keyboard.type('Čedomir');
  await page.keyboard.press('Control+s');
  await page.getByText('Dokument je sačuvan').waitFor();
  await page.getByText('Sačuvano', { exact: true }).waitFor();

  const saved = await stored(running, 'obrazac.pdf');
  expect(textOf(saved)).toContain('Preko');
  const filled = await PDFDocument.load(saved);
  expect(filled.getForm().getTextField('ime').getText()).toBe('Čedomir');
  expect(filled.getForm().getCheckBox('saglasnost').isChecked()).toBe(true);

  // An answer that was taken back doesn't come again with the pages as they were.
  const pages = page.getByRole('navigation', { name: 'Strane' });
  await pages.getByRole('button', { name: 'Na stranu 1' }).hover();
  await pages.getByRole('button', { name: 'Radnje za stranu 1' }).click();
  await page.getByRole('menuitem', { name: 'Okreni' }).click();
  await page.locator('[data-page="1"]').getByLabel('ime', { exact: true }).fill('Ana');
  await pages.getByRole('button', { name: 'Na stranu 1' }).click();
  for (const value of ['Ana', 'Čedomir', 'Čedomir']) {
    const form = (await PDFDocument.load(await download(page))).getForm();
    expect(form.getTextField('ime').getText()).toBe(value);
    await page.keyboard.press('Control+z');
  }
});
