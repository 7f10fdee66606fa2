import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import {
  decodePDFRawStream,
  degrees,
  PDFArray,
  PDFBool,
  PDFDict,
  PDFDocument,
  PDFHexString,
  PDFName,
  PDFNumber,
  PDFString,
  PDFWriter,
  type PDFRawStream,
  type PDFRef
} from '@cantoo/pdf-lib';
import { expect, test, vi } from 'vitest';
import { readDocument } from '../reading/read-document.ts';
import { appendChanges, NotAppendable } from './append-changes.ts';
import { changePages, extractPage, type PageChange } from './change-pages.ts';
import { drawTypedText } from './draw-free-text.ts';
import { addBookmark } from './outline.ts';
import {
  annotationsOf,
  contentOf,
  drawingOf,
  fieldsOf,
  nameIn,
  numberIn,
  permittedAdditions,
  textIn,
  type Annotation
} from './pdf-objects.ts';
import { prepareRedaction } from './prepare-redaction.ts';
import { cleanRedacted } from './redaction.ts';

const font = import.meta.resolve('@expo-google-fonts/roboto/400Regular/Roboto_400Regular.ttf');
const fonts = { roboto: { '': async () => new Uint8Array(readFileSync(fileURLToPath(font))) } };

async function textOf(pdf: Uint8Array) {
  const read = await readDocument({ file: pdf, name: 'a.pdf' });
  return read.isRead ? read.text : read.reason;
}

/** A page for each text, the first with a field "Ime". */
async function makePdf(...texts: string[]) {
  const document = await PDFDocument.create();
  for (const text of texts) document.addPage([300, 200]).drawText(text, { x: 20, y: 150, size: 12 });
  const field = document.getForm().createTextField('Ime');
  field.addToPage(document.getPage(0), { x: 20, y: 20, width: 200, height: 20 });
  return document.save({ useObjectStreams: false });
}

async function edit(pdf: Uint8Array, change: (document: PDFDocument) => void) {
  const document = await PDFDocument.load(pdf);
  change(document);
  return document.save({ useObjectStreams: false });
}

function annotate(document: PDFDocument, entries: Record<string, unknown>): PDFRef {
  const annotation = document.context.obj({ Type: 'Annot', Rect: [20, 60, 280, 100], ...entries } as never);
  const reference = document.context.register(annotation as never);
  document.getPage(0).node.addAnnot(reference);
  return reference;
}
const typed = (text: string) => ({
  Subtype: 'FreeText',
  NM: PDFString.of('a'),
  Contents: PDFHexString.fromText(text),
  DA: PDFString.of('/Helv 12 Tf 0 g')
});
const styles = { a: {} };
const named = (name: string) => PDFName.of(name);

test.each<[PageChange, string]>([
  [{ type: 'move', page: 1, target: 3 }, 'Dva Tri Jedan'],
  [{ type: 'move', page: 3, target: 1 }, 'Tri Jedan Dva'],
  [{ type: 'duplicate', page: 2 }, 'Jedan Dva Dva Tri'],
  [{ type: 'delete', page: 2 }, 'Jedan Tri'],
  [{ type: 'insert', page: 1 }, 'Jedan Dva Tri']
])('pages change their order: %o', async (change, texts) => {
  const changed = await changePages(await makePdf('Jedan', 'Dva', 'Tri'), change);
  expect((await textOf(changed)).split(/\s+/).join(' ')).toBe(texts);
});

test.each<[string, (pages: PDFDict, catalog: PDFDict) => void, string]>([
  [
    'that doesn’t say what a page is',
    (pages) => pages.lookup(named('Kids'), PDFArray).lookup(0, PDFDict).delete(named('Type')),
    'Jedan Dva'
  ],
  [
    'whose only page is no list',
    (pages, catalog) => catalog.set(named('Pages'), pages.lookup(named('Kids'), PDFArray).get(1)),
    'Dva'
  ],
  [
    'with something else in place of a page',
    (pages) => pages.lookup(named('Kids'), PDFArray).set(0, PDFNumber.of(1)),
    'Dva'
  ]
])('a damaged file %s is saved as it is shown', async (_kind, damage, texts) => {
  const { context, catalog } = await PDFDocument.load(await makePdf('Jedan', 'Dva'));
  damage(catalog.lookup(named('Pages'), PDFDict), catalog);
  const pdf = await PDFWriter.forContext(context, Infinity).serializeToBuffer();
  expect((await textOf(await drawTypedText(pdf, fonts))).trim().split(/\s+/).join(' ')).toBe(texts);
});

test('a page turns to the left, also from upright', async () => {
  const turned = await changePages(await makePdf('Jedan'), { type: 'rotate', page: 1, by: -90 });
  expect((await PDFDocument.load(turned)).getPage(0).getRotation().angle).toBe(270);
});

test('a deleted page leaves nothing behind, and the only one stays', async () => {
  const pdf = await edit(await makePdf('Jedan', 'Dva'), (document) =>
    document.getForm().getTextField('Ime').setText('Tajno')
  );
  const rest = await changePages(pdf, { type: 'delete', page: 1 });
  const { context } = await PDFDocument.load(rest);
  const texts = context.enumerateIndirectObjects().map(([, object]) => object.toString());
  expect(texts.join()).not.toMatch(/Tajno|Ime/);
  await expect(changePages(rest, { type: 'delete', page: 1 })).rejects.toMatchObject({ code: 'ONLY_PAGE' });
  await expect(extractPage(rest, 2)).rejects.toMatchObject({ code: 'NO_SUCH_PAGE' });
  const noPdf = new TextEncoder().encode('Nije PDF');
  await expect(changePages(rest, { type: 'import', page: 1, bytes: noPdf })).rejects.toMatchObject({
    code: 'UNREADABLE'
  });
});

test('a page taken out of a file brings no other one along, though it links to it', async () => {
  const pdf = await edit(await makePdf('Sadržaj', 'Tajno'), (document) =>
    annotate(document, { Subtype: 'Link', Dest: [document.getPage(1).ref, 'Fit'] })
  );
  const { context } = await PDFDocument.load(await extractPage(pdf, 1));
  const pages = context
    .enumerateIndirectObjects()
    .filter(([, object]) => /Type \/Page\b/.test(String(object)));
  expect(pages).toHaveLength(1);
});

test('a note on a copied page has a name of its own, so that it can be changed alone', async () => {
  const pdf = await edit(await makePdf('Jedan'), (document) => void annotate(document, typed('Beleska')));
  const document = await PDFDocument.load(await changePages(pdf, { type: 'duplicate', page: 1 }));
  const names = [0, 1].flatMap((page) =>
    annotationsOf(document, page).map(({ dictionary }) => textIn(dictionary, 'NM'))
  );
  expect(new Set(names.filter(Boolean)).size).toBe(2);
});

test('a form that is merged or taken out can still be filled in', async () => {
  const form = await edit(await makePdf('Jedan', 'Dva'), (document) => {
    for (const [page, name, value] of [
      [0, 'Osoba.Grad', 'Niš'],
      [1, 'Osoba.Plata', 'Tajno']
    ] as const) {
      const field = document.getForm().createTextField(name);
      field.addToPage(document.getPage(page), { x: 20, y: 50 });
      field.acroField.dict.set(PDFName.of('V'), PDFHexString.fromText(value));
    }
  });
  const valuesIn = async (pdf: Uint8Array) =>
    fieldsOf(await PDFDocument.load(pdf)).map(({ name, dictionary }) => [name, textIn(dictionary, 'V')]);
  const own = [
    ['Ime', ''],
    ['Osoba.Grad', 'Niš'],
    ['Osoba.Plata', 'Tajno']
  ];
  // Fields of one name would hold one value.
  expect(await valuesIn(await changePages(form, { type: 'import', page: 1, bytes: form }))).toEqual([
    ...own,
    ['Ime 2', ''],
    ['Osoba 2.Grad', 'Niš'],
    ['Osoba 2.Plata', 'Tajno']
  ]);
  const page = await extractPage(form, 1);
  expect(await valuesIn(page)).toEqual(own.slice(0, 2));
  const { context } = await PDFDocument.load(page);
  const objects = context.enumerateIndirectObjects().map(([, object]) => String(object));
  expect(objects.join()).not.toContain(PDFHexString.fromText('Tajno').asString());
});

test.each<[PageChange | 'merge', labels: string, bookmarks: string]>([
  [{ type: 'move', page: 3, target: 1 }, '0 D1, 1 r1', 'A2 B3 C1'],
  [{ type: 'delete', page: 2 }, '0 r1, 1 D1', 'A1 C2'],
  [{ type: 'insert', page: 1 }, '0 r1, 1 , 2 r2, 3 D1', 'A1 B3 C4'],
  [{ type: 'duplicate', page: 1 }, '0 r1, 1 r1, 3 D1', 'A1 B3 C4'],
  ['merge', '0 r1, 1 r1, 3 D1, 4 r2, 5 D1', 'A1 A2 B3 C4 B5 C6']
])('labels and bookmarks follow their pages: %o', async (change, labels, bookmarks) => {
  let pdf: Uint8Array = await makePdf('Jedan', 'Dva', 'Tri');
  for (const [index, title] of ['A', 'B', 'C'].entries()) pdf = await addBookmark(pdf, title, index + 1);
  pdf = await edit(pdf, ({ catalog, context }) =>
    catalog.set(PDFName.of('PageLabels'), context.obj({ Nums: [0, { S: 'r' }, 2, { S: 'D' }] }))
  );
  const merge: PageChange = { type: 'import', page: 1, bytes: pdf };
  const document = await PDFDocument.load(await changePages(pdf, change === 'merge' ? merge : change));
  const { catalog, context } = document;
  const ranges = catalog.lookup(PDFName.of('PageLabels'), PDFDict).lookup(PDFName.of('Nums'), PDFArray);
  const listed = ranges.asArray().map((entry) => {
    const range = context.lookup(entry);
    return range instanceof PDFDict ? `${nameIn(range, 'S')}${numberIn(range, 'St') ?? ''}` : String(range);
  });
  expect(listed.join(' ').replace(/ (?=\d+ \D|\d+ $)/g, ', ')).toBe(labels);

  const pages = document.getPages().map(({ ref }) => ref);
  const found: string[] = [];
  let item = catalog.lookup(PDFName.of('Outlines'), PDFDict).lookupMaybe(PDFName.of('First'), PDFDict);
  for (; item; item = item.lookupMaybe(PDFName.of('Next'), PDFDict)) {
    const page = item.lookup(PDFName.of('Dest'), PDFArray).get(0) as PDFRef;
    found.push(`${textIn(item, 'Title')}${pages.indexOf(page) + 1}`);
  }
  expect(found.join(' ')).toBe(bookmarks);
});

test('a bookmark comes behind the others and opens a closed outline', async () => {
  const pdf = await addBookmark(await makePdf('Jedan', 'Dva'), ' Član 1 ', 1);
  const closed = await edit(pdf, (document) => {
    const outline = document.context.lookup(document.catalog.get(PDFName.of('Outlines'))) as never as Map<
      unknown,
      unknown
    >;
    outline.set(PDFName.of('Count'), document.context.obj(-2));
  });
  const { catalog } = await PDFDocument.load(await addBookmark(closed, 'Član 2', 2));
  expect(String(catalog.lookup(PDFName.of('Outlines')))).toMatch(/\/Count 3/);
  await expect(addBookmark(pdf, '  ', 1)).rejects.toThrow('A bookmark name is required');
  await expect(addBookmark(pdf, 'A', 3)).rejects.toThrow('Invalid bookmark page');
});

test('typed text and fields show all letters', async () => {
  const pdf = await edit(await makePdf('Jedan'), (document) => {
    annotate(document, typed('Čačak и Ниш'));
    document
      .getForm()
      .getTextField('Ime')
      .acroField.dict.set(PDFName.of('V'), PDFHexString.fromText('Đorđe'));
    // Typed over formatted text, whose format the field still has.
    const street = document.getForm().createTextField('Ulica');
    street.addToPage(document.getPage(0), { x: 20, y: 45, width: 200, height: 20 });
    street.acroField.dict.set(PDFName.of('V'), PDFHexString.fromText('Žitna'));
    street.acroField.dict.set(PDFName.of('RV'), PDFString.of('<body><b>Glavna</b></body>'));
    street.acroField.dict.set(PDFName.of('Ff'), PDFNumber.of(1 << 25));
  });
  const drawn = await textOf(await drawTypedText(pdf, fonts, { styles: { a: { isUnderlined: true } } }));
  expect(drawn).toContain('Čačak и Ниш');
  expect(drawn).toContain('Đorđe');
  expect(drawn).toContain('Žitna');
});

test('notes that nobody has touched keep the drawing of another program', async () => {
  const content = '1 0 0 RG 3 w 2 2 256 36 re S';
  const note = { ...typed('Okvir'), NM: undefined };
  const own = await edit(await makePdf('Jedan'), (document) => {
    const drawing = document.context.register(document.context.flateStream(content));
    annotate(document, { ...note, AP: { N: drawing } });
  });
  // Deleted and brought back: the engine draws it in its own way.
  const edited = await edit(own, (document) => {
    document.getPage(0).node.Annots()!.remove(1);
    const drawing = document.context.register(document.context.flateStream('BT (Okvir) Tj ET'));
    annotate(document, { ...note, NM: PDFString.of('b'), AP: { N: drawing } });
    annotate(document, typed('Čačak'));
  });
  const drawn = await drawTypedText(edited, fonts, { styles, before: () => PDFDocument.load(own) });
  expect(await textOf(drawn)).toContain('Čačak');
  const [, { dictionary }] = annotationsOf(await PDFDocument.load(drawn), 0) as [Annotation, Annotation];
  expect(contentOf(drawingOf(dictionary))).toBe(content);
});

test('what came without a drawing is left to the reader', async () => {
  const form = await edit(await makePdf('Jedan'), (document) => {
    const list = document.getForm().createDropdown('Grad');
    list.addToPage(document.getPage(0), { x: 20, y: 90, width: 200, height: 20 });
  });
  const pdf = await edit(form, (document) => {
    annotationsOf(document, 0)[1]!.dictionary.delete(PDFName.of('AP'));
    annotate(document, { Subtype: 'Ink', InkList: [[30, 70, 90, 80]] });
  });
  const drawn = await edit(pdf, (document) => {
    // As the engine does it.
    const look = document.context.register(document.context.flateStream('0 0 9 9 re f'));
    for (const { dictionary } of annotationsOf(document, 0).slice(1)) {
      dictionary.set(PDFName.of('AP'), document.context.obj({ N: look }));
      if (nameIn(dictionary, 'Subtype') === 'Ink')
        dictionary.set(PDFName.of('Rect'), document.context.obj([19, 59, 281, 101]));
    }
  });
  const saved = await PDFDocument.load(
    await drawTypedText(drawn, fonts, { before: () => PDFDocument.load(pdf) })
  );
  const [, ...others] = annotationsOf(saved, 0);
  expect(others.map(({ dictionary }) => drawingOf(dictionary))).toEqual([undefined, undefined]);
});

test('signs that a font lacks are drawn with another, or named', async () => {
  const pdf = await edit(await makePdf('Jedan'), (document) => {
    annotate(document, typed('Čačak ✓ 中'));
    const field = document.getForm().getTextField('Ime').acroField.dict;
    field.set(PDFName.of('V'), PDFHexString.fromText('✗'));
  });
  const onmissing = vi.fn();
  expect(await textOf(await drawTypedText(pdf, fonts, { styles, onmissing }))).toMatch(/Čačak ✓[^]*✗/);
  expect(onmissing).toHaveBeenCalledWith(['中']);
});

test('an answer is seen in each place of its field', async () => {
  const pdf = await edit(await makePdf('Jedan', 'Dva'), (document) => {
    const field = document.getForm().getTextField('Ime');
    field.addToPage(document.getPage(1));
    field.acroField.dict.set(PDFName.of('V'), PDFHexString.fromText('Ana'));
  });
  expect((await textOf(await drawTypedText(pdf, fonts))).match(/Ana/g)).toHaveLength(2);
});

test('a filled-in field keeps its frame', async () => {
  const frameOf = (document: PDFDocument) =>
    document.getForm().getTextField('Ime').acroField.getWidgets()[0]!;
  const pdf = await edit(await makePdf('Jedan'), (document) => {
    document
      .getForm()
      .getTextField('Ime')
      .acroField.dict.set(PDFName.of('V'), PDFHexString.fromText('Đorđe'));
    // Many programs tell neither its width nor its style, which then are the usual ones.
    frameOf(document).dict.delete(PDFName.of('BS'));
    frameOf(document).getOrCreateAppearanceCharacteristics().setBorderColor([0.5]);
  });
  const drawn = await PDFDocument.load(await drawTypedText(pdf, fonts));
  const drawing = drawn.context.lookup(frameOf(drawn).getNormalAppearance()) as PDFRawStream;
  expect(new TextDecoder().decode(decodePDFRawStream(drawing).decode())).toContain('0.5 G\n1 w');
});

test('no reader draws a filled-in form anew, with fonts that lack its letters', async () => {
  const pdf = await edit(await makePdf('Jedan'), (document) => {
    const { context } = document;
    const form = document.getForm();
    const other = form.createTextField('Mesto');
    other.addToPage(document.getPage(0));
    const values = { Ime: 'Đorđe', Mesto: 'Paris' };
    for (const [name, value] of Object.entries(values))
      form.getTextField(name).acroField.dict.set(PDFName.of('V'), PDFHexString.fromText(value));
    const empty = context.register(
      context.flateStream('/Tx BMC EMC', { Subtype: 'Form', BBox: [0, 0, 9, 9] })
    );
    other.acroField.getWidgets()[0]!.setNormalAppearance(empty);
    form.acroForm.dict.set(PDFName.of('NeedAppearances'), PDFBool.True);
  });
  const drawn = await drawTypedText(pdf, fonts);
  expect(await textOf(drawn)).toMatch(/Paris[^]*Đorđe/);
  expect((await PDFDocument.load(drawn)).getForm().acroForm.dict.has(PDFName.of('NeedAppearances'))).toBe(
    false
  );
});

test('what the engine wrote into a field with a two-byte font is seen again', async () => {
  const fill = (pdf: Uint8Array, value: string, change?: (drawing: PDFRawStream) => void) =>
    edit(pdf, (document) => {
      const { acroField } = document.getForm().getTextField('Ime');
      acroField.dict.set(PDFName.of('V'), PDFHexString.fromText(value));
      const drawing = document.context.lookup(acroField.getWidgets()[0]!.getNormalAppearance());
      change?.(drawing as PDFRawStream);
    });
  const named = await drawTypedText(await fill(await makePdf('Jedan'), 'Đorđe'), fonts);
  const renamed = await fill(named, 'Milica', (drawing) => {
    const font = drawing.dict.lookup(PDFName.of('Resources'), PDFDict).lookup(PDFName.of('Font'), PDFDict);
    const contents = new TextEncoder().encode(`BT ${String(font.keys()[0])} 12 Tf 2 4 Td (Milica) Tj ET`);
    Object.assign(drawing, { contents });
    drawing.dict.delete(PDFName.of('Filter'));
  });
  expect(await textOf(renamed)).not.toContain('Milica');
  expect(await textOf(await drawTypedText(renamed, fonts))).toContain('Milica');
});

test.each([
  ['in one line', 0],
  ['in many', 1 << 12]
])('a field may hold a whole book %s', async (_form, flags) => {
  const pdf = await edit(await makePdf('Jedan'), (document) => {
    const { dict } = document.getForm().getTextField('Ime').acroField;
    dict.set(PDFName.of('V'), PDFHexString.fromText(`Žabac ${'i princeza '.repeat(15_000)}`));
    dict.set(PDFName.of('Ff'), PDFNumber.of(flags));
    dict.set(PDFName.of('DA'), PDFString.of('/Helv 0 Tf 0 g'));
    annotate(document, typed('Čačak'));
  });
  expect(await textOf(await drawTypedText(pdf, fonts, { styles }))).toMatch(/Čačak[^]*Žabac/);
});

test('a field that nobody has touched keeps the drawing that another program gave it', async () => {
  const write = (document: PDFDocument, value: string) =>
    document.getForm().getTextField('Ime').acroField.dict.set(PDFName.of('V'), PDFHexString.fromText(value));
  const drawn = await drawTypedText(
    await edit(await makePdf('Jedan'), (pdf) => void write(pdf, 'Đorđe')),
    fonts
  );
  const own = await edit(drawn, (document) => {
    const [widget] = document.getForm().getTextField('Ime').acroField.getWidgets();
    const drawing = document.context.lookup(widget!.getNormalAppearance()) as PDFRawStream;
    Object.assign(drawing, { contents: new TextEncoder().encode('0 0 9 9 re f') });
    drawing.dict.delete(PDFName.of('Filter'));
  });
  const before = () => PDFDocument.load(own);
  expect(await textOf(await drawTypedText(own, fonts, { before }))).not.toContain('Đorđe');
  const filled = await edit(own, (document) => void write(document, 'Đurđa'));
  expect(await textOf(await drawTypedText(filled, fonts, { before }))).toContain('Đurđa');
});

test('text typed on a turned page stands as the page is read', async () => {
  const pdf = await edit(await makePdf('Jedan'), (document) => {
    document.getPage(0).setRotation(degrees(90));
    annotate(document, {
      ...typed('Uspravno'),
      Rect: [100, 40, 118, 160],
      EPDFRotate: 90,
      EPDFUnrotatedRect: [49, 91, 169, 109]
    });
  });
  const read = await readDocument({ file: await drawTypedText(pdf, fonts, { styles }), name: 'a.pdf' });
  const word = read.isRead ? read.pages[0]!.words.find(({ text }) => text === 'Uspravno') : undefined;
  expect(word!.w).toBeGreaterThan(word!.h);
});

test('what is added to a signed file stands behind its old bytes', async () => {
  const pdf = await edit(await makePdf('Jedan'), (document) => {
    annotate(document, { Subtype: 'Text', Contents: PDFHexString.fromText('Stara napomena') });
  });
  const edited = await edit(pdf, (document) => {
    annotate(document, typed('Šta je novo'));
    document.getForm().getTextField('Ime').setText('Ana');
  });
  const result = await appendChanges(pdf, edited, fonts, { styles });
  expect(result.subarray(0, pdf.length)).toEqual(pdf);
  expect(await textOf(result)).toMatch(/Šta je novo[^]*Ana/);
  const { length } = (await PDFDocument.load(result)).getPage(0).node.Annots()!.asArray();
  expect(length).toBe(3);
  expect(await appendChanges(pdf, pdf, fonts)).toBe(pdf);
  await expect(appendChanges(pdf, await makePdf('A', 'B'), fonts)).rejects.toThrow(NotAppendable);

  // A deleted field is off the page alone, and another may have got its name.
  const without = await edit(pdf, (document) => document.getPage(0).node.delete(named('Annots')));
  const back = await edit(without, (document) => {
    const field = document.context.obj({ FT: 'Tx', T: PDFString.of('Ime') });
    const parent = document.context.register(field);
    const widget = annotate(document, { Subtype: 'Widget', Parent: parent });
    field.set(named('Kids'), document.context.obj([widget]));
    document.catalog.lookup(named('AcroForm'), PDFDict).lookup(named('Fields'), PDFArray).push(parent);
  });
  const twice = await edit(pdf, (document) => {
    document.getForm().getTextField('Ime').addToPage(document.getPage(0));
  });
  const once = await edit(twice, (document) => document.getPage(0).node.Annots()!.remove(0));
  const fieldsIn = async (edited: Uint8Array, original = pdf) => {
    const document = await PDFDocument.load(await appendChanges(original, edited, fonts));
    const kinds = annotationsOf(document, 0).map(({ dictionary }) => nameIn(dictionary, 'Subtype'));
    return [fieldsOf(document).length, kinds.filter((kind) => kind === 'Widget').length];
  };
  expect(await fieldsIn(without)).toEqual([0, 0]);
  expect(await fieldsIn(back)).toEqual([1, 1]);
  expect(await fieldsIn(pdf, twice)).toEqual([1, 1]);
  expect(await fieldsIn(once, twice)).toEqual([1, 1]);

  const other = await edit(pdf, (document) => {
    const { dict } = document.getForm().getTextField('Ime').acroField;
    const [widget] = document.getForm().getTextField('Ime').acroField.getWidgets();
    widget!.setRectangle({ x: 50, y: 90, width: 100, height: 20 });
    dict.set(named('T'), PDFString.of('Prezime'));
  });
  expect(await fieldsIn(other)).toEqual([1, 1]);
  const form = (await PDFDocument.load(await appendChanges(pdf, other, fonts))).getForm();
  expect(form.getTextField('Prezime').acroField.getWidgets()[0]!.getRectangle().x).toBe(50);
});

test('a form says which of its boxes is ticked', async () => {
  const before = await edit(await makePdf('Jedan'), (document) => {
    const answer = document.getForm().createRadioGroup('Odgovor');
    for (const name of ['Da', 'Ne']) answer.addOptionToPage(name, document.getPage(0));
  });
  // The engine tells an answer by its place, also once no box is ticked any more.
  for (const [tick, answer] of [
    ['Ne', '/Ne'],
    ['Off', '/Off']
  ]) {
    const edited = await edit(before, (document) => {
      const { acroField } = document.getForm().getRadioGroup('Odgovor');
      acroField.dict.set(named('V'), named('1'));
      acroField.getWidgets()[1]!.setAppearanceState(named(tick!));
    });
    const written = await drawTypedText(edited, fonts, { before: () => PDFDocument.load(before) });
    const group = (await PDFDocument.load(written)).getForm().getRadioGroup('Odgovor');
    expect(String(group.acroField.dict.get(named('V')))).toBe(answer);
  }
});

test.each([
  ['nobody has signed', undefined, undefined],
  ['everybody may add to', 3, null],
  ['its first signer has closed', 1, { P: 1 }],
  ['its first signer leaves open to answers and signatures', 2, { Type: 'TransformParams' }]
])('what a file takes that %s', async (_kind, permitted, limit) => {
  const document = await PDFDocument.create();
  document.addPage();
  const { catalog, context } = document;
  if (limit !== undefined) {
    const signature = context.register(
      context.obj({
        Type: 'Sig',
        ...(limit && { Reference: [{ TransformMethod: 'DocMDP', TransformParams: limit }] })
      })
    );
    const field = context.register(context.obj({ FT: 'Sig', T: PDFString.of('Potpis'), V: signature }));
    catalog.set(PDFName.of('AcroForm'), context.obj({ Fields: [field] }));
    if (limit) catalog.set(PDFName.of('Perms'), context.obj({ DocMDP: signature }));
  }
  expect(permittedAdditions(document)).toBe(permitted);
});

test('redaction also takes comments, answers and fields on the marked area', async () => {
  const pdf = await edit(await makePdf('Jedan'), (document) => {
    const comment = annotate(document, { Subtype: 'Text', Contents: PDFString.of('covered') });
    annotate(document, {
      Subtype: 'Text',
      Rect: [0, 0, 5, 5],
      IRT: comment,
      Contents: PDFString.of('answer')
    });
    annotate(document, { Subtype: 'Text', Rect: [0, 180, 5, 190], Contents: PDFString.of('apart') });
    annotate(document, { Subtype: 'Redact', Rect: [10, 10, 290, 80] });
    document.getForm().getTextField('Ime').setText('secret');
  });
  const { areas } = await prepareRedaction(pdf);
  expect(areas).toEqual([{ page: 1, box: [10, 10, 290, 80] }]);
  const { context } = await PDFDocument.load(await cleanRedacted(pdf, areas, []));
  const texts = context.enumerateIndirectObjects().map(([, object]) => object.toString());
  expect(texts.join()).toContain('apart');
  expect(texts.join()).not.toMatch(/covered|answer|secret|Redact/);
});

test('what repeats redacted text in bookmarks and facts about the file goes as well', async () => {
  const titles = ['Plata: Petar Petrović, 4711', 'Predmet i trajanje ugovora', 'Petrovićeva adresa'];
  let pdf: Uint8Array = await makePdf('Jedan');
  for (const title of titles) pdf = await addBookmark(pdf, title, 1);
  pdf = await edit(pdf, (document) => {
    document.setTitle('Aneks za Petra, PETROVIĆ 4711');
    document.setSubject('Otkaz zbog bolesti');
    document.catalog.set(
      PDFName.of('Metadata'),
      document.context.register(document.context.flateStream('<dc:title>Aneks 4711</dc:title>'))
    );
  });
  const removed = ['Petar Petrović iz ugovora 4711', 'dobija otkaz zbog bolesti'];
  const clean = await PDFDocument.load(await cleanRedacted(pdf, [], removed), { updateMetadata: false });
  const shown = clean.context
    .enumerateIndirectObjects()
    .flatMap(([, object]) => (object instanceof PDFDict ? [object.lookup(PDFName.of('Title'))] : []))
    .flatMap((title) => (title instanceof PDFHexString ? [title.decodeText()] : []));
  expect(shown).toEqual(
    expect.arrayContaining(['Plata: █', 'Predmet i trajanje ugovora', 'Petrovićeva adresa'])
  );
  expect([clean.getTitle(), clean.getSubject()]).toEqual(['Aneks za Petra, █', '█']);
  expect(clean.catalog.has(PDFName.of('Metadata'))).toBe(false);
});

test('metadata that the engine took for plain text can be read, and are gone after redaction', async () => {
  const pdf = await edit(await makePdf('Jedan'), ({ catalog, context }) => {
    const metadata = context.flateStream('<dc:title>Aneks 4711</dc:title>', { Type: 'Metadata' });
    metadata.dict.delete(PDFName.of('Filter'));
    catalog.set(PDFName.of('Metadata'), context.register(metadata));
  });
  const drawn = await drawTypedText(pdf, fonts);
  const metadata = (await PDFDocument.load(drawn)).catalog.lookup(PDFName.of('Metadata')) as PDFRawStream;
  expect(new TextDecoder().decode(decodePDFRawStream(metadata).decode())).toContain('Aneks 4711');
  const { catalog } = await PDFDocument.load(await cleanRedacted(drawn, [], ['4711']));
  expect(catalog.has(PDFName.of('Metadata'))).toBe(false);
});

test('a file without a form gets none', async () => {
  const document = await PDFDocument.create();
  document.addPage();
  document.catalog.set(PDFName.of('AcroForm'), document.context.obj({ DA: PDFString.of('') }));
  const { catalog } = await PDFDocument.load(await drawTypedText(await document.save(), fonts));
  expect(catalog.has(PDFName.of('AcroForm'))).toBe(false);
});
