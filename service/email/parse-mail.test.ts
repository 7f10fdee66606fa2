import { expect, test } from 'vitest';
import { workOf } from '#tests/work.ts';
import { parseMail, textOf } from './parse-mail.ts';

test('a row of tags that never end holds up nobody', async () => {
  const tags = ['<', '<a ', '<style ', '<!--'];
  expect(await workOf(() => tags.forEach((tag) => textOf(tag.repeat(100_000))))).toBeLessThan(1000);
  expect(textOf('<style>a {}</style><p title="x">Dobar&nbsp;dan</p>').trim()).toBe('Dobar dan');
});

const read = (...lines: string[]) => {
  const source = Buffer.from(lines.join('\r\n'));
  return parseMail({ source, size: source.length });
};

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

test('raw letters are read as people here write them, in texts and in addresses', async () => {
  const old = Buffer.from('Subject: x\r\n\r\n\xd0or\xf0e \xc8uki\xe6, 5 \x80', 'latin1');
  expect((await parseMail({ source: old, size: old.length })).text.trim()).toBe('Đorđe Čukić, 5 €');
  expect((await read('From: Пошта <пошта@фирма.срб>', '', 'x')).from.email).toBe('пошта@фирма.срб');
});
