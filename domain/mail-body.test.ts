import { expect, test } from 'vitest';
import { workOf } from '#tests/work.ts';
import { parseEmailContent, parseMimeMultipart } from './mail-body.ts';

const lines = (...all: string[]) => all.join('\r\n');
const part = (type: string, body: string, encoding = '7bit') =>
  lines(`Content-Type: ${type}; charset=utf-8`, `Content-Transfer-Encoding: ${encoding}`, '', body);
const multipart = (...parts: string[]) =>
  lines(
    'Content-Type: multipart/mixed; boundary="=_a"',
    '',
    ...parts.flatMap((one) => ['--=_a', one]),
    '--=_a--'
  );

const talkOfMail =
  'Važi, https://cvor.example/p?id=20&c=3D\n\n-----Original Message-----\nContent-Type: reč\n\n--\nJelena';

const aboutCodes = 'Na kraju reda stoji =\na razmak se piše =20, zar ne?';
const beginsWithPart = lines('--=_a', part('text/plain', 'Zdravo'), '--=_a--', 'Šta je to?');
const quotesPart = lines('Stiglo mi je ovo:', '', beginsWithPart);

const namesPeople = 'Dana 3.11. A. Kovač <a.kovac@firma.rs> piše:\n> Matica  10\n> Vijak    5';

test.each<[string, [html: string, text: string], { html?: string; text?: string }]>([
  [
    'a whole message in the text is read',
    [
      '',
      multipart(
        part('text/plain', 'Dve strane.'),
        part('text/html', '<p>Dve=20<b>strane</b>=C4=8D</p>', 'quoted-printable')
      )
    ],
    { html: '<p>Dve <b>strane</b>č</p>' }
  ],
  ['what only talks of mail stays as it is', ['', talkOfMail], { text: talkOfMail }],
  ['so does a text about codes', ['', aboutCodes], { text: aboutCodes }],
  ['a text that names people keeps its lines', ['', namesPeople], { text: namesPeople }],
  ['and one that quotes a part of a message', ['', quotesPart], { text: quotesPart }],
  ['also where it begins with that', ['', beginsWithPart], { text: beginsWithPart }],
  [
    'a long line that was cut is whole again',
    ['', `${'Poštovani, šaljemo ponudu za regale i =C4=8Dekamo vaš odgovor do pet'}=\r\nka.`],
    { text: 'Poštovani, šaljemo ponudu za regale i čekamo vaš odgovor do petka.' }
  ],
  [
    'HTML that was left encoded is decoded',
    ['', '<p class=3D"a">Po=C5=A1tovani, =\r\nSava</p>'],
    { html: '<p class="a">Poštovani, Sava</p>' }
  ],
  [
    'an address is no code',
    ['<a href="https://a.example/?id=20">a</a>', ''],
    { html: '<a href="https://a.example/?id=20">a</a>' }
  ]
])('%s', (_promise, [html, text], shown) => {
  expect(parseEmailContent(html, text)).toMatchObject({ html: '', tooLarge: false, ...shown });
});

test('of several parts the first text and the last HTML count, down to the ninth level', () => {
  const parts = [
    part('text/plain', 'prvi'),
    part('text/html', '<p>1</p>'),
    part('text/plain', 'drugi'),
    part('text/html', 'PHA+MjwvcD4=', 'base64')
  ];
  expect(parseMimeMultipart(multipart(...parts))).toEqual({ text: 'prvi', html: '<p>2</p>' });

  const nested = (levels: number): string =>
    levels === 0
      ? part('text/plain', 'dno')
      : multipart(nested(levels - 1)).replaceAll('=_a', `=_a${levels}`);
  expect(parseMimeMultipart(nested(9))?.text).toBe('dno');
  expect(parseMimeMultipart(nested(10))).toBeUndefined();
});

test('what would stop the page for long is not shown', () => {
  expect(parseEmailContent('<td><p>a</p></td>'.repeat(6000), '').tooLarge).toBe(true);
  expect(parseEmailContent(`<p>${'a'.repeat(900_000)}</p>`, '').tooLarge).toBe(false);
});

test('a row of tags that are never closed holds up nobody', async () => {
  expect(await workOf(() => parseEmailContent('', '<p '.repeat(300_000)))).toBeLessThan(500);
});
