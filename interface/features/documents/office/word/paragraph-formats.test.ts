import { schema } from '@eigenpal/docx-editor-core/prosemirror';
import { EditorState } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { DocumentLists } from './document-lists.ts';
import { savedFormats } from './paragraph-formats.ts';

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
  ['the sign and indent of the next level', item, { numPr: { numId: 1, ilvl: 1 } }, { mark: '◦', left: 800 }],
  ['the indent of the style where a list ends', item, { numPr: null }, { left: 300 }],
  [
    'the page break in its text, whatever its style',
    { indentLeft: 0, pageBreakBefore: true, renderedPageBreakBefore: true },
    { styleId: 'Naslov', pageBreakBefore: null },
    { page: true }
  ]
])('a paragraph is saved with %s', (_what, before, change, expected) => {
  const said = { indentLeft: before.indentLeft };
  const attributes = { paraId: '1', styleId: 'Pasus', ...before, _originalFormatting: said };
  const doc = schema.node('doc', null, [schema.node('paragraph', attributes)]);
  const state = EditorState.create({ doc, plugins: [savedFormats(lists, () => styles)] });
  const changed = state.tr.setNodeMarkup(0, undefined, { ...attributes, ...change });
  const { attrs } = state.apply(changed).doc.firstChild!;
  const found = {
    mark: attrs.listMarker,
    left: attrs.indentLeft,
    page: attrs.pageBreakBefore,
    said: attrs._originalFormatting.indentLeft
  };
  expect(found).toMatchObject(expected);
});
