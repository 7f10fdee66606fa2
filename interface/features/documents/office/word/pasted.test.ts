import { schema } from '@eigenpal/docx-editor-core/prosemirror';
import { EditorState } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { withoutTaken } from './pasted.ts';

test('a section ends where it did: its end moves along, but isn’t copied', () => {
  const attributes = { paraId: '0A0A0A0A', sectionBreakType: 'nextPage', pageBreakBefore: true };
  const end = schema.node('paragraph', attributes, [schema.text('Cena')]);
  const pasted = (...lines: (typeof end)[]) => {
    const state = EditorState.create({ doc: schema.node('doc', null, lines) });
    const copy = schema.node('doc', null, [end]).slice(0, end.nodeSize);
    return withoutTaken(copy, state).content.firstChild!.attrs;
  };
  expect(pasted(schema.node('paragraph'), end)).toMatchObject({
    paraId: null,
    sectionBreakType: null,
    pageBreakBefore: true
  });
  expect(pasted(schema.node('paragraph'))).toMatchObject(attributes);
});
