import { schema } from '@eigenpal/docx-editor-core/prosemirror';
import { expect, test } from 'vitest';
import { findText } from './find-text.ts';

test.each([
  ['cacak', ['Čačak', 'čačak']],
  ['ČAČAK', ['Čačak', 'čačak']],
  ['ljubic', ['Љубић']],
  ['nema ga', []]
])('"%s" is found as it stands in the text', (sought, expected) => {
  const paragraph = (text: string) => schema.nodes.paragraph!.create(null, schema.text(text));
  const doc = schema.nodes.doc!.create(null, [paragraph('Grad Čačak, čačak'), paragraph('Милан Љубић')]);
  expect(findText(doc, sought).map(({ from, to }) => doc.textBetween(from, to))).toEqual(expected);
});
