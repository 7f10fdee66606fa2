/*
 * Checks that decodeText finds the alphabet of single-byte files: e8 stands for "č" in the first
 * and for "и" in the second, while the third names its encoding in the XML head.
 */
import { expect, test } from 'vitest';
import { decodeText } from './plain-text.ts';

test.each([
  [
    'Šifra;Naziv;Mesto\n7;Kuća;Čačak',
    '8a 69 66 72 61 3b 4e 61 7a 69 76 3b 4d 65 73 74 6f 0a 37 3b 4b 75 e6 61 3b c8 61 e8 61 6b'
  ],
  ['Шифра;Назив\n7;Кућа', 'd8 e8 f4 f0 e0 3b cd e0 e7 e8 e2 0a 37 3b ca f3 9e e0'],
  [
    '<?xml version="1.0" encoding="ISO-8859-5"?><a>Кућа</a>',
    `${Buffer.from('<?xml version="1.0" encoding="ISO-8859-5"?><a>').toString('hex').replace(/../g, '$& ')}ba e3 fb d0 3c 2f 61 3e`
  ]
])('reads %j from a file of an older program', (text, bytes) => {
  expect(decodeText(Uint8Array.from(bytes.split(' '), (byte) => parseInt(byte, 16)))).toBe(text);
});
