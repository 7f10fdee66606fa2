import { buffer } from 'node:stream/consumers';
import type { ICellData } from '@univerjs/presets';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import { readWorkbook } from '#documents/sheets/read-workbook.ts';
import { findBarriers } from '#tests/barriers.ts';
import { loseAnswer, walk } from '#tests/walk.ts';

type Open = (path: string, options: { user: string; theme: 'system' }) => Promise<Page>;

async function openDrive(open: Open) {
  const page = await open('/?manual=true', { user: 'milica.saric', theme: 'system' });
  await page.getByText('108734526').click();
  await page.getByRole('link', { name: 'Disk' }).click();
  await page.locator('[data-drive-item-id]', { hasText: 'Ugovori' }).first().waitFor();
  return { page, panel: page.locator('[data-panel]:not([inert])') };
}

async function makeFile(open: Open, kind: string) {
  const window = await openDrive(open);
  await window.page.getByRole('button', { name: 'Novo', exact: true }).click();
  await window.page.getByRole('menuitem', { name: kind }).click();
  await window.panel.getByRole('toolbar').waitFor();
  return window;
}

const state = (page: Page, text: string) =>
  page.locator('[data-panel]:not([inert])').getByRole('status').getByText(text, { exact: true }).waitFor();

/** As it comes from another program. */
const paste = (page: Page, type: string, text: string) =>
  page.evaluate(
    async ([kind, content]) => {
      // The browser would tell the editor a moment later where a key has led; nobody pastes that fast.
      await new Promise(requestAnimationFrame);
      document.dispatchEvent(new Event('selectionchange'));
      const clipboardData = new DataTransfer();
      clipboardData.setData(kind, content);
      const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(event);
    },
    [type, text] as const
  );

/** The document as the user gets it on his computer. */
async function downloadFile(page: Page) {
  await page.locator('[data-panel]:not([inert])').getByRole('button', { name: 'Preuzmi' }).click();
  const [file] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('menuitem', { name: 'Preuzmi na računar' }).click()
  ]);
  return buffer(await file.createReadStream());
}

const download = async (page: Page, part: string) => strFromU8(unzipSync(await downloadFile(page))[part]!);

walk(
  'a new document is written, styled and saved; a lost answer and a colleague cost no word',
  async ({ open }) => {
    const { page, panel } = await makeFile(open, 'Novi tekst');
    // Only beside the tools of a table there is no room for all others.
    await panel.getByRole('button', { name: 'Umetni' }).click();
    await page.getByRole('menuitem', { name: 'Tabela' }).click();
    await page.getByRole('dialog').getByRole('button', { name: 'Umetni' }).click();
    const margins = panel.getByRole('button', { name: 'Margine' });
    await margins.waitFor({ state: 'detached' });
    await page.keyboard.press('Control+z');
    await margins.waitFor();
    await page.keyboard.type('Ugovor o zakupu');
    await panel.getByRole('button', { name: /^Stil/ }).click();
    await page.getByRole('menuitem', { name: 'Naslov 1' }).click();
    await state(page, 'Nesačuvane izmene');
    await page.keyboard.press('Control+s');
    await state(page, 'Sačuvano');
    expect(await download(page, 'word/document.xml')).toMatch(/w:val="Heading1".*Ugovor o zakupu/s);
    expect(await findBarriers(page, '[data-panel]')).toEqual([]);

    // Sent again after a lost answer, the user doesn't conflict with himself.
    await panel.getByText('Ugovor o zakupu').last().click();
    await page.keyboard.press('End');
    await page.keyboard.type(' lok');
    await state(page, 'Nesačuvane izmene');
    await page.route('**/content', loseAnswer, { times: 1 });
    await page.keyboard.press('Control+s');
    await state(page, 'Nije sačuvano');
    // Who closes the message about it goes on typing where he was.
    await page.getByRole('alert').getByRole('button', { name: 'Zatvori' }).click();
    await page.keyboard.type('ala');
    await panel.getByRole('button', { name: 'Sačuvaj', exact: true }).click();
    await state(page, 'Sačuvano');

    const other = await openDrive(open);
    const name = (await panel.getByTitle('Kliknite da promenite naziv').textContent())!.trim();
    await other.page.locator('[data-drive-item-id]', { hasText: name }).first().dblclick();
    await other.panel.getByRole('button', { name: 'Uredi' }).click();
    await other.panel.getByRole('toolbar').waitFor();
    await other.page.keyboard.type('Aneks. ');
    await other.page.keyboard.press('Control+s');
    await state(other.page, 'Sačuvano');

    await page.keyboard.type(' u Novom Sadu');
    await page.keyboard.press('Control+s');
    await panel.getByText(/Neko je u međuvremenu sačuvao/).waitFor();
    expect(await panel.getByRole('button', { name: 'Sačuvaj', exact: true }).isDisabled()).toBe(true);
    expect(await download(page, 'word/document.xml')).toContain('lokala u Novom Sadu');

    await panel.getByRole('button', { name: 'Zatvori', exact: true }).click();
    await page.getByRole('button', { name: 'Nastavi uređivanje' }).last().click();
    await panel.getByRole('toolbar').waitFor();
  }
);

walk('pages are shown as they will be, and what is typed stays in sight', async ({ open }) => {
  const { page, panel } = await makeFile(open, 'Novi tekst');
  const boxOf = async (text: string) =>
    (await panel.locator('.layout-run', { hasText: text }).boundingBox())!;
  await page.keyboard.type('Zapisnik');
  const { x } = await boxOf('Zapisnik');
  await panel.getByRole('button', { name: 'Margine' }).click();
  await page.getByRole('menuitem', { name: 'Široke' }).click();
  await expect.poll(async () => (await boxOf('Zapisnik')).x).toBeGreaterThan(x + 50);
  await panel.getByRole('button', { name: 'Uvećaj' }).click();
  await panel.getByText('110%').waitFor();

  await page.keyboard.press('Enter');
  await panel.getByRole('button', { name: 'Umetni' }).click();
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.getByRole('menuitem', { name: 'Slika' }).click()
  ]);
  await chooser.setFiles({ name: 'stan.png', mimeType: 'image/png', buffer: await page.screenshot() });
  const picture = panel.locator('img.layout-run');
  await picture.waitFor();
  const { y, height } = await boxOf('Zapisnik');
  expect((await picture.boundingBox())!.y).toBeGreaterThanOrEqual(y + height);

  for (let line = 0; line < 30; line++) await page.keyboard.press('Enter');
  await page.keyboard.type('Potpis');
  await expect.poll(async () => (await boxOf('Potpis')).y).toBeLessThan(880);
});

/** Brings a document of these parts into the drive, and opens it to write in it. */
async function edit(page: Page, panel: Locator, name: string, texts: Record<string, string>) {
  const parts = Object.entries(texts).map(([part, text]) => [part, strToU8(text)]);
  const buffer = Buffer.from(zipSync(Object.fromEntries(parts)));
  await page.locator('input[type=file]').first().setInputFiles({ name, mimeType: '', buffer });
  await page.locator('[data-drive-item-id]', { hasText: name }).dblclick();
  await panel.getByRole('button', { name: 'Uredi' }).click();
  await panel.getByRole('toolbar').waitFor();
}

const office = 'http://schemas.openxmlformats.org';
const relations = `${office}/officeDocument/2006/relationships`;
const word = `xmlns:w="${office}/wordprocessingml/2006/main"`;
const partType = (part: string, kind: string) =>
  `<Override PartName="/word/${part}.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.${kind}+xml"/>`;
const relation = (kind: string, target: string) =>
  `<Relationships xmlns="${office}/package/2006/relationships"><Relationship Id="r1" Type="${relations}/${kind}" Target="${target}"/></Relationships>`;
const commented = {
  '[Content_Types].xml': `<Types xmlns="${office}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>${partType('document', 'document.main')}${partType('comments', 'comments')}</Types>`,
  '_rels/.rels': relation('officeDocument', 'word/document.xml'),
  'word/_rels/document.xml.rels': relation('comments', 'comments.xml'),
  'word/comments.xml': `<w:comments ${word}><w:comment w:id="1" w:author="Ana"><w:p><w:r><w:t>Zašto?</w:t></w:r></w:p></w:comment></w:comments>`,
  'word/document.xml': `<w:document ${word}><w:body><w:p><w:r><w:t xml:space="preserve">Cena </w:t></w:r><w:commentRangeStart w:id="1"/><w:del w:id="7" w:author="Ana"><w:r><w:delText>do petka</w:delText></w:r></w:del><w:commentRangeEnd w:id="1"/><w:r><w:commentReference w:id="1"/></w:r></w:p></w:body></w:document>`
};

walk('deleted words with a comment don’t come back when somebody types there', async ({ open }) => {
  const { page, panel } = await openDrive(open);
  await edit(page, panel, 'ponuda.docx', commented);
  await page.keyboard.press('Control+End');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.type('X');
  await state(page, 'Nesačuvane izmene');
  await page.keyboard.press('Control+s');
  await state(page, 'Sačuvano');
  expect(await download(page, 'word/document.xml')).toMatch(/<w:delText[^>]*>do petk/);
});

const noted = {
  '[Content_Types].xml': `<Types xmlns="${office}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>${partType('document', 'document.main')}${partType('footnotes', 'footnotes')}</Types>`,
  '_rels/.rels': relation('officeDocument', 'word/document.xml'),
  'word/_rels/document.xml.rels': relation('footnotes', 'footnotes.xml'),
  'word/footnotes.xml': `<w:footnotes ${word}><w:footnote w:id="2"><w:p><w:r><w:t>Bez PDV-a</w:t></w:r></w:p></w:footnote></w:footnotes>`,
  'word/document.xml': `<w:document ${word}><w:body><w:p><w:r><w:t>Cena</w:t></w:r><w:r><w:footnoteReference w:id="2"/></w:r></w:p><w:p><w:r><w:t>Rok</w:t></w:r></w:p></w:body></w:document>`
};

walk('a footnote moves with its words', async ({ open }) => {
  const { page, panel } = await openDrive(open);
  await edit(page, panel, 'cenovnik.docx', noted);
  await page.keyboard.press('Control+Home');
  await page.keyboard.press('Shift+End');
  await page.keyboard.press('Control+x');
  await page.keyboard.press('Control+End');
  await page.keyboard.press('Control+v');
  await state(page, 'Nesačuvane izmene');
  await panel.getByText('Bez PDV-a').click();
  await page.keyboard.type('X');
  await page.getByText('Fusnote se ovde ne menjaju').waitFor();
  await page.keyboard.press('Control+s');
  await state(page, 'Sačuvano');
  const saved = await download(page, 'word/document.xml');
  expect(saved).toMatch(/Rok.*Cena.*<w:footnoteReference w:id="2"\/>/s);
  expect(saved).not.toContain('X');
  expect(await download(page, 'word/footnotes.xml')).toContain('Bez PDV-a');
});

/** A line of another office program: it begins with its number, or its bullet. */
const officeLine = (mark: string, level: number, text: string) =>
  `<p style="mso-list:l0 level${level} lfo1"><span style="mso-list:Ignore">${mark}<span>&nbsp;&nbsp;</span></span>${text}</p>`;

walk('pasted lists are lists, and look the same when the document is opened again', async ({ open }) => {
  const { page, panel } = await openDrive(open);
  await edit(page, panel, 'prilozi.docx', noted);
  await panel.locator('.layout-run', { hasText: 'Rok' }).click();
  await page.keyboard.press('End');
  await paste(
    page,
    'text/html',
    '<ul><li>Karta<ol type="a"><li>original</li></ol></li></ul><ol start="4"><li>Uplata</li></ol>'
  );
  await paste(
    page,
    'text/html',
    officeLine('2.', 1, 'Rok') + officeLine('·', 2, 'mesec') + officeLine('3.', 1, 'Cena')
  );
  await paste(page, 'text/plain', '\nPrva\n\nDruga');

  const lines = () =>
    panel.locator('.layout-line').evaluateAll((all) =>
      all.map((line) => {
        const { left } = line.querySelector('.layout-run-text')?.getBoundingClientRect() ?? { left: 0 };
        return `${Math.round(left)} ${line.textContent}`;
      })
    );
  // Their numbers are drawn after them.
  await expect
    .poll(async () => (await lines()).map((line) => line.replace(/^\d+ /, '')))
    .toEqual(
      expect.arrayContaining([
        '•Karta',
        'a.original',
        '4.Uplata',
        '2.Rok',
        '◦mesec',
        '3.Cena',
        '4.Prva',
        '6.Druga'
      ])
    );
  const shown = await lines();
  await page.keyboard.press('Control+s');
  await state(page, 'Sačuvano');
  await panel.getByRole('button', { name: 'Zatvori', exact: true }).click();
  await panel.waitFor({ state: 'detached' });
  await page.locator('[data-drive-item-id]', { hasText: 'prilozi.docx' }).dblclick();
  await panel.getByRole('button', { name: 'Uredi' }).click();
  await expect.poll(lines, { timeout: 30_000 }).toEqual(shown);
});

const shape = 'http://schemas.microsoft.com/office/word/2010/wordprocessingShape';
const articles = {
  '[Content_Types].xml': `<Types xmlns="${office}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>${partType('document', 'document.main')}${partType('styles', 'styles')}${partType('numbering', 'numbering')}${partType('header1', 'header')}</Types>`,
  '_rels/.rels': relation('officeDocument', 'word/document.xml'),
  'word/_rels/document.xml.rels': relation('header', 'header1.xml').replace(
    '</',
    `<Relationship Id="r2" Type="${relations}/styles" Target="styles.xml"/><Relationship Id="r3" Type="${relations}/numbering" Target="numbering.xml"/></`
  ),
  'word/styles.xml': `<w:styles ${word}><w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/></w:style><w:style w:type="paragraph" w:styleId="Heading1"><w:name w:val="heading 1"/><w:pPr><w:numPr><w:numId w:val="3"/></w:numPr></w:pPr></w:style></w:styles>`,
  'word/numbering.xml': `<w:numbering ${word}><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/></w:lvl></w:abstractNum><w:num w:numId="3"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
  'word/header1.xml': `<w:hdr ${word}><w:p><w:r><w:drawing><wp:anchor xmlns:wp="${office}/drawingml/2006/wordprocessingDrawing"><wp:extent cx="900000" cy="300000"/><wp:wrapNone/><wp:docPr id="1" name="Okvir"/><a:graphic xmlns:a="${office}/drawingml/2006/main"><a:graphicData uri="${shape}"><wps:wsp xmlns:wps="${shape}"><wps:spPr/><wps:txbx><w:txbxContent><w:p><w:r><w:t>Adresa</w:t></w:r></w:p></w:txbxContent></wps:txbx></wps:wsp></a:graphicData></a:graphic></wp:anchor></w:drawing></w:r><w:r><w:t>Sava</w:t></w:r></w:p></w:hdr>`,
  'word/document.xml': `<w:document ${word} xmlns:r="${relations}"><w:body><w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr><w:r><w:t>Predmet</w:t></w:r></w:p><w:p><w:sdt><w:sdtPr><w:tag w:val="grad"/></w:sdtPr><w:sdtContent><w:r><w:t>Novi Sad</w:t></w:r></w:sdtContent></w:sdt></w:p><w:sectPr><w:headerReference w:type="default" r:id="r1"/></w:sectPr></w:body></w:document>`
};

walk('article numbers, form controls and a letterhead are saved as they are shown', async ({ open }) => {
  const { page, panel } = await openDrive(open);
  await edit(page, panel, 'članovi.docx', articles);
  await panel.locator('.layout-run', { hasText: 'Predmet' }).click();
  for (const key of ['End', 'Enter', 'Enter']) await page.keyboard.press(key);
  await page.keyboard.type('Zakup lokala');
  await panel.locator('.layout-run', { hasText: 'Novi Sad' }).click();
  await page.keyboard.press('Enter');
  await panel.locator('.layout-page-header').first().dblclick();
  // The header begins with a text box.
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('Nova ');
  await page.getByRole('alert').getByText('Tekst u okvirima ovde se ne menja').waitFor();
  await page.keyboard.press('Control+End');
  await page.keyboard.type(' Oprema');
  await state(page, 'Nesačuvane izmene');
  await page.keyboard.press('Control+s');
  await state(page, 'Sačuvano');
  const saved = await download(page, 'word/document.xml');
  expect(saved).toMatch(/Predmet.*<w:numId w:val="0"\/>.*Zakup lokala/s);
  expect(saved.match(/<w:sdt>/g)).toHaveLength(1);
  const header = await download(page, 'word/header1.xml');
  expect(header.replace(/<[^>]*>/g, '')).toContain('Sava Oprema');
  expect(header.match(/Adresa/g)).toHaveLength(1);
});

/** Two paragraphs of the opened file change places behind the editor's back: the merged one would say something else. */
function mixUp() {
  const { postMessage } = Worker.prototype;
  Worker.prototype.postMessage = function (order: { name: string; input: Uint8Array<ArrayBuffer>[] }) {
    const { name, input } = order;
    if (!/^(save|copy)Word$/.test(name)) return postMessage.call(this, order);
    const text = Array.from(input[0]!, (byte) => String.fromCharCode(byte)).join('');
    const [first, second] = Array.from(text.matchAll(/w14:paraId="(\w+)"/g), ([, id]) => id!) as [
      string,
      string
    ];
    const mixed = text.replace(new RegExp(`${first}|${second}`, 'g'), (id) =>
      id === first ? second : first
    );
    const original = Uint8Array.from(mixed, (letter) => letter.charCodeAt(0));
    postMessage.call(this, { ...order, input: [original, ...input.slice(1)] });
  };
}

walk('what can’t be saved is named, and leaves as a copy', async ({ open }) => {
  const { page, panel } = await openDrive(open);
  await edit(page, panel, 'zakup.docx', noted);
  await page.evaluate(mixUp);
  await page.keyboard.type('Nova ');
  await page.keyboard.press('Control+s');
  const note = panel.getByRole('alert').filter({ hasText: 'Pasus „Nova Cena1“ na strani 1' });
  await note.getByRole('button', { name: 'Sačuvaj kopiju' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Sačuvaj kopiju' }).click();
  await page.getByText('Kopija je sačuvana: zakup-copy.docx').waitFor();
  expect(await download(page, 'word/document.xml')).toMatch(/Nova .*Cena.*<w:footnoteReference.*Rok/s);
});

walk('arrows go on from where the user is, and down within a table', async ({ open }) => {
  const { page, panel } = await openDrive(open);
  const line = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;
  const row = (...texts: string[]) =>
    `<w:tr>${texts.map((text) => `<w:tc>${line(text)}</w:tc>`).join('')}</w:tr>`;
  const table = `<w:tbl><w:tblGrid><w:gridCol w:w="4000"/><w:gridCol w:w="4000"/></w:tblGrid>${row('So', '40')}${row('Kim', '90')}</w:tbl>`;
  await edit(page, panel, 'biljke.docx', {
    ...noted,
    'word/document.xml': `<w:document ${word}><w:body>${line('Uvod')}${line('Cena')}${table}${line('Rok')}</w:body></w:document>`
  });
  const run = (text: string) => panel.locator('.layout-run', { hasText: text });
  await run('Rok').click();
  await page.keyboard.press('ArrowUp');
  await run('Uvod').click({ position: { x: 1, y: 5 } });
  for (const key of ['Shift+ArrowDown', 'Delete']) await page.keyboard.press(key);
  await run('40').click();
  for (const key of ['Shift+ArrowDown', 'Delete']) await page.keyboard.press(key);
  await state(page, 'Nesačuvane izmene');
  await page.keyboard.press('Control+s');
  await state(page, 'Sačuvano');
  const saved = await download(page, 'word/document.xml');
  expect(saved.match(/(?<=<w:t[^>]*>)[^<]+/g)).toEqual(['Cena', 'So', 'Kim', 'Rok']);
});

walk('a right click is about what lies there, wherever the cursor was', async ({ open }) => {
  const { page, panel } = await openDrive(open);
  const row = (text: string) => `<w:tr><w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc></w:tr>`;
  const table = `<w:tbl><w:tblGrid><w:gridCol w:w="4000"/></w:tblGrid>${row('So')}${row('Biber')}${row('Kim')}</w:tbl>`;
  await edit(page, panel, 'začini.docx', {
    ...noted,
    'word/document.xml': `<w:document ${word}><w:body>${table}<w:p/></w:body></w:document>`
  });
  await panel.locator('.layout-run', { hasText: 'So' }).click();
  await panel.locator('.layout-run', { hasText: 'Biber' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Obriši red' }).click();
  await panel.locator('.layout-run', { hasText: 'Biber' }).waitFor({ state: 'detached' });
  // Of several selected cells all are meant.
  await panel
    .locator('.layout-run', { hasText: 'So' })
    .dragTo(panel.locator('.layout-run', { hasText: 'Kim' }));
  await panel.locator('.layout-run', { hasText: 'So' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Spoji ćelije' }).click();
  await page.keyboard.press('Control+s');
  await state(page, 'Sačuvano');
  const saved = await download(page, 'word/document.xml');
  expect(saved).toMatch(/w:val="restart".*So.*Kim.*<w:vMerge\/>/s);
  expect(saved).not.toContain('Biber');
});

walk('a new sheet calculates, keeps a half-typed cell and names its sheets', async ({ open }) => {
  const { page, panel } = await makeFile(open, 'Nova tabela');
  for (const value of ['1.120,50', '79.5']) {
    await page.keyboard.type(value);
    await page.keyboard.press('Enter');
  }
  await panel.getByRole('button', { name: 'Izračunaj' }).click();
  await page.getByRole('menuitem', { name: 'Zbir' }).click();
  await panel.getByRole('button', { name: 'Sheet1', exact: true }).dblclick();
  await panel.getByRole('textbox', { name: 'Preimenuj' }).fill('Plate/maj');
  await page.keyboard.press('Enter');
  await page.getByText(/Naziv lista ima najviše 31 znak/).waitFor();
  await panel.getByRole('button', { name: 'Sheet1', exact: true }).dblclick();
  await panel.getByRole('textbox', { name: 'Preimenuj' }).fill('Plate');
  await page.keyboard.press('Enter');
  await panel.getByRole('button', { name: 'Plate', exact: true }).waitFor();

  await state(page, 'Nesačuvane izmene');
  await page.keyboard.press('Control+s');
  await state(page, 'Sačuvano');
  expect(await download(page, 'xl/workbook.xml')).toContain('name="Plate"');
  const sum = async () =>
    /<f>SUM\(A1:A2\)<\/f><v>(.*?)<\/v>/.exec(await download(page, 'xl/worksheets/sheet1.xml'))?.[1];
  expect(await sum()).toBe('1200');

  // Whoever has looked at a sheet types on, and saves without waiting for the sum.
  await panel.getByRole('button', { name: 'Plate', exact: true }).click();
  for (let row = 0; row < 3; row += 1) await page.keyboard.press('ArrowUp');
  await page.keyboard.type('0,5');
  await Promise.all([page.waitForResponse('**/content'), page.keyboard.press('Control+s')]);
  await state(page, 'Sačuvano');
  expect(await sum()).toBe('80');

  await panel.getByRole('button', { name: 'Plate', exact: true }).click();
  await page.keyboard.press('ArrowRight');
  await page.keyboard.type('=SUM(A1;2,5)');
  await page.keyboard.press('Enter');
  await page.keyboard.type('=""=D9');
  await page.keyboard.press('Enter');
  await page.keyboard.type('1. Uvod');
  await Promise.all([page.waitForResponse('**/content'), page.keyboard.press('Control+s')]);
  await state(page, 'Sačuvano');
  const cells = await download(page, 'xl/worksheets/sheet1.xml');
  expect(cells).toContain('<f>SUM(A1,2.5)</f><v>3</v>');
  expect(cells).toContain('<f>&quot;&quot;=D9</f><v>1</v>');
  expect(cells).toContain('>1. Uvod<');
});

walk('an address leads to its cell, also behind the end and in another sheet', async ({ open }) => {
  const { page, panel } = await makeFile(open, 'Nova tabela');
  await panel.getByRole('button', { name: 'Dodaj list' }).click();
  const box = panel.locator('[data-u-comp=defined-name] input');
  const writeAt = async (address: string, value: string) => {
    await box.fill(address);
    for (const key of ['Enter', ...value, 'Enter']) await page.keyboard.press(key);
  };
  // Enter goes on below that cell, not below where somebody wrote with Tab before.
  for (const key of ['a', 'Tab']) await page.keyboard.press(key);
  await writeAt('C5000', 'prvi');
  for (const key of ['b', 'Enter']) await page.keyboard.press(key);
  await writeAt('Sheet1!zz10', 'drugi');
  await writeAt('Nigde', '');
  await page.getByText(/Nema takve ćelije/).waitFor();
  // The next address takes the place of the wrong one.
  await page.keyboard.type('B7:B9');
  for (const key of ['Enter', '3', 'Control+Enter']) await page.keyboard.press(key);
  // A whole row stays chosen when one of its columns goes again.
  await panel.locator('canvas').last().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Dodaj kolonu levo' }).click();
  await box.fill('20:20');
  for (const key of ['Enter', 'Control+z']) await page.keyboard.press(key);
  const bold = panel.getByRole('button', { name: 'Podebljano' });
  await bold.click();
  await expect.poll(() => bold.getAttribute('aria-pressed')).toBe('true');
  await page.keyboard.press('Control+s');
  await state(page, 'Sačuvano');
  expect(await download(page, 'xl/worksheets/sheet-2.xml')).toMatch(/r="C5000".*?>prvi<.*r="C5001".*?>b</);
  expect(await download(page, 'xl/worksheets/sheet1.xml')).toMatch(
    /r="B7"><v>3<.*r="B8"><v>3<.*r="B9"><v>3<.*r="ZZ10".*?>drugi</
  );
});

walk('a formula that is filled down is one in each of its cells, also in the file', async ({ open }) => {
  const { page, panel } = await makeFile(open, 'Nova tabela');
  for (const value of ['2', '3', '4']) {
    await page.keyboard.type(value);
    await page.keyboard.press('Enter');
  }
  for (const key of ['ArrowRight', 'ArrowUp', 'ArrowUp', 'ArrowUp']) await page.keyboard.press(key);
  await page.keyboard.type('=A1*2');
  for (const key of ['Enter', 'ArrowUp', 'Shift+ArrowDown', 'Shift+ArrowDown', 'Control+d'])
    await page.keyboard.press(key);
  // What is typed into several cells at once, too.
  for (const key of ['ArrowRight', 'Shift+ArrowDown', 'Shift+ArrowDown']) await page.keyboard.press(key);
  await page.keyboard.type('=A1*1,20');
  await page.keyboard.press('Control+Enter');
  // Only the frame around the copied cells goes, the sheet stays as large as it was.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.keyboard.press('Control+c');
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toContain('\n');
  await page.keyboard.press('Escape');
  expect(await panel.getByRole('button', { name: 'Pored stranice' }).count()).toBe(1);
  // And so are copied ones.
  for (const key of ['ArrowRight', 'Control+v']) await page.keyboard.press(key);
  await panel.getByText(/^D1:D3 /).waitFor({ state: 'attached' });
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('=SUM(1.000,50;2)');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+s');
  await state(page, 'Sačuvano');
  const cells = await download(page, 'xl/worksheets/sheet1.xml');
  expect(cells).toContain('<f>SUM(1000.5,2)</f><v>1002.5</v>');
  expect(cells).toMatch(/<f>A2\*2<\/f><v>6<.*<f>A2\*1.20<\/f>.*<f>A3\*2<\/f><v>8<.*<f>A3\*1.20<\/f>/);
  expect(cells).toMatch(/<f>B2\*1.20<\/f>.*<f>B3\*1.20<\/f>/);
});

/** The first rows of the columns A and B; the last number is formatted as a text. */
const figures: [string, number][] = [
  ['12,5%', 1234.5],
  ['so', -5.7],
  ['', 46_054],
  ['Šećer', 3]
];
/** What other programs find, too, where Serbian is written. */
const formulas: [formula: string, result: string | undefined][] = [
  ['A1*2', '0.25'],
  ['SUM(B1:B4)', '47285.8'],
  ['TRUNC(B2)', '-5'],
  ['B:B*2', '6'],
  ['-Kurs^2', '1523990.25'],
  ['SUM((B1:B4>0)*B1:B4)', '47291.5'],
  ['SUMIF(B1:B4,">=1.2.2026")', '46054'],
  ['COUNTIF(B1:B4,">2,5")', '3'],
  ['YEAR("1.2.2027")', '2027'],
  ['LEFT(B1,5)', '1234,'],
  ['"Ukupno: "&B1', 'Ukupno: 1234,5'],
  ['TEXT(B1,"#.##0,00")', '1.234,50'],
  ['TEXT(B3,"d. mmmm yyyy.")', '1. februar 2026.'],
  ['SORT(B1:B4)', '-5.7'],
  ['MATCH("",A1:A9,0)', undefined]
];
const sheetNames = `xmlns="${office}/spreadsheetml/2006/main"`;
const encode = (formula: string) =>
  formula.replaceAll('&', '&amp;').replaceAll('>', '&gt;').replaceAll('"', '&quot;');
const lines = formulas.map(([formula], at) => {
  const [text, number] = figures[at] ?? [];
  const style = at === figures.length - 1 ? 1 : 0;
  const named = text ? `<c t="inlineStr"><is><t>${text}</t></is></c>` : '<c/>';
  const cells = `${named}<c s="${style}"><v>${number}</v></c>`;
  return `<row r="${at + 1}">${figures[at] ? cells : ''}<c r="D${at + 1}"><f>${encode(formula)}</f></c></row>`;
});
const calculated = {
  'xl/workbook.xml': `<workbook ${sheetNames} xmlns:r="${relations}"><sheets><sheet name="Cene" sheetId="1" r:id="r1"/></sheets><definedNames><definedName name="Kurs">Cene!$B$1</definedName></definedNames></workbook>`,
  'xl/_rels/workbook.xml.rels': relation('worksheet', 'sheet.xml'),
  'xl/styles.xml': `<styleSheet ${sheetNames}><fonts><font/></fonts><fills><fill/></fills><borders><border/></borders><cellXfs><xf/><xf numFmtId="49"/></cellXfs></styleSheet>`,
  'xl/sheet.xml': `<worksheet ${sheetNames}><sheetData>${lines.join('')}</sheetData></worksheet>`
};

walk('formulas calculate as elsewhere, and what is typed stays what it was', async ({ open }) => {
  const { page, panel } = await openDrive(open);
  await edit(page, panel, 'cene.xlsx', calculated);
  const type = async (...values: string[]) => {
    for (const value of values) {
      await page.keyboard.type(value);
      await page.keyboard.press('Enter');
    }
  };
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('ArrowRight');
  await type('1.234,50 RSD', '4.15.2', '=SUM(B1:B2*2)', '=if(b1>2,50;"veći";"manji")');
  // To the end of the sheet, and on.
  await page.keyboard.press('Control+ArrowDown');
  await type('prvi', 'drugi');
  await state(page, 'Nesačuvane izmene');
  await page.keyboard.press('Control+s');
  await state(page, 'Sačuvano');

  const cells = await download(page, 'xl/sheet.xml');
  const resultOf = (row: number) =>
    new RegExp(`<c r="D${row}"[^>]*><f[^>]*>[^<]*</f><v>([^<]*)`).exec(cells)?.[1];
  expect(formulas.map(([formula], at) => [formula, resultOf(at + 1)])).toEqual(formulas);
  expect(cells).toMatch(/<c r="C1" s="\d+"><v>1234.5</);
  expect(cells).toMatch(/<c r="C2" t="inlineStr">.*?>4\.15\.2</);
  expect(cells).toContain('<f t="array" ref="C3">SUM(B1:B2*2)</f><v>2457.6</v>');
  expect(cells).toContain('<f>IF(B1&gt;2.50,&quot;veći&quot;,&quot;manji&quot;)</f><v>veći</v>');
  expect(cells).toMatch(/<c r="C1000".*?>prvi<.*<c r="C1001".*?>drugi</);
});

const tableOf = (cells: string[]) => `<table><tr>${cells.join('')}</tr></table>`;
/** What stands in the clipboard: of two spreadsheet programs, of a text and of a web page. */
const tables = [
  tableOf([
    '<td sdval="0,125" sdnum="9242;0;0%"><font>13%</font></td>',
    '<td sdval="46419" sdnum="1031;0;TT.MM.JJJJ"><b>01.02.2027</b></td>',
    '<td sdval="1234,5678" sdnum="9242;0;#.##0,00 &quot;RSD&quot;">1.234,57 RSD</td>',
    '<td>2027</td><td><font><br></font></td>'
  ]),
  `<style>.text { mso-number-format:"\\@"; }</style>${tableOf(['<td class="text">10.100</td>', '<td>-  125,00</td>'])}`,
  tableOf(['0641234567', '31.4.2027', '1.234,50'].map((text) => `<td><p><span>${text}</span></p></td>`)),
  tableOf(['<td>4.15.2</td>', '<td>15.3.2027.<br></td>'])
];
const held = [
  ['0.125 0%', '46419 dd.mm.yyyy', '1234.5678 #,##0.00 "RSD"', '"2027"'],
  ['"10.100" @', '-125'],
  ['"0641234567"', '"31.4.2027"', '1234.5 #,##0.00'],
  ['"4.15.2"', '46461 d.m.yyyy.'],
  ['"=B1+15" dd.mm.yyyy', '"=F1+1"']
];

/** What the cells of the first sheet hold, and how they show it. */
function cellsIn(file: Uint8Array) {
  const { sheets, styles } = readWorkbook(file);
  return Object.values(Object.values(sheets)[0]!.cellData!).map((row) =>
    Object.values(row as Record<string, ICellData>)
      .filter(({ f, v }) => f ?? v)
      .map(({ f, v, s }) => `${JSON.stringify(f ?? v)} ${styles[s as string]?.n?.pattern ?? ''}`.trim())
  );
}

walk('pasted tables keep what their cells hold, also in the next workbook', async ({ open }) => {
  const { page, panel } = await makeFile(open, 'Nova tabela');
  const goTo = async (address: string) => {
    await panel.getByRole('textbox', { name: 'Adresa ćelije' }).fill(address);
    await page.keyboard.press('Enter');
  };
  for (const [at, table] of tables.entries()) {
    await goTo(`A${at + 1}`);
    await paste(page, 'text/html', table);
  }
  await goTo(`A${tables.length + 1}`);
  await page.keyboard.type('=B1+15');
  await page.keyboard.press('Tab');
  await page.keyboard.type('=F1+1');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+s');
  await state(page, 'Sačuvano');
  expect(cellsIn(await downloadFile(page))).toEqual(held);

  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await goTo('A1:D5');
  await page.keyboard.press('Control+c');
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toContain('13%');
  const other = await makeFile(open, 'Nova tabela');
  await other.page.keyboard.press('Control+v');
  await state(other.page, 'Nesačuvane izmene');
  await other.page.keyboard.press('Control+s');
  await state(other.page, 'Sačuvano');
  // What is calculated from cells that stayed behind keeps its value.
  expect(cellsIn(await downloadFile(other.page))).toEqual(held.with(-1, [held.at(-1)![0]!, '1']));
});

walk('arrows choose the cells of a formula, and end one that is complete', async ({ open }) => {
  const { page } = await makeFile(open, 'Nova tabela');
  const write = async (...steps: string[]) => {
    for (const step of steps) {
      if (/^[A-Z][a-z]+[A-Z]|^Enter$/.test(step)) await page.keyboard.press(step);
      else await page.keyboard.type(step);
    }
  };
  await write('10', 'Enter', '20', 'ArrowRight');
  await write('=', 'ArrowLeft', '-', 'ArrowLeft', 'ArrowUp', 'Enter');
  await write('=A1*20%', 'ArrowDown', '=A2', 'ArrowRight', '123456789,5', 'Enter');

  // A second save is asked for while the first one runs. It begins when the next cell is half typed.
  let release = () => {};
  const held = new Promise<void>((resolve) => (release = resolve));
  await page.route('**/content', (route) => held.then(() => route.continue()), { times: 1 });
  let saves = 0;
  page.on('response', (response) => void (saves += Number(response.url().endsWith('/content'))));
  await page.keyboard.press('Control+s');
  await state(page, 'Čuva se…');
  await write('pr', 'Enter');
  await page.keyboard.press('Control+s');
  await write('dru');
  release();
  await expect.poll(() => saves, { timeout: 30_000 }).toBe(2);
  await write('gi', 'Enter');
  await page.keyboard.press('Control+s');
  await state(page, 'Sačuvano');
  const cells = await download(page, 'xl/worksheets/sheet1.xml');
  expect(cells).toMatch(/r="B2"><f>A2-A1<.*r="B3"><f>A1\*20%<\/f><v>2<.*r="B4"><f>A2</);
  expect(cells).toMatch(/r="C4"><v>123456789.5<.*r="C5".*?>pr<.*r="C6".*?>drugi</);
});

walk('who works in a filtered list means the rows that he sees', async ({ open }) => {
  const { page, panel } = await openDrive(open);
  const row = (value: number, isHidden = '') => `<row${isHidden}><c><v>${value}</v></c></row>`;
  const list = `${row(2027)}${row(10)}${row(20, ' hidden="1"')}${row(30)}`;
  const chosen = '<filters><filter val="10"/><filter val="30"/></filters>';
  const filter = `<autoFilter ref="A1:A4"><filterColumn colId="0">${chosen}</filterColumn></autoFilter>`;
  await edit(page, panel, 'spisak.xlsx', {
    ...calculated,
    'xl/sheet.xml': `<worksheet ${sheetNames}><sheetData>${list}</sheetData>${filter}</worksheet>`
  });
  for (const key of ['ArrowDown', 'Shift+ArrowDown', 'Delete']) await page.keyboard.press(key);
  await page.keyboard.press('ArrowRight');
  await page.keyboard.type('=SUM(A2:A4)-SUBTOTAL(9;A2:A4)');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+s');
  await state(page, 'Sačuvano');
  const cells = await download(page, 'xl/sheet.xml');
  expect(cells).toMatch(/SUBTOTAL\(9,A2:A4\)<\/f><v>20<.*hidden="1".*?<v>20</);
  expect(cells).not.toContain('<v>30<');
});
