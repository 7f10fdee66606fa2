import { toggleBulletList } from '@eigenpal/docx-editor-core/prosemirror/commands';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { EditorState, TextSelection, type Transaction } from 'prosemirror-state';
import { addColumnAfter, deleteRow } from 'prosemirror-tables';
import { expect, test } from 'vitest';
import { fileWith, office, openInEditor } from './test-editor.ts';
import { copyWord, prepareWord, saveWord } from './word-package.ts';

const chart = `<w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/><wp:docPr id="7" name="Chart 1" descr="Prodaja"/>
  <a:graphic><a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/chart"><c:chart r:id="rId5"/></a:graphicData></a:graphic></wp:inline></w:drawing>`;
const field = (kind: string) => `<w:r><w:fldChar w:fldCharType="${kind}"/></w:r>`;
const row = (properties: string, ...cells: string[]) =>
  `<w:tr>${properties}${cells.map((text) => `<w:tc><w:tcPr><w:noWrap/></w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`).join('')}</w:tr>`;
const control = (content: string, properties = '') =>
  `<w:sdt><w:sdtPr>${properties}<w:tag w:val="x"/></w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`;
const body = `
  <w:p><w:pPr><w:keepNext/><w:jc w:val="center"/></w:pPr><w:commentRangeStart w:id="4"/><w:r><w:rPr><w:lang w:val="sr-Latn-RS"/></w:rPr><w:t>Cena važi do petka.</w:t></w:r><w:commentRangeEnd w:id="4"/><w:r><w:commentReference w:id="4"/></w:r></w:p>
  <w:p><w:r><w:t xml:space="preserve">Strana </w:t></w:r>${field('begin')}<w:r><w:instrText> PAGEREF cilj \\h </w:instrText></w:r>${field('separate')}<w:r><w:t>3</w:t></w:r>${field('end')}<w:r><w:t xml:space="preserve"> od svih</w:t></w:r></w:p>
  <w:p>${field('begin')}<w:r><w:instrText> TOC </w:instrText></w:r>${field('separate')}<w:r><w:t xml:space="preserve">Prodaja po </w:t></w:r><w:smartTag w:element="date"><w:r><w:t>mesecima</w:t></w:r></w:smartTag><w:r>${chart}</w:r></w:p>
  <w:tbl><w:tblPr><w:tblStyle w:val="Cenovnik"/><w:tblLook w:firstRow="1"/><w:tblCaption w:val="Cene"/></w:tblPr><w:tblGrid><w:gridCol w:w="4000"/><w:gridCol w:w="4000"/></w:tblGrid>${row('', 'Šećer', '120')}${row('', 'So', '40')}${row('<w:trPr><w:gridBefore w:val="1"/><w:wBefore w:w="4000" w:type="dxa"/></w:trPr>', '160')}</w:tbl>
  <w:p>${field('end')}<w:r><w:t>Kraj ponude</w:t></w:r></w:p><w:sectPr><w:cols w:num="2"/></w:sectPr>`;

/** Opens the file in the editor, edits it there and answers the saved document's XML. */
async function edit(
  change: (state: EditorState, placeOf: (text: string) => number) => Transaction | undefined,
  docx = fileWith(body)
) {
  const { original, state, save } = await openInEditor(docx);
  const placeOf = (text: string) => {
    let place = -1;
    state.doc.descendants((node, at) => {
      if (node.isText && node.text!.includes(text)) place = at + node.text!.indexOf(text);
    });
    return place;
  };
  const saved = unzipSync(await save(change(state, placeOf) ?? state));
  const [before, after] = [unzipSync(original), saved].map((parts) => strFromU8(parts['word/document.xml']!));
  return { before: before!, after: after!, saved };
}

/** Types into a line that the editor has added by itself, which `place` puts where it shows it. */
function typeBetween(file: Uint8Array, text: string, place: (xml: string, text: string) => string) {
  const { original, shown } = prepareWord(file);
  const opened = unzipSync(shown);
  const write = (typed: string) =>
    zipSync({
      ...opened,
      'word/document.xml': strToU8(place(strFromU8(opened['word/document.xml']!), typed))
    });
  const saved = saveWord(original, write(''), write(`<w:r><w:t>${text}</w:t></w:r>`));
  return strFromU8(unzipSync(saved)['word/document.xml']!);
}

const without = (xml: string, ...pieces: string[]) =>
  pieces.reduce((text, piece) => text.replace(piece, ''), xml);
const plain = (xml: string) => xml.replace(/<[^>]+>/g, '').replace(/\s+/g, ' ');

test('a document without an edit stays as it is', async () => {
  const { before, after } = await edit(() => undefined);
  expect(after).toBe(before);
});

test('typed text leaves comments, fields, charts and unknown properties around it', async () => {
  const { before, after } = await edit(({ tr }, placeOf) =>
    tr
      .insertText('SVIH', placeOf('Prodaja') + 7)
      .insertText('NOVO', placeOf(' od svih') + 4)
      .insertText('č', placeOf('važi'))
  );
  expect(plain(after)).toContain('Cena čvaži do petka.');
  expect(plain(without(after, 'č', 'NOVO', 'SVIH'))).toBe(plain(before));
  for (const kept of [
    'commentReference',
    'keepNext',
    'PAGEREF',
    'c:chart',
    'descr="Prodaja"',
    'w:num="2"',
    '<w:smartTag'
  ]) {
    expect(after).toContain(kept);
  }
  // The table of contents goes on in the next paragraphs, where it ends.
  expect(after.match(/<w:fldChar/g)).toHaveLength(6);
  // The typed letter speaks the language of the text around it.
  expect(after.match(/<w:lang w:val="sr-Latn-RS"\/>/g)!.length).toBeGreaterThan(1);
});

test('what is typed behind a field without a value is all that comes into the text', async () => {
  const hidden = `${field('begin')}<w:r><w:instrText>XE "zakup"</w:instrText></w:r>${field('end')}`;
  const file = fileWith(
    `<w:p><w:r><w:t xml:space="preserve">Zakupac </w:t></w:r>${hidden}<w:r><w:t>plaća do petog u mesecu.</w:t></w:r></w:p>`
  );
  const { after } = await edit(({ tr }, placeOf) => tr.insertText('sve ', placeOf('do petog')), file);
  expect(plain(after)).toBe('Zakupac XE "zakup"plaća sve do petog u mesecu.');
});

test('comments and fields move along when paragraphs are parted and joined', async () => {
  const { before, after } = await edit(({ tr, doc }, placeOf) => {
    const { parent } = doc.resolve(placeOf('Cena'));
    return tr
      .join(doc.resolve(placeOf('Strana')).before())
      .split(placeOf('važi'), 1, [{ type: parent.type, attrs: { ...parent.attrs, paraId: '0A0A0A0A' } }]);
  });
  expect(after).toMatch(/Cena (?:(?!<w:p ).)*<w:p (?:(?!<w:p ).)*važi do petka(?:(?!<w:p ).)*Strana/s);
  expect(plain(after)).toMatch(/^ Cena važi do petka\.Strana PAGEREF cilj \\h ?3 od svih/);
  expect(after.match(/<w:comment\w+|<w:bookmark\w+|<w:instrText> PAGEREF/g)).toEqual(
    before.match(/<w:comment\w+|<w:bookmark\w+|<w:instrText> PAGEREF/g)
  );
});

const around = (name: string, content: string) => `<w:${name} w:id="4" w:author="Ana">${content}</w:${name}>`;
const between = (name: string, content: string) =>
  `<w:${name}Start w:id="4"/>${content}<w:${name}End w:id="4"/>`;

test.each([
  ['comment', (text: string) => between('commentRange', text)],
  ['bookmark', (text: string) => between('bookmark', text)],
  ['link', (text: string) => `<w:hyperlink w:anchor="rok" w:history="1">${text}</w:hyperlink>`],
  ['tracked change', (text: string) => around('ins', text)],
  ['content control', (text: string) => control(between('bookmark', text))]
])('a %s goes on with what takes the place of its first word', async (_kind, mark) => {
  const text = (words: string) => `<w:r><w:t xml:space="preserve">${words}</w:t></w:r>`;
  const file = fileWith(`<w:p>${text('Pre ')}${mark(text('cena važi'))}${text(' posle')}</w:p>`);
  const { before, after } = await edit(
    ({ tr }, placeOf) => tr.insertText('Novi popust', placeOf('cena'), placeOf('cena') + 4),
    file
  );
  const shape = (xml: string) =>
    without(xml.slice(xml.indexOf('<w:p ')), ' xml:space="preserve"')
      .split(/<\/?w:[rt]\b[^>]*>/)
      .filter(Boolean);
  expect(shape(after).join('')).toBe(shape(before).join('').replace('cena', 'Novi popust'));
});

test('a comment ends where it does in the editor, and goes on with what replaces all of its words', async () => {
  const file = fileWith(
    `<w:p>${between('commentRange', '<w:r><w:t>Cena</w:t></w:r>')}<w:r><w:t> važi</w:t></w:r></w:p>`
  );
  const longer = await edit(
    ({ tr, schema }, placeOf) => tr.insert(placeOf('Cena') + 4, schema.text(', rok')),
    file
  );
  expect(longer.after).toMatch(/Cena<.*commentRangeEnd.*, rok</);
  const other = await edit(
    ({ tr, schema }, placeOf) => tr.replaceWith(placeOf('Cena'), placeOf('Cena') + 4, schema.text('Popust')),
    file
  );
  expect(other.after).toMatch(/commentRangeStart.*Popust<.*commentRangeEnd.* važi/);
});

test('a note that is referred to twice in a row goes as one', async () => {
  const note = '<w:r><w:footnoteReference w:id="2"/></w:r>';
  const file = fileWith(`<w:p><w:r><w:t>Cena</w:t></w:r>${note}${note}<w:r><w:t> važi</w:t></w:r></w:p>`);
  const { after } = await edit(({ tr }, placeOf) => tr.delete(placeOf('2'), placeOf(' važi')), file);
  expect(after).not.toContain('footnoteReference');
});

test('text that joins a paragraph of another style keeps its look', async () => {
  const { 'word/styles.xml': styles, ...parts } = unzipSync(
    fileWith(
      '<w:p><w:r><w:t>Uvod</w:t></w:r></w:p><w:p><w:pPr><w:pStyle w:val="Naslov"/></w:pPr><w:r><w:t>Cena</w:t></w:r></w:p><w:p><w:r><w:t>Iznos</w:t></w:r></w:p>'
    )
  );
  const heading =
    '<w:style w:type="paragraph" w:styleId="Naslov"><w:name w:val="heading 1"/><w:rPr><w:b/><w:color w:val="FF0000"/></w:rPr></w:style>';
  const file = zipSync({
    ...parts,
    'word/styles.xml': strToU8(strFromU8(styles!).replace('</w:styles>', `${heading}$&`))
  });
  const joined = async (text: string) =>
    (await edit(({ tr, doc }, placeOf) => tr.join(doc.resolve(placeOf(text)).before()), file)).after;
  expect(await joined('Cena')).toMatch(/Uvod.*<w:b\/>.*<w:color w:val="FF0000"\/>.*Cena/);
  expect(await joined('Iznos')).toMatch(/Cena.*<w:b w:val="0"\/>.*<w:color w:val="auto"\/>.*Iznos/);
});

test('a new paragraph takes nothing from what the user changes in another one', async () => {
  const file = fileWith(
    '<w:p><w:pPr><w:keepNext/></w:pPr><w:r><w:t>Naslov</w:t></w:r></w:p><w:p><w:r><w:t>Kraj</w:t></w:r></w:p>'
  );
  const { after } = await edit(
    ({ tr, doc, schema }, placeOf) =>
      tr
        .setNodeAttribute(placeOf('Naslov') - 1, 'alignment', 'center')
        .insert(doc.content.size, schema.nodes.paragraph!.create(null, schema.text('Dodatak'))),
    file
  );
  expect(after.match(/<w:jc/g)).toHaveLength(1);
});

test('a new paragraph names the font of the theme as Word does', async () => {
  const { after } = await edit(({ tr, doc, schema }) => {
    const font = schema.marks.fontFamily!.create({ ascii: 'Arial', csTheme: 'minorBidi' });
    const text = schema.text('Dodatak', [font]);
    return tr.insert(doc.content.size, schema.nodes.paragraph!.create(null, text));
  });
  expect(after).toContain(' w:cstheme="minorBidi"');
});

test('a copy leaves the comment at its source, and ends a cell as other programs want it', async () => {
  const { after } = await edit(({ tr, doc }, placeOf) => {
    const [source, cell] = [doc.resolve(placeOf('Cena')).parent, doc.resolve(placeOf('So'))];
    const table = doc.resolve(placeOf('Šećer')).node(1);
    return tr.insert(doc.content.size, source).insert(cell.after(), table);
  });
  expect(plain(after)).toMatch(/^ Cena važi.*Cena važi do petka\.$/);
  expect(after.match(/<w:comment\w+/g)).toHaveLength(3);
  expect(after).not.toMatch(/<\/w:tbl>\s*<\/w:tc>/);
});

test('bold text stays bold, though a table has a bold head', async () => {
  const { after } = await edit(({ tr, schema }, placeOf) =>
    tr.insert(placeOf('Kraj'), schema.text('VAŽNO', [schema.marks.bold!.create()]))
  );
  expect(after).toMatch(/<w:b\/>(?:(?!<\/w:r>).)*VAŽNO/);
});

test('paragraphs come and go, a table keeps what the editor does not know', async () => {
  const { after } = await edit(({ tr, schema }, placeOf) => {
    const end = tr.doc.resolve(placeOf('Kraj ponude'));
    tr.insert(end.after(), schema.nodes.paragraph!.create(null, schema.text('Dodatak')));
    tr.insertText('45', placeOf('40'), placeOf('40') + 2);
    const first = tr.doc.resolve(placeOf('Cena'));
    return tr.delete(first.before(), first.after());
  });
  expect(plain(after)).toBe(
    ' Strana PAGEREF cilj \\h 3 od svih TOC Prodaja po mesecima Šećer120So45160 Kraj ponudeDodatak'
  );
  expect(after).toContain('<w:tblCaption w:val="Cene"/>');
  expect(after.match(/<w:noWrap\/>/g)).toHaveLength(5);
});

test('what the user deletes does not stay in the file unseen', async () => {
  const { saved } = await edit(({ tr }, placeOf) => {
    for (const text of ['Prodaja po', 'Cena']) {
      const place = tr.doc.resolve(tr.mapping.map(placeOf(text)));
      tr.delete(place.before(), place.after());
    }
    return tr;
  });
  expect(saved['word/charts/chart1.xml']).toBeUndefined();
  const rest = Object.values(saved).map((part) => strFromU8(part));
  expect(rest.join()).not.toMatch(/chart1|Preskupo/);
  expect(saved['word/styles.xml']).toBeDefined();
});

test('a row that begins later keeps its place, until somebody writes into what it leaves free', async () => {
  const gapAt = ({ doc }: EditorState) => {
    let place = 0;
    doc.descendants((node, at) => {
      if (node.type.name === 'tableCell' && !node.textContent) place = at + 2;
    });
    return place;
  };
  const beside = await edit((state, placeOf) => {
    const { parent } = state.doc.resolve(gapAt(state));
    expect(parent.textContent).toBe('');
    return state.tr.insertText('1', placeOf('160'));
  });
  expect(beside.after).toContain('<w:gridBefore w:val="1"/>');
  expect(beside.after.match(/<w:tc>/g)).toHaveLength(5);

  const { after } = await edit((state) => state.tr.insertText('Ukupno', gapAt(state)));
  expect(plain(after)).toContain('So40Ukupno160');
  expect(after).not.toMatch(/gridBefore|wBefore/);
});

test('cells that go on from the row above stay what they are, whatever comes and goes around them', async () => {
  const cell = (text: string, merge = '') =>
    `<w:tc><w:tcPr>${merge && `<w:vMerge w:val="${merge}"/>`}</w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`;
  const later = '<w:trPr><w:gridBefore w:val="1"/></w:trPr>';
  const file = fileWith(`<w:tbl><w:tblPr/><w:tblGrid><w:gridCol w:w="900"/><w:gridCol w:w="900"/></w:tblGrid>
    <w:tr>${cell('So')}${cell('Začini', 'restart')}</w:tr><w:tr>${cell('Biber')}${cell('', 'continue')}</w:tr>
    <w:tr>${later}${cell('', 'continue')}</w:tr></w:tbl><w:p/><w:sectPr/>`);
  const rows = (xml: string) =>
    xml
      .split('</w:tr>')
      .slice(0, -1)
      .map((row) =>
        [...row.matchAll(/<w:tc>.*?<\/w:tc>/gs)].map(
          ([one]) => plain(one) + (/continue/.test(one) ? '^' : '')
        )
      );
  const at = (state: EditorState, place: number) =>
    state.apply(state.tr.setSelection(TextSelection.create(state.doc, place)));
  const made = (command: typeof deleteRow, state: EditorState) => {
    let transaction: Transaction | undefined;
    command(state, (one) => (transaction = one));
    return transaction;
  };

  const wider = await edit((state, placeOf) => made(addColumnAfter, at(state, placeOf('Biber'))), file);
  expect(rows(wider.after).slice(0, 2)).toEqual([
    ['So', '', 'Začini'],
    ['Biber', '', '^']
  ]);
  const shorter = await edit((state, placeOf) => made(deleteRow, at(state, placeOf('So'))), file);
  expect(rows(shorter.after)).toEqual([['Biber', 'Začini'], ['^']]);
  const typed = typeBetween(file, 'Ukupno', (xml, text) =>
    xml.replace(/<w:p>(?=<w:pPr><w:spacing)(.*?)<\/w:p>/, `<w:p w14:paraId="0A0A0A0A">$1${text}</w:p>`)
  );
  expect(rows(typed).at(-1)).toEqual(['Ukupno', '^']);
});

test('a row whose cells are all emptied stays what it is', async () => {
  const table = `<w:tbl><w:tblGrid><w:gridCol w:w="4000"/></w:tblGrid>${row('<w:trPr><w:cantSplit/></w:trPr>', 'So')}</w:tbl>`;
  const { after } = await edit(
    ({ tr, schema }, placeOf) => {
      const line = tr.doc.resolve(placeOf('So'));
      return tr.replaceWith(
        line.before(),
        line.after(),
        schema.node('paragraph', null, schema.text('Šećer'))
      );
    },
    fileWith(`${table}<w:p/><w:sectPr/>`)
  );
  expect(after).toMatch(/<w:cantSplit\/>.*<w:noWrap\/>.*Šećer/s);
});

test('a new row leaves it to its table how it looks, and which row is the second one', async () => {
  const second = '<w:trPr><w:cnfStyle w:val="000000100000"/></w:trPr>';
  const table = `<w:tbl><w:tblPr><w:tblBorders><w:insideH w:val="single" w:sz="4"/></w:tblBorders><w:tblLook w:firstRow="1"/></w:tblPr><w:tblGrid><w:gridCol w:w="4000"/></w:tblGrid>${row('', 'Roba')}${row(second, 'So')}${row('', 'Kim')}</w:tbl>`;
  const { before, after } = await edit(
    ({ tr }, placeOf) => {
      const line = tr.doc.resolve(placeOf('So'));
      const { attrs, content } = line.node(-1);
      const cell = line.node(-1).type.create({ ...attrs, _originalFormatting: null }, content);
      return tr.insert(line.after(-2), line.node(-2).type.create(null, cell));
    },
    fileWith(`${table}<w:p/><w:sectPr/>`)
  );
  expect(before).toContain('cnfStyle');
  expect(after.match(/<w:tr[ >]/g)).toHaveLength(4);
  expect(after).not.toMatch(/tcBorders|cnfStyle/);
});

test('a list that the user makes has its bullets in the file', async () => {
  const { after, saved } = await edit((state, placeOf) => {
    const selected = state.apply(state.tr.setSelection(TextSelection.create(state.doc, placeOf('Kraj'))));
    let made: Transaction | undefined;
    toggleBulletList(selected, (transaction) => (made = transaction));
    return made;
  });
  const number = /<w:numId w:val="(\d+)"/.exec(after)![1];
  const numbering = strFromU8(saved['word/numbering.xml']!);
  const definition = new RegExp(`<w:num w:numId="${number}"><w:abstractNumId w:val="(\\d+)"`).exec(
    numbering
  )![1];
  expect(numbering.slice(numbering.indexOf(`w:abstractNumId="${definition}"`))).toMatch(
    /^[^>]*>.*?w:val="bullet"/
  );
});

test('a pasted list counts for itself, from where it did', async () => {
  const { original, opened, state, write } = await openInEditor(
    fileWith('<w:p><w:r><w:t>Uvod</w:t></w:r></w:p>')
  );
  const edited = state.tr.setNodeAttribute(0, 'numPr', { numId: 7, ilvl: 1 });
  const list = { number: 7, format: 'lowerLetter', end: ')', level: 1, start: 3 };
  const saved = saveWord(original, opened, await write(edited), [list, { ...list, number: 8 }]);
  const { attrs } = (await openInEditor(saved)).state.doc.firstChild!;
  expect(attrs).toMatchObject({ listNumFmt: 'lowerLetter', listMarker: '%2)', listStartOverride: 3 });
  // Nobody uses the other one any more.
  expect(strFromU8(unzipSync(saved)['word/numbering.xml']!)).not.toContain('w:numId="8"');
});

test('a copied heading keeps the number of its style where another one has none', async () => {
  const heading = (text: string, number = '') =>
    `<w:p><w:pPr><w:pStyle w:val="Clan"/>${number}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
  const { original, opened, state, write } = await openInEditor(
    fileWith(heading('Uvod', '<w:numPr><w:numId w:val="0"/></w:numPr>') + heading('Cena'))
  );
  const { attrs, content } = state.doc.lastChild!;
  const copy = state.schema.nodes.paragraph!.create({ ...attrs, paraId: null }, content);
  const edited = await write(state.tr.insert(state.doc.content.size, copy));
  const unnumbered = [state.doc.firstChild!.attrs.paraId as string];
  const saved = saveWord(original, opened, edited, [], [], { opened: unnumbered, edited: unnumbered });
  const xml = strFromU8(unzipSync(saved)['word/document.xml']!);
  expect(xml).toMatch(/Uvod.*Cena.*Cena/s);
  expect(xml.match(/<w:numId/g)).toHaveLength(1);
});

test('a number that the user takes away does not come back with the style of the paragraph', async () => {
  const file = fileWith(
    '<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="5"/></w:numPr></w:pPr><w:r><w:t>Predmet</w:t></w:r></w:p>'
  );
  const { after } = await edit(
    ({ tr }, placeOf) => tr.setNodeAttribute(placeOf('Predmet') - 1, 'numPr', null),
    file
  );
  expect(after).toContain('<w:pPr><w:numPr><w:numId w:val="0"/></w:numPr></w:pPr>');
});

test.each([undefined, `<Relationships xmlns="${office}/package/2006/relationships"/>`])(
  'a document that names no other part still finds its lists: %s',
  async (relations) => {
    const { 'word/_rels/document.xml.rels': _relations, ...parts } = unzipSync(fileWith('<w:p/>'));
    const file = zipSync({
      ...parts,
      ...(relations && { 'word/_rels/document.xml.rels': strToU8(relations) })
    });
    const { saved } = await edit(({ tr }) => tr.insertText('Uvod', 1), file);
    expect(strFromU8(saved['word/_rels/document.xml.rels']!)).toMatch(
      /^<Relationships [^>]*><Relationship [^>]*Target="numbering.xml"\/><\/Relationships>$/
    );
  }
);

test('cells of a template stand under their heads, and what is typed there stays', async () => {
  const cell = (content: string) => `<w:tc><w:tcPr/>${content}</w:tc>`;
  const text = (words: string) => `<w:p><w:r><w:t>${words}</w:t></w:r></w:p>`;
  const bound = '<w:showingPlcHdr/><w:dataBinding w:xpath="/cena"/>';
  const rows = [
    `<w:tr>${cell(text('Artikal'))}${cell(text('Cena'))}${cell(text('Iznos'))}</w:tr>`,
    `<w:tr>${control(cell(text('So')))}${cell(control(text('40'), bound))}${cell(text('80'))}</w:tr>`,
    control(control(`<w:tr>${cell(text('Šećer'))}${cell(text('120'))}${cell(text('360'))}</w:tr>`))
  ];
  const grid = '<w:tblGrid><w:gridCol w:w="900"/><w:gridCol w:w="900"/><w:gridCol w:w="900"/></w:tblGrid>';
  const file = fileWith(`<w:tbl><w:tblPr/>${grid}${rows.join('')}</w:tbl><w:p/><w:sectPr/>`);

  const typed = await edit(({ tr, doc }, placeOf) => {
    const cells = doc.firstChild!.children.map((row) => row.children.map(({ textContent }) => textContent));
    expect(cells).toEqual([
      ['Artikal', 'Cena', 'Iznos'],
      ['So', '40', '80'],
      ['Šećer', '120', '360']
    ]);
    return tr.insertText('5', placeOf('360') + 1).insertText('5', placeOf('40') + 1);
  }, file);
  expect(plain(typed.after)).toBe('ArtikalCenaIznosSo45080Šećer1203560');
  expect(typed.after.match(/<w:sdt>/g)).toHaveLength(4);
  // Else the next program would put the bound price there again.
  expect(typed.after).not.toMatch(/dataBinding|showingPlcHdr/);

  const deleted = await edit(({ tr, doc }, placeOf) => {
    const place = doc.resolve(placeOf('360'));
    return tr.delete(place.before(2), place.after(2));
  }, file);
  expect(plain(deleted.after)).toBe('ArtikalCenaIznosSo4080');
  expect(deleted.after.match(/<w:sdt>/g)).toHaveLength(2);
});

test('a control in a control keeps what is typed into it', async () => {
  const file = fileWith(`${control(control('<w:p><w:r><w:t>Kupac</w:t></w:r></w:p>'))}<w:p/>`);
  const { after } = await edit(({ tr, schema, doc }, placeOf) => {
    const end = doc.resolve(placeOf('Kupac')).after();
    const line = schema.nodes.paragraph!.create(null, schema.text('Novi Sad'));
    return tr.insert(end, line).insertText(' Zorić', placeOf('Kupac') + 5);
  }, file);
  expect(plain(after)).toBe('Kupac ZorićNovi Sad');
  expect(after).toMatch(/Novi Sad(?:(?!<w:p).)*<\/w:sdtContent>/);
  expect(after.match(/<w:sdt>/g)).toHaveLength(2);
});

test('a control around a table moves and goes with it, whatever controls its cells have', async () => {
  const cell = `<w:tc>${control('<w:p><w:r><w:t>120</w:t></w:r></w:p>')}</w:tc>`;
  const table = `<w:tbl><w:tblPr/><w:tblGrid><w:gridCol w:w="900"/></w:tblGrid><w:tr>${cell}</w:tr></w:tbl>`;
  const file = fileWith(`<w:p/>${control(table)}<w:p><w:r><w:t>Rok</w:t></w:r></w:p>`);
  const take = ({ tr, doc }: EditorState) => tr.delete(2, 2 + doc.child(1).nodeSize);

  const moved = await edit(
    (state) => take(state).insert(take(state).doc.content.size, state.doc.child(1)),
    file
  );
  expect(moved.after).toMatch(/Rok.*<w:sdt>.*<w:tbl>.*<w:sdt>.*120/s);
  expect(moved.after.match(/<w:sdt>/g)).toHaveLength(2);
  expect((await edit(take, file)).after).not.toMatch(/<w:(sdt|tbl)>/);
});

test('what is typed behind a table that ends the document is added there', async () => {
  const file = fileWith(`<w:tbl><w:tblGrid><w:gridCol w:w="4000"/></w:tblGrid>${row('', 'So')}</w:tbl>`);
  const saved = typeBetween(file, 'Napomena', (xml, text) =>
    xml.replace('</w:body>', `<w:p w14:paraId="0A0A0A0A">${text}</w:p></w:body>`)
  );
  expect(saved).toMatch(/<\/w:tbl><w:p[^>]*><w:r><w:t>Napomena/);
});

test('columns between other text are shown as one, and stay in the file', async () => {
  const section = (count: number) =>
    `<w:sectPr><w:type w:val="continuous"/><w:cols w:num="${count}" w:space="720"/></w:sectPr>`;
  const file = fileWith(`<w:p><w:pPr>${section(2)}</w:pPr><w:r><w:t>Prvi članak</w:t></w:r></w:p>
    <w:p><w:r><w:t>Kraj</w:t></w:r></w:p>${section(1)}`);
  const [shown] = Object.entries(unzipSync(prepareWord(file).shown)).filter(([name]) =>
    /document/.test(name)
  );
  expect(strFromU8(shown![1])).not.toContain('w:cols');
  const { after } = await edit(
    ({ tr }, placeOf) => tr.insertText('Treći', placeOf('Prvi'), placeOf('članak')),
    file
  );
  expect(after).toMatch(/w:num="2"[^]*Treći[^]*Kraj[^]*w:num="1"/);
});

test('a page break that the user takes away with its line is gone', async () => {
  const file = fileWith(
    '<w:p><w:r><w:t>Kraj</w:t></w:r></w:p><w:p><w:r><w:br w:type="page"/></w:r><w:r><w:t>Prilog</w:t></w:r></w:p>'
  );
  const { after } = await edit(
    ({ tr, doc }, placeOf) => tr.join(doc.resolve(placeOf('Prilog')).before()),
    file
  );
  expect(after).not.toContain('w:type="page"');
  expect(plain(after)).toBe('KrajPrilog');
});

test('a new line that the user takes away is not the new column before it', async () => {
  const file = fileWith(
    '<w:p><w:r><w:t>Kraj</w:t><w:br w:type="column"/></w:r><w:r><w:cr/></w:r></w:p><w:p><w:r><w:t>Prilog</w:t></w:r></w:p>'
  );
  const { after } = await edit(
    ({ tr }, placeOf) => tr.delete(placeOf('Kraj') + 4, placeOf('Kraj') + 5),
    file
  );
  expect(after.match(/<w:(br|cr)[^>]*>/g)).toEqual(['<w:br w:type="column"/>']);
});

test('what is typed at the top of a page stays on that page', async () => {
  const pageBreak = '<w:r><w:br w:type="page"/></w:r>';
  const file = fileWith(
    `<w:p><w:r><w:t>Kraj</w:t></w:r></w:p><w:p>${pageBreak}<w:r><w:t>Prilog</w:t></w:r></w:p><w:p>${pageBreak}</w:p>`
  );
  const { after } = await edit(
    ({ tr, doc }, placeOf) =>
      tr.insertText('Slika', doc.content.size - 1).insertText('Novi ', placeOf('Prilog')),
    file
  );
  expect(after).toMatch(/Kraj.*"page".*Novi.*Prilog.*"page".*Slika/s);
});

test('a new page and a new line come before the page break that is shown behind their paragraph', async () => {
  const line = (text: string, end = '') => `<w:p><w:r><w:t>${text}</w:t>${end}</w:r></w:p>`;
  const file = fileWith(line('Cena') + line('Potpisi', '<w:br w:type="page"/>') + line('Prilog'));
  const { after } = await edit(({ tr, schema }, placeOf) => {
    const place = placeOf('Potpisi');
    const added = schema.node('paragraph', null, schema.text('Kupac'));
    return tr.insert(place + 'Potpisi'.length + 1, added).insert(place - 1, schema.node('pageBreak'));
  }, file);
  expect(after.match(/Cena|Potpisi|Kupac|Prilog|type="page"/g)?.join(' ')).toBe(
    'Cena type="page" Potpisi Kupac type="page" Prilog'
  );
});

test('the letterhead stays when the end of the section that names it goes', async () => {
  const head = (id: string) => `<w:headerReference w:type="default" r:id="${id}"/>`;
  const section = (heads: string) => `<w:pPr><w:sectPr>${heads}<w:pgSz w:w="12240"/></w:sectPr></w:pPr>`;
  const docx = fileWith(
    `<w:p>${section(head('rId5'))}<w:r><w:t>Jedan</w:t></w:r></w:p><w:p>${section(head('rId6'))}<w:r><w:t>Dva</w:t></w:r></w:p><w:p><w:r><w:t>Tri</w:t></w:r></w:p><w:sectPr><w:pgSz w:w="11906"/></w:sectPr>`
  );
  const { after } = await edit(({ tr }, placeOf) => tr.delete(placeOf('Dva') - 1, placeOf('Tri') - 1), docx);
  expect(after.match(/<w:headerReference[^>]*>/g)).toEqual([head('rId5'), head('rId6')]);
  expect(after).toMatch(/<w:sectPr><w:headerReference[^>]*rId6"\/><w:pgSz w:w="11906"\/>/);
});

test('a tab stands among letters of its size', async () => {
  const small = '<w:rPr><w:sz w:val="14"/></w:rPr>';
  const docx = fileWith(`<w:p><w:r>${small}<w:t>Iznos</w:t></w:r></w:p><w:sectPr/>`);
  const { after } = await edit(
    ({ tr, schema }, placeOf) => tr.insert(placeOf('Iznos') + 5, schema.node('tab')),
    docx
  );
  expect(after).toContain(`<w:r>${small}<w:tab/></w:r>`);
});

test('a text box stays, and stays alone, when the line behind it goes', async () => {
  const shape = 'http://schemas.microsoft.com/office/word/2010/wordprocessingShape';
  const box = `<w:r><w:drawing><wp:anchor><wp:extent cx="900000" cy="300000"/><wp:wrapNone/><wp:docPr id="11" name="Okvir"/><a:graphic><a:graphicData uri="${shape}"><wps:wsp xmlns:wps="${shape}"><wps:spPr/><wps:txbx><w:txbxContent><w:p><w:r><w:t>Adresa</w:t></w:r></w:p></w:txbxContent></wps:txbx></wps:wsp></a:graphicData></a:graphic></wp:anchor></w:drawing></w:r>`;
  const file = fileWith(`<w:p>${box}</w:p><w:p/><w:p><w:r><w:t>Rok</w:t></w:r></w:p>`);
  const { after } = await edit(({ tr }, placeOf) => tr.delete(placeOf('Rok') - 3, placeOf('Rok') - 1), file);
  expect(after.match(/Adresa/g)).toHaveLength(1);
  // Its own line is empty, but people can write there.
  const { after: written } = await edit(({ tr, doc }) => {
    expect(doc.children.map(({ type }) => type.name)).toEqual(['textBox', ...Array(3).fill('paragraph')]);
    return tr.insertText('Cena', doc.firstChild!.nodeSize + 1);
  }, file);
  expect(plain(written)).toBe('CenaAdresaRok');
  expect(written.match(/<w:p[ >]/g)).toHaveLength(4);

  const other = box.replace('id="11"', 'id="12"').replace('Adresa', 'Telefon');
  const { after: beside } = await edit(
    ({ tr }, placeOf) => tr.delete(placeOf('Cena') - 1, placeOf('Cena') + 5),
    fileWith(`<w:p>${box}<w:r><w:t>Cena</w:t></w:r></w:p><w:p>${other}<w:r><w:t>Rok</w:t></w:r></w:p>`)
  );
  expect(plain(beside)).toBe('AdresaTelefonRok');

  const { after: alone } = await edit(
    ({ tr }, placeOf) => tr.delete(placeOf('Cena') - 1, placeOf('Cena')),
    fileWith(`<w:p><w:r>${chart}</w:r>${box}<w:r><w:t>Cena</w:t></w:r></w:p>`)
  );
  expect(alone).not.toContain('c:chart');
  expect(plain(alone)).toBe('AdresaCena');

  // The editor hangs it on what is pasted in front of its line, whichever of the two keeps the id.
  for (const isParted of [false, true]) {
    const { after: hung } = await edit(
      ({ tr, schema }, placeOf) => {
        const place = placeOf('Cena');
        const attrs = { paraId: '0A0A0A0A' };
        return isParted
          ? tr.split(place, 1, [{ type: schema.nodes.paragraph!, attrs }]).insertText('Popust', place)
          : tr.insert(place - 1, schema.node('paragraph', attrs, schema.text('Popust')));
      },
      fileWith(`<w:p>${box}<w:r><w:t>Cena</w:t></w:r></w:p>`)
    );
    expect(plain(hung)).toBe('AdresaPopustCena');
  }
});

const line = (...content: string[]) => `<w:p>${content.join('')}</w:p>`;
const words = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;
const newPage = '<w:r><w:br w:type="page"/></w:r>';

/** Each paragraph with its words, and "|" where a page begins. */
function pagesOf({ doc }: Pick<EditorState, 'doc'>) {
  let text = '';
  doc.descendants((node) => {
    if (node.type.name === 'pageBreak' || node.attrs.pageBreakBefore) text += '|';
    if (node.isTextblock) text += `[${node.textContent}]`;
    return !node.isTextblock;
  });
  return text;
}

const part = (tr: Transaction, at: number) =>
  tr.split(at, 1, [{ type: tr.doc.firstChild!.type, attrs: { paraId: '0A0A0A0A' } }]);
const behind = (text: string) => 1 + text.length;

test.each<[string, string, (tr: Transaction) => unknown, string]>([
  [
    'that comes into a sentence adds no line',
    line(words('Cena važi')),
    (tr) => part(tr, behind('Cena ')).insert(behind('Cena ') + 1, tr.doc.type.schema.node('pageBreak')),
    '[Cena ]|[važi][Kraj]'
  ],
  [
    'behind an empty line adds none either',
    line() + line(words('Cena')),
    (tr) => tr.insert(2, tr.doc.type.schema.node('pageBreak')),
    '[]|[Cena][Kraj]'
  ],
  [
    'within a sentence goes, also where somebody writes on',
    line(words('Cena '), newPage, words('važi')),
    (tr) => tr.delete(behind('Cena važi') + 1, behind('Cena važi') + 2).insertText('!', behind('Cena važi')),
    '[Cena važi!][Kraj]'
  ],
  [
    'within a sentence stays behind it when that is parted',
    line(words('Cena '), newPage, words('važi do petka')),
    (tr) => part(tr, behind('Cena važi do ')),
    '[Cena važi do ][petka]|[Kraj]'
  ]
])('a page break %s', async (_promise, content, change, shown) => {
  const { state, save } = await openInEditor(fileWith(content + line(words('Kraj'))));
  const { tr } = state;
  change(tr);
  expect(pagesOf(tr)).toBe(shown);
  expect(pagesOf((await openInEditor(await save(tr))).state)).toBe(shown);
});

test('a comment goes along with its words, and with the last of them', async () => {
  const file = fileWith(line(words('Rok')) + line(between('commentRange', words('Cena važi'))));
  const moved = await edit(({ tr, doc }, placeOf) => {
    const [from, to] = [placeOf('Cena'), placeOf('Cena') + 'Cena važi'.length];
    return tr.delete(from, to).insert(placeOf('Rok') + 3, doc.slice(from, to).content);
  }, file);
  expect(moved.after).toMatch(/Rok.*commentRangeStart.*Cena važi.*commentRangeEnd/);
  expect(moved.after.match(/<w:commentRange/g)).toHaveLength(2);
  const gone = await edit(({ tr }, placeOf) => tr.delete(placeOf('Cena'), placeOf('Cena') + 9), file);
  expect(gone.after).not.toContain('w:comment');
});

/** Brackets around paragraphs, braces around what has a comment, and a star for its sign. */
const commentsOf = (xml: string) =>
  [
    [/<w:p [^>]*>/g, '['],
    [/<\/w:p>/g, ']'],
    [/<w:commentRangeStart[^>]*>/g, '{'],
    [/<w:commentRangeEnd[^>]*>/g, '}'],
    [/<w:commentReference[^>]*>/g, '*'],
    [/<[^>]+>/g, '']
  ].reduce((text, [sign, letter]) => text.replace(sign as RegExp, letter as string), xml);

type Edit = (state: EditorState, at: number[]) => Transaction;
/** Cuts paragraphs out and pastes them at the end, with their ids or without. */
const toEnd =
  (from: number, to: number, ids?: { paraId: null }): Edit =>
  ({ tr, doc }, at) => {
    const pasted = doc.children
      .slice(from, to)
      .map(({ type, attrs, content }) => type.create({ ...attrs, ...ids }, content));
    return tr.insert(doc.content.size, pasted).delete(at[from]!, at[to]!);
  };

test.each<[string, Edit, string]>([
  [
    'are joined',
    ({ tr }, at) => tr.join(at[3]!).join(at[2]!),
    '[Rok][Uvod {cenaiznoskraj}* posle][Sasvim drugi red]'
  ],
  [
    'lose the first',
    ({ tr }, at) => tr.delete(at[1]!, at[2]!),
    '[Rok][{iznos][kraj}* posle][Sasvim drugi red]'
  ],
  [
    'lose the last',
    ({ tr }, at) => tr.delete(at[3]!, at[4]!),
    '[Rok][Uvod {cena][iznos}*][Sasvim drugi red]'
  ],
  ['move', toEnd(1, 4), '[Rok][Sasvim drugi red][Uvod {cena][iznos][kraj}* posle]'],
  [
    'are pasted as new ones',
    toEnd(1, 4, { paraId: null }),
    '[Rok][Sasvim drugi red][Uvod {cena][iznos][kraj}* posle]'
  ],
  ['go far apart', toEnd(1, 2), '[Rok][{iznos][kraj}* posle][Sasvim drugi red][Uvod cena]'],
  [
    'get another between them',
    ({ tr, doc }, at) => tr.insert(at[2]!, doc.firstChild!).delete(0, at[1]!),
    '[Uvod {cena][Rok][iznos][kraj}* posle][Sasvim drugi red]'
  ],
  [
    'go from the middle of one on',
    ({ tr, doc }, at) => {
      const [from, to, end] = [at[1]! + 6, at[3]! + 5, doc.content.size - 1];
      return tr.replace(end, end, doc.slice(from, to)).delete(from, to);
    },
    '[Rok][Uvod  posle][Sasvim drugi red{cena][iznos][kraj}*]'
  ],
  [
    'lose all its words',
    ({ tr }, at) => tr.delete(at[1]! + 6, at[3]! + 5),
    '[Rok][Uvod  posle][Sasvim drugi red]'
  ]
])(
  'a comment on several paragraphs and its reply stay with their words when these %s',
  async (_how, change, shown) => {
    const signs = (name: string) => [4, 5].map((id) => `<w:comment${name} w:id="${id}"/>`);
    const ends = signs('RangeEnd').map((end, at) => `${end}<w:r>${signs('Reference')[at]}</w:r>`);
    const file = fileWith(
      line(words('Rok')) +
        line(words('Uvod '), ...signs('RangeStart'), words('cena')) +
        line('<w:pPr/>', words('iznos')) +
        line(words('kraj'), ...ends, words(' posle')) +
        line(words('Sasvim drugi red'))
    );
    const { after } = await edit((state) => {
      const places: number[] = [];
      state.doc.forEach((_paragraph, at) => places.push(at));
      return change(state, places);
    }, file);
    expect(
      commentsOf(after)
        .replace('{{', '{')
        .replace(/}}\*\*|}\*}\*/, '}*')
    ).toBe(shown);
    expect(after).not.toMatch(/<w:comment[^>]*><w:pPr/);
  }
);

test('a comment within another one goes along with its words, and with the last of them', async () => {
  const inner = '<w:commentRangeStart w:id="5"/><w:r><w:t>važi</w:t></w:r><w:commentRangeEnd w:id="5"/>';
  const sign = '<w:r><w:commentReference w:id="5"/></w:r>';
  const file = fileWith(line(words('Rok')) + line(between('commentRange', words('Cena ') + inner + sign)));
  const marks = (xml: string) => xml.match(/<w:comment\w+ w:id="5"/g)?.length;
  const moved = await edit(({ tr, doc }, placeOf) => {
    const [from, to] = [placeOf('Cena'), placeOf('Cena') + 'Cena važi'.length];
    return tr.delete(from, to).insert(placeOf('Rok') + 3, doc.slice(from, to).content);
  }, file);
  expect(marks(moved.after)).toBe(3);
  const gone = await edit(({ tr }, placeOf) => tr.delete(placeOf('važi'), placeOf('važi') + 4), file);
  expect(marks(gone.after)).toBeUndefined();
  expect(gone.after).toContain('<w:commentRangeStart w:id="4"/>');
});

test('text stays on its side of a formula that comes twice', async () => {
  const formula =
    '<m:oMath xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"><m:r><m:t>x=2</m:t></m:r></m:oMath>';
  const file = fileWith(`<w:p>${formula}</w:p><w:p>${formula}</w:p>`);
  const { after } = await edit(({ tr }) => tr.insertText('Prvo', 2), file);
  expect(plain(after)).toBe('x=2Prvox=2');
});

test('text that joins a heading stays visible, whatever the style of the heading hides', async () => {
  const styles = `<w:styles xmlns:w="${office}/wordprocessingml/2006/main"><w:style w:type="paragraph" w:styleId="Tajno"><w:name w:val="Tajno"/><w:rPr><w:vanish/></w:rPr></w:style></w:styles>`;
  const heading =
    '<w:p><w:pPr><w:pStyle w:val="Tajno"/></w:pPr><w:r><w:rPr><w:vanish w:val="0"/></w:rPr><w:t>Naslov</w:t></w:r></w:p>';
  const parts = unzipSync(fileWith(`${heading}<w:p><w:r><w:t>Tekst</w:t></w:r></w:p>`));
  const file = zipSync({ ...parts, 'word/styles.xml': strToU8(styles) });
  const { after } = await edit(({ tr }, placeOf) => tr.join(placeOf('Tekst') - 1), file);
  expect(after).toMatch(/<w:vanish w:val="0"\/><\/w:rPr><w:t>Tekst/);
});

test.each([
  ['style', '<w:pPr><w:pStyle w:val="Poglavlje"/></w:pPr>'],
  ['text', '<w:r><w:br w:type="page"/></w:r>']
])(
  'a new paragraph begins a page if it is shown so, whatever the %s of its model says',
  async (_kind, start) => {
    const styles = `<w:styles xmlns:w="${office}/wordprocessingml/2006/main"><w:style w:type="paragraph" w:styleId="Poglavlje"><w:name w:val="Poglavlje"/><w:pPr><w:pageBreakBefore/></w:pPr></w:style></w:styles>`;
    const parts = unzipSync(fileWith(`<w:p/><w:p>${start}<w:r><w:t>Cena</w:t></w:r></w:p>`));
    const { saved } = await edit(
      ({ tr, doc: { lastChild, content } }) => {
        const copy = (pageBreakBefore: boolean) =>
          lastChild!.type.create({ ...lastChild!.attrs, paraId: null, pageBreakBefore }, lastChild!.content);
        return tr.insert(content.size, [copy(true), copy(false)]);
      },
      zipSync({ ...parts, 'word/styles.xml': strToU8(styles) })
    );
    const { state } = await openInEditor(zipSync(saved));
    expect(state.doc.children.map(({ attrs }) => Boolean(attrs.pageBreakBefore))).toEqual([
      false,
      true,
      true,
      false
    ]);
  }
);

test('a line of a list that becomes a numbered heading has the number of that', async () => {
  const numbers = '<w:numPr><w:ilvl w:val="0"/><w:numId w:val="3"/></w:numPr>';
  const styles = `<w:styles xmlns:w="${office}/wordprocessingml/2006/main"><w:style w:type="paragraph" w:styleId="Clan"><w:name w:val="Clan"/><w:pPr>${numbers}</w:pPr></w:style></w:styles>`;
  const heading = '<w:p><w:pPr><w:pStyle w:val="Clan"/></w:pPr><w:r><w:t>Cena</w:t></w:r></w:p>';
  const parts = unzipSync(
    fileWith(`<w:p><w:pPr>${numbers}</w:pPr><w:r><w:t>Rok</w:t></w:r></w:p>${heading}`)
  );
  const { after } = await edit(
    ({ tr, doc: { firstChild, lastChild } }) => {
      const { paraId } = firstChild!.attrs;
      return tr.setNodeMarkup(0, null, { ...lastChild!.attrs, paraId, _originalRunBoundaries: null });
    },
    zipSync({ ...parts, 'word/styles.xml': strToU8(styles) })
  );
  expect(after.match(/<w:pPr>.*?<\/w:pPr>/g)).toEqual(
    Array(2).fill('<w:pPr><w:pStyle w:val="Clan"/></w:pPr>')
  );
});

test('a picture and a link that are put into a control lead somewhere', async () => {
  const { original, opened, state, write } = await openInEditor(
    fileWith(`<w:p>${control('<w:r><w:t>Znak</w:t></w:r>')}</w:p>`)
  );
  const { tr, schema } = state;
  const picture = schema.nodes.image!.create({ src: 'data:image/png;base64,AAAA', rId: 'slika' });
  const link = schema.text('veza', [schema.mark('hyperlink', { href: 'https://a.rs/?b&c', rId: 'veza' })]);
  const saved = unzipSync(
    saveWord(
      original,
      opened,
      await write(state.apply(tr.insert(3, [picture, link]))),
      [],
      [
        { id: 'slika', address: 'data:image/png;base64,AAAA' },
        { id: 'veza', address: 'https://a.rs/?b&c' }
      ]
    )
  );
  const relations = strFromU8(saved['word/_rels/document.xml.rels']!);
  expect(saved[`word/${/media\/[^"]+/.exec(relations)?.[0]}`]).toHaveLength(3);
  expect(relations).toContain('Target="https://a.rs/?b&amp;c" TargetMode="External"');
  const text = strFromU8(saved['word/document.xml']!);
  for (const [, id] of text.matchAll(/r:(?:id|embed)="([^"]+)"/g)) expect(relations).toContain(`Id="${id}"`);
});

test('automatic colour stays automatic, and what is taken away goes', async () => {
  const file = fileWith(
    '<w:p><w:pPr><w:jc w:val="center"/></w:pPr><w:r><w:rPr><w:color w:val="auto"/></w:rPr><w:t>Naslov</w:t></w:r></w:p>'
  );
  const { after } = await edit(
    ({ tr, schema }, placeOf) =>
      tr
        .addMark(placeOf('Naslov'), placeOf('Naslov') + 3, schema.marks.italic!.create())
        .setNodeAttribute(placeOf('Naslov') - 1, 'alignment', null),
    file
  );
  expect(after).toMatch(/<w:i\/>(?:(?!<\/w:rPr>).)*<w:color w:val="auto"\/><\/w:rPr><w:t>Nas</);
  expect(after).not.toContain('w:jc');
});

test('a file that names the format in its own way is edited like any other', async () => {
  const parts = unzipSync(fileWith('<w:p><w:r><w:t>Cena ve:1</w:t></w:r></w:p>'));
  const otherwise = strFromU8(parts['word/document.xml']!)
    .replace(/(<\/?|xmlns:)w\b/g, '$1ns0')
    .replace('>', ` xmlns:ve="${office}/markup-compatibility/2006" xmlns:x1="urn:x1" ve:Ignorable="x1">`);
  const file = zipSync({ ...parts, 'word/document.xml': strToU8(otherwise) });
  const { after } = await edit(({ tr }, placeOf) => tr.insertText('Nova ', placeOf('Cena')), file);
  expect(plain(after)).toBe('Nova Cena ve:1');
  expect(after.match(/\S*Ignorable="[^"]*"/g)).toEqual(['mc:Ignorable="w14 x1"']);
});

test('in a long document an edit leaves every other paragraph as it was, and finds what was copied from afar', async () => {
  const rows = Array.from(
    { length: 80 },
    (_, at) => `<w:p><w:r><w:t>Red ${at}.</w:t></w:r><w:bookmarkEnd w:id="${at}"/></w:p>`
  );
  const file = fileWith(
    `<w:p><w:r><w:t>Grafikon</w:t></w:r><w:r>${chart}</w:r></w:p>${rows.join('')}<w:sectPr/>`
  );
  const paragraphs = (xml: string) => xml.split(/(?=<w:p )/);

  const typed = await edit(({ tr }, placeOf) => tr.insertText('Novi ', placeOf('Red 50.')), file);
  const before = paragraphs(typed.before);
  const changed = paragraphs(typed.after).filter((paragraph, at) => paragraph !== before[at]);
  expect(changed.map(plain)).toEqual(['Novi Red 50.']);

  const copied = await edit(({ tr, doc }, placeOf) => {
    const source = doc.resolve(placeOf('Grafikon')).parent;
    return tr.insert(doc.resolve(placeOf('Red 50.')).before(), source);
  }, file);
  expect(copied.after.match(/<c:chart/g)).toHaveLength(2);
  expect(plain(copied.after)).toContain('Red 49.Grafikon Red 50.');
});

test('a chart that takes the place of another of its size is the one that is saved', async () => {
  const line = (text: string, id: number) =>
    `<w:p><w:r><w:t>${text}</w:t></w:r><w:r>${chart.replace('rId5', `rId${id}`).replace('id="7"', `id="${id}"`)}</w:r></w:p>`;
  const file = fileWith(`${line('Prvi', 5)}${line('Drugi', 6)}<w:sectPr/>`);
  const { after } = await edit(({ tr, doc }, placeOf) => {
    const place = placeOf('Prvi') + 'Prvi'.length;
    return tr.replaceWith(place, place + 1, doc.resolve(placeOf('Drugi')).parent.lastChild!);
  }, file);
  expect(after.match(/r:id="\w+"/g)).toEqual(['r:id="rId6"', 'r:id="rId6"']);
});

test.each([
  ['breaks off', (xml: string) => xml.slice(0, xml.indexOf('Kraj ponude'))],
  ['has lost a tag', (xml: string) => xml.replace('</w:tr>', '')]
])('a file whose text %s is no document to work on', (_promise, damage) => {
  const parts = unzipSync(fileWith(body));
  const name = 'word/document.xml';
  expect(() => prepareWord(zipSync({ ...parts, [name]: strToU8(damage(strFromU8(parts[name]!))) }))).toThrow(
    /damaged/
  );
});

test('a file that would say something other than the screen is refused', async () => {
  const { original, opened, state, write } = await openInEditor(
    fileWith(
      '<w:p><w:r><w:t>Zakupac</w:t></w:r></w:p><w:p><w:r><w:t>Zakupodavac</w:t></w:r></w:p><w:sectPr/>'
    )
  );
  const edited = await write(state.apply(state.tr.insertText('Novi ', 1)));
  const mixedUp = strFromU8(original, true).replace(/(00001001)(.*?)(00001002)/s, '$3$2$1');
  const document = [strToU8(mixedUp, true), opened, edited] as const;
  expect(() => saveWord(...document)).toThrow(
    expect.objectContaining({ code: 'WORD_TEXT_DIFFERS', paragraph: '00001001' })
  );
  // A copy has what the screen shows.
  const copy = strFromU8(unzipSync(copyWord(...document))['word/document.xml']!);
  expect(plain(copy)).toBe('Novi ZakupacZakupodavac');
});
