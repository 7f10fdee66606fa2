import type { Node } from 'prosemirror-model';
import type { EditorState } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { fileWith, openInEditor } from './test-editor.ts';

const run = (content: string, format = '') => `<w:r><w:rPr>${format}</w:rPr>${content}</w:r>`;
const text = (words: string, format?: string) => run(`<w:t xml:space="preserve">${words}</w:t>`, format);
const field = (instruction: string, result: string) =>
  ['begin', instruction, 'separate', result, 'end']
    .map((part) => (part.startsWith('<') || !part ? part : run(`<w:fldChar w:fldCharType="${part}"/>`)))
    .join('');
const instruction = (words: string) => run(`<w:instrText>${words}</w:instrText>`);
const track = 'w:id="9" w:author="Ana" w:date="2026-12-01T10:00:00Z"';

/** What stands between the words of contracts and forms. */
const pieces = [
  text('Zakupac plaća '),
  text('najkasnije ', '<w:b/>'),
  text('do petog ', '<w:lang w:val="sr-Latn-RS"/>'),
  text('👍🏽 '),
  run('<w:tab/>'),
  run('<w:br w:type="page"/>'),
  run('<w:t>u mesecu</w:t><w:br/><w:t>posle roka</w:t>'),
  field(instruction('REF rok'), text('tačka 3')),
  field(instruction('MERGEFIELD Titula'), ''),
  run(
    '<w:fldChar w:fldCharType="begin"/><w:instrText>DATE</w:instrText><w:fldChar w:fldCharType="separate"/><w:t>1.2.2027.</w:t><w:fldChar w:fldCharType="end"/>'
  ),
  text('15 000 din '),
  field(
    instruction('HYPERLINK "https://primer.rs"'),
    text('vidi ') + field(instruction('REF cena'), text('cenu'))
  ),
  field(
    instruction('IF ') +
      field(instruction('MERGEFIELD Pol'), text('M')) +
      instruction(' = "M" "gospodin" "gospođa"'),
    text('gospodin')
  ),
  `<w:hyperlink w:anchor="rok">${text('rok plaćanja')}</w:hyperlink>`,
  `<w:commentRangeStart w:id="4"/>${text('zatezna kamata ')}<w:commentRangeEnd w:id="4"/>${run('<w:commentReference w:id="4"/>')}`,
  `<w:ins ${track}>${text('mesečno ')}</w:ins>`,
  `<w:del ${track}>${run('<w:delText>godišnje </w:delText>')}</w:del>`,
  `<w:sdt><w:sdtPr><w:tag w:val="grad"/></w:sdtPr><w:sdtContent>${text('Novi Sad')}</w:sdtContent></w:sdt>`,
  `<w:smartTag w:element="date">${text('1. marta')}</w:smartTag>`,
  `<w:bookmarkStart w:id="5" w:name="rok"/>${text('po ugovoru ')}<w:bookmarkEnd w:id="5"/>`
];

/** The same numbers each time, so that a failure can be looked at. */
function numbersFrom(seed: number) {
  let last = seed;
  return (below: number) => {
    last = (last * 48271) % 2147483647;
    return last % below;
  };
}

/** Places where a cursor can stand, by paragraph. */
function placesIn(doc: Node) {
  const paragraphs: number[][] = [];
  doc.descendants((node, at) => {
    if (node.type.name !== 'paragraph') return true;
    const places = [at + 1];
    node.forEach((child, offset) => {
      const letters = child.isText ? Array.from(child.text!) : [];
      let place = at + 1 + offset;
      for (const { length } of letters) places.push((place += length));
      if (!child.isText) places.push(place + child.nodeSize);
    });
    paragraphs.push(places);
    return false;
  });
  return paragraphs;
}

function edit({ doc, tr, schema }: EditorState, number: (below: number) => number) {
  const paragraphs = placesIn(doc);
  const places = paragraphs[1]!;
  const [from, to] = [number(places.length), number(places.length)].sort((one, other) => one - other);
  const [start, end] = [places[from!]!, places[to!]!];
  const paragraph = (words: string) => schema.nodes.paragraph!.create(null, schema.text(words));
  const edits = [
    () => tr.insertText(' žuto ', start),
    () => tr.insertText('novo', start, end),
    () => tr.delete(start, end),
    () => tr.addMark(start, end, schema.marks.bold!.create()),
    () => tr.split(start, 1, [{ type: schema.nodes.paragraph!, attrs: { paraId: '0A0A0A0A' } }]),
    () => tr.join(places[0]! - 1),
    () => tr.delete(start, paragraphs[2]![3]!),
    () => tr.insert(places[0]! - 1, [paragraph('Prvi red'), paragraph('Drugi red')])
  ];
  return edits[number(edits.length)]!();
}

/** Paragraphs by line, bold letters in capitals. A field without a value shows nothing. */
function readingOf(doc: Node) {
  const lines: string[] = [];
  doc.descendants((node) => {
    if (node.type.name === 'paragraph') lines.push('');
    const isBold = node.marks.some(({ type }) => type.name === 'bold');
    const shown = node.isText ? node.text! : String(node.attrs.displayText ?? '').trim();
    lines.push(lines.pop() + (isBold ? shown.toUpperCase() : shown));
  });
  return lines;
}

test('whatever is edited, the file says what the screen showed', async () => {
  const number = numbersFrom(2027);
  for (let round = 0; round < 60; round++) {
    const content = Array.from({ length: 1 + number(5) }, () => pieces[number(pieces.length)]).join('');
    const file = fileWith(
      `<w:p>${text('Prvi pasus.')}</w:p><w:p>${content}</w:p><w:p>${text('Poslednji pasus.')}</w:p><w:sectPr/>`
    );
    const { state, save } = await openInEditor(file);
    for (let time = 0; time < 4; time++) {
      const edited = edit(state, number);
      const again = await openInEditor(await save(edited));
      expect(readingOf(again.state.doc), `${content}\n${JSON.stringify(edited.steps)}`).toEqual(
        readingOf(edited.doc)
      );
    }
  }
});
