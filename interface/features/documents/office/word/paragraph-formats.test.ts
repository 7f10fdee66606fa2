import { schema } from '@eigenpal/docx-editor-core/prosemirror';
import { EditorState, TextSelection } from 'prosemirror-state';
import { CellSelection, deleteCellSelection } from 'prosemirror-tables';
import { expect, test } from 'vitest';
import { DocumentLists } from './document-lists.ts';
import { cellsAsBefore, savedFormats, standingAsBefore, unnumberedIn } from './paragraph-formats.ts';

const level = (ilvl: number, lvlText: string) => ({
  ilvl,
  lvlText,
  numFmt: 'bullet' as const,
  pPr: { indentLeft: 400 * (ilvl + 1) }
});
const lists = new DocumentLists(() => ({
  abstractNums: [{ abstractNumId: 0, levels: [level(0, '•'), level(1, '◦')] }],
  nums: [{ numId: 1, abstractNumId: 0 }]
}));
const styles = { styles: [{ styleId: 'Pasus', type: 'paragraph' as const, pPr: { indentLeft: 300 } }] };
const item = { numPr: { numId: 1, ilvl: 0 }, indentLeft: 400, listMarker: '•' };

test.each([
  ['the indent that Backspace takes away', { indentLeft: 720 }, { indentLeft: null }, { said: 0 }],
  [
    'that of its style, too',
    { indentLeft: 300, _originalFormatting: null },
    { indentLeft: null, _originalFormatting: null },
    { said: 0 }
  ],
  [
    'that of its first line',
    { indentLeft: 0, indentFirstLine: 720 },
    { indentFirstLine: null },
    { hangs: true }
  ],
  ['the sign and indent of the next level', item, { numPr: { numId: 1, ilvl: 1 } }, { mark: '◦', left: 800 }],
  [
    'the indent of its list under another style',
    item,
    { styleId: 'Naslov', indentLeft: null },
    { left: 400 }
  ],
  ['the indent of the style where a list ends', item, { numPr: null }, { left: 300 }],
  [
    'the page break in its text, whatever its style',
    { indentLeft: 0, pageBreakBefore: true, renderedPageBreakBefore: true },
    { styleId: 'Naslov', pageBreakBefore: null },
    { page: true }
  ]
])('a paragraph is saved with %s', (_what, before, change, expected) => {
  const said = { indentLeft: before.indentLeft };
  const attributes = { paraId: '1', styleId: 'Pasus', _originalFormatting: said, ...before };
  const doc = schema.node('doc', null, [schema.node('paragraph', attributes)]);
  const state = EditorState.create({ doc, plugins: [savedFormats(lists, () => styles)] });
  const changed = state.tr.setNodeMarkup(0, undefined, { ...attributes, ...change });
  const { attrs } = state.apply(changed).doc.firstChild!;
  const found = {
    mark: attrs.listMarker,
    left: attrs.indentLeft,
    page: attrs.pageBreakBefore,
    said: attrs._originalFormatting.indentLeft,
    hangs: attrs._originalFormatting.hangingIndent
  };
  expect(found).toMatchObject(expected);
});

const headed = {
  styles: [
    { styleId: 'Naslov', type: 'paragraph' as const, next: 'Pasus', pPr: { numPr: { numId: 1, ilvl: 0 } } },
    ...styles.styles
  ]
};
const heading = { paraId: '1', styleId: 'Naslov', numPr: { numId: 1, ilvl: 0 } };

test.each([
  ['text begins behind a heading', 7, ['Naslov', 'Pasus']],
  ['a parted heading is two', 4, ['Naslov', 'Naslov']]
])('%s', (_promise, at, expected) => {
  const doc = schema.node('doc', null, [schema.node('paragraph', heading, schema.text('Članak'))]);
  const state = EditorState.create({ doc, plugins: [savedFormats(lists, () => headed)] });
  const parted = state.apply(state.tr.split(at)).doc;
  expect(parted.children.map(({ attrs }) => attrs.styleId)).toEqual(expected);
});

test('what is begun behind a paragraph is indented and aligned like it, until Backspace takes that away', () => {
  const format = { styleId: 'Pasus', indentLeft: 720, alignment: 'both' };
  const doc = schema.node('doc', null, [schema.node('paragraph', format, schema.text('Član'))]);
  let state = EditorState.create({ doc, plugins: [standingAsBefore()] });
  state = state.apply(state.tr.setSelection(TextSelection.create(doc, 5)));
  const type = schema.nodes.paragraph!;
  state = state.apply(state.tr.split(5, 1, [{ type, attrs: { styleId: 'Pasus' } }]));
  expect(state.doc.lastChild!.attrs).toMatchObject(format);
  const plain = { ...format, indentLeft: null };
  state = state.apply(state.tr.setNodeMarkup(6, undefined, plain));
  expect(state.doc.lastChild!.attrs).toMatchObject(plain);
});

test('a heading without its number is known, however it came about', () => {
  const line = (attributes: object) => schema.node('paragraph', { ...heading, ...attributes });
  const doc = schema.node('doc', null, [
    line({}),
    line({ paraId: '2', numPr: null }),
    line({ paraId: '3', styleId: 'Pasus', numPr: null })
  ]);
  expect(unnumberedIn(doc, headed)).toEqual(['2']);
});

test('a line that is begun without any format stands as text of the document does', () => {
  const spaced = { docDefaults: { pPr: { spaceAfter: 160 } }, styles: [] };
  const state = EditorState.create({ schema, plugins: [savedFormats(lists, () => spaced)] });
  const { doc } = state.apply(state.tr.insert(0, schema.node('paragraph')));
  expect(doc.firstChild!.attrs.spaceAfter).toBe(160);
});

test('what is written into an emptied cell stands as the text before it did', () => {
  const cell = (text: string) =>
    schema.node('tableCell', null, [
      schema.node('paragraph', { paraId: text, alignment: 'right', spaceAfter: 160 }, schema.text(text))
    ]);
  const row = schema.node('tableRow', null, [cell('120'), cell('40')]);
  const doc = schema.node('doc', null, [schema.node('table', null, [row])]);
  let state = EditorState.create({ doc, plugins: [cellsAsBefore()] });
  const selection = CellSelection.create(doc, 2, 2 + row.firstChild!.nodeSize);
  state = state.apply(state.tr.setSelection(selection));
  deleteCellSelection(state, (tr) => (state = state.apply(tr)));
  for (const { firstChild, textContent } of state.doc.firstChild!.firstChild!.children) {
    expect(textContent).toBe('');
    expect(firstChild!.attrs).toMatchObject({ paraId: null, alignment: 'right', spaceAfter: 160 });
  }
});

test('a look that is chosen in an empty line is saved with it, and leaves its font', () => {
  const arial = { docDefaults: { rPr: { fontFamily: { ascii: 'Arial' }, fontSize: 22 } }, styles: [] };
  const doc = schema.node('doc', null, [schema.node('paragraph', { paraId: '1' })]);
  const state = EditorState.create({ doc, plugins: [savedFormats(lists, () => arial)] });
  const { attrs } = state.apply(state.tr.setNodeAttribute(0, 'defaultTextFormatting', { fontSize: 48 })).doc
    .firstChild!;
  const look = { fontFamily: { ascii: 'Arial' }, fontSize: 48 };
  expect(attrs.defaultTextFormatting).toMatchObject(look);
  expect(attrs._originalFormatting.runProperties).toMatchObject(look);
});

test('a style takes the place of what a paragraph said itself, and spaces its letters', () => {
  const title = {
    type: 'paragraph' as const,
    styleId: 'Naslov',
    pPr: { spaceAfter: 80 },
    rPr: { spacing: -10 }
  };
  const said = { spaceAfter: 200 };
  const attributes = { paraId: '1', styleId: 'Pasus', ...said, _originalFormatting: said };
  const doc = schema.node('doc', null, [schema.node('paragraph', attributes, schema.text('Ugovor'))]);
  const state = EditorState.create({
    doc,
    plugins: [savedFormats(lists, () => ({ styles: [...styles.styles, title] }))]
  });
  const changed = { ...attributes, styleId: 'Naslov', spaceAfter: 80 };
  const { attrs, firstChild } = state.apply(state.tr.setNodeMarkup(0, undefined, changed)).doc.firstChild!;
  expect(attrs._originalFormatting).not.toHaveProperty('spaceAfter');
  expect(firstChild!.marks.map(({ attrs: { spacing } }) => spacing)).toEqual([-10]);
});
