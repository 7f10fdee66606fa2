import { expect, test } from 'vitest';
import { workOf } from '#tests/work.ts';
import { linesOf } from './mail-text.ts';

test.each([
  [
    'the columns of a table',
    '<table><tr><th>Artikal</th><th>Popust</th></tr> <tr><td><p>Vijak</p></td><td></td><td><p>5</p></td></tr></table>Hvala',
    'Artikal\tPopust\nVijak\t\t5\nHvala'
  ],
  [
    'no lines of the frame around it',
    '<table><tr><td></td></tr><tr><td>Zdravo,<br><br><table><tr><td>a</td><td>b</td></tr></table></td></tr></table>',
    'Zdravo,\n\na\tb'
  ],
  ['the numbers of a list', '<ol start="3"><li>Prvo</li><li><p>Drugo</p></li></ol>', '3. Prvo\n4. Drugo'],
  [
    'letters and signs that have names',
    'Gr&uuml;&szlig;e &ndash; 5&nbsp;&euro;, po&scaron;iljka',
    'Grüße – 5 €, pošiljka'
  ],
  ['what is crossed out', 'Cena <s>12</s> <b style="text-decoration: line-through">9</b> 8', 'Cena 1̶2̶ 9̶ 8'],
  [
    'empty lines, and blanks that count',
    '<div>a </div>\n<div><br></div>&nbsp;&nbsp;b &amp;lt;',
    'a\n\n  b &lt;'
  ],
  [
    'nothing that isn’t read',
    '<head><title>x</title></head><style>a {}</style><!-- b --><p title="a > b">Da</p>',
    'Da'
  ]
])('plain text keeps %s', (_what, html, text) => {
  expect(linesOf(html)).toBe(text);
});

test('a long letter keeps its end, and tags that never end hold up nobody', async () => {
  expect(linesOf(`${'<p>Stavka ugovora</p>'.repeat(20_000)}Kraj`)).toMatch(/ugovora\nKraj$/);
  const rows = ['<', '<a "', '<!--', '<style ', '<td>', ' '].map((tag) => tag.repeat(50_000));
  expect(await workOf(() => rows.forEach(linesOf))).toBeLessThan(1500);
});
