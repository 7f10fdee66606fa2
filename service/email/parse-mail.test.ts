import { expect, test } from 'vitest';
import { workOf } from '#tests/work.ts';
import { parseMail, readMailFile, textOf } from './parse-mail.ts';

test('a row of tags that never end holds up nobody', async () => {
  const tags = ['<', '<a ', '<style ', '<!--'];
  expect(await workOf(() => tags.forEach((tag) => textOf(tag.repeat(100_000))))).toBeLessThan(1000);
  expect(textOf('<style>a {}</style><p title="x">Dobar&nbsp;dan</p>').trim()).toBe('Dobar dan');
});

const read = (...lines: string[]) => {
  const source = Buffer.from(lines.join('\r\n'));
  return parseMail({ source, size: source.length });
};

test('days and names that never end hold up nobody either', async () => {
  const heads = [`Date: ${'CET '.repeat(30_000)}(`, 'Content-Type: multipart/mixed; boundary=b'];
  const part = [
    '--b',
    `Content-Disposition: inline; ${'name='.repeat(20_000)}`,
    'Content-Type: text/plain',
    '',
    'x'
  ];
  expect(await workOf(() => read(...heads, '', ...part))).toBeLessThan(1000);
});

test.each([
  ['begins like an encoded word, and never ends', `=?${'a'.repeat(31_000)}`],
  ['begins thousands of them', '=?'.repeat(45_000)]
])('a subject that %s is read at once', async (_kind, subject) => {
  let mail: Awaited<ReturnType<typeof parseMail>>;
  expect(await workOf(async () => (mail = await read(`Subject: ${subject}`, '', 'x')))).toBeLessThan(1000);
  expect(mail!.subject).toBe(subject);
});

test('a message of thousands of empty parts brings a few', async () => {
  const part = ['--b', 'Content-Type: a/b', '', ''];
  const parts = Array.from({ length: 5000 }, () => part).flat();
  const mail = await read('Content-Type: multipart/mixed; boundary=b', '', ...parts, '--b--');
  expect(mail.files).toHaveLength(300);
});

test('one that nobody can read keeps its sender and its day', async () => {
  const nested = Array.from({ length: 1000 }, (_, level) => [
    `Content-Type: multipart/mixed; boundary=b${level}`,
    '',
    `--b${level}`
  ]).flat();
  expect(
    await read('From: ana@x.rs', 'Date: Fri, 13 Nov 2026 09:30:00 +0100 (CET)', ...nested)
  ).toMatchObject({ isUnreadable: true, from: { email: 'ana@x.rs' }, sentAt: '2026-11-13T08:30:00.000Z' });
});

test('a text of blanks beside the HTML hides none of its words', async () => {
  const mail = await read(
    'Content-Type: multipart/alternative; boundary=b',
    '',
    '--b',
    'Content-Type: text/plain',
    '',
    ' \t ',
    '--b',
    'Content-Type: text/html',
    '',
    '<p>Ponuda za regale</p>',
    '--b--'
  );
  expect(mail).toMatchObject({ text: '', preview: 'Ponuda za regale' });
  expect(mail.searchText).toContain('regale');
});

test('a text that stands in the message under a name can be saved, too', async () => {
  const part = (name: string, disposition: string, text: string) => [
    '--b',
    `Content-Disposition: ${disposition}; filename="${name}"`,
    'Content-Type: text/plain; charset=utf-8',
    '',
    text
  ];
  const source = Buffer.from(
    [
      'Content-Type: multipart/mixed; boundary=b',
      '',
      '--b',
      'Content-Type: text/plain; charset=utf-8',
      '',
      'Cene su u prilogu.',
      ...part('cene.txt', 'inline', 'Regal 100'),
      ...part('Ra\xe8un.txt', 'attachment', 'Ukupno 100'),
      '--b--'
    ].join('\r\n'),
    'latin1'
  );
  const { text, files } = await parseMail({ source, size: source.length });
  expect(text).toContain('Regal 100');
  const saved = files.map(async ({ filename, part: place }) => {
    return [
      filename,
      Buffer.from((await readMailFile({ source, part: place }))!)
        .toString()
        .trim()
    ];
  });
  expect(Object.fromEntries(await Promise.all(saved))).toEqual({
    'cene.txt': 'Regal 100',
    'Račun.txt': 'Ukupno 100'
  });
});

test.each([
  ['Fri, 13 Nov 2026 09:30:00 CET', '2026-11-13T08:30:00.000Z'],
  ['Mon, 13 Jul 2026 09:30:00 +0200 (CEST)', '2026-07-13T07:30:00.000Z'],
  ['Mon, 13 Jul 2026 09:30:00 MESZ', '2026-07-13T07:30:00.000Z'],
  // Nobody knows whether that is in January or in May.
  ['05.01.2026 09:30', '']
])('a message of %s has its own time', async (written, sentAt) => {
  expect(await read(`Date: ${written}`, '', 'x')).toMatchObject({ sentAt });
});

test('raw letters are read as people here write them, in texts and in addresses', async () => {
  const old = Buffer.from('Subject: x\r\n\r\n\xd0or\xf0e \xc8uki\xe6, 5 \x80', 'latin1');
  expect((await parseMail({ source: old, size: old.length })).text.trim()).toBe('Đorđe Čukić, 5 €');
  const { from } = await read('From: Наша Пошта <пошта@фирма.срб>', '', 'x');
  expect(from).toEqual({ name: 'Наша Пошта', email: 'пошта@фирма.срб' });
});
