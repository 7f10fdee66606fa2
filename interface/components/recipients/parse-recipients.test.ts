import { expect, test } from 'vitest';
import { parseRecipients, writePerson } from './parse-recipients.ts';

const ana = { name: 'Ana Kovač', email: 'ana@x.rs' };
const petar = { name: '', email: 'petar@x.rs' };

test.each([
  ['Ana Kovač <ana@x.rs>; petar@x.rs', [ana, petar], []],
  ['"Kovač, Ana; računi" <ana@x.rs>', [{ name: 'Kovač, Ana; računi', email: 'ana@x.rs' }], []],
  ['petar@x.rs ana@x.rs\r\n', [petar, { name: '', email: 'ana@x.rs' }], []],
  [',, ;\n', [], []],
  ['Ana Kovač, petar@x.rs', [petar], ['Ana Kovač']],
  ['petar@x.rs Ana', [], ['petar@x.rs Ana']],
  ['Ana <ana>', [], ['Ana <ana>']]
])('reads %j', (text, valid, invalid) => {
  expect(parseRecipients(text)).toEqual({ valid, invalid });
});

test('reads back what it writes', () => {
  const person = { name: 'Kovač, "Ana" \\ d.o.o.', email: 'ana@x.rs' };
  expect(parseRecipients(`${writePerson(person)}, ${writePerson(petar)}`).valid).toEqual([person, petar]);
});
