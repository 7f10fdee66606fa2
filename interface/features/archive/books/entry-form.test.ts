/*
 * Checks how an entry's form takes over a document type's rule and what it sends as retention. The
 * first test calls takeType on a plain form. The second drives the dialog through open and save,
 * then reads the bodies of the addBookEntry calls that callsOf gathered.
 */
import { expect, test, vi } from 'vitest';
import { addBookEntry } from '#contract/archive-books.ts';
import type { DocumentType } from '#contract/company.ts';
import { useAnswers } from '#core/answers.double.ts';
import { OpenBook } from './book.svelte.ts';
import { entryForm, newEntry, takeType } from './entry-form.ts';

const { callsOf } = useAnswers();
vi.stubGlobal('location', new URL('https://velmora.example/'));

/**
 * The empty klasifikaciona_oznaka is what lets the first test see a typed code survive.
 */
const type: DocumentType = {
  id: 't1',
  name: 'Izvodi',
  label: 'Računovodstvo',
  save_duration: 120,
  klasifikaciona_oznaka: '',
  broj_saglasnosti: '86/2024',
  rok_cuvanja_tip: 'YEARS',
  rok_cuvanja_uslov: ''
};

test('choosing a type brings its rule, and keeps what the type doesn’t know', () => {
  const form = { ...newEntry(2025), klasifikaciona_oznaka: 'II-3' };
  takeType(form, type);
  expect(form).toMatchObject({
    sadrzaj: 'Izvodi',
    sadrzaj_id: 't1',
    retention: '120',
    klasifikaciona_oznaka: 'II-3',
    broj_saglasnosti: '86/2024'
  });
});

test('a condition is sent only with the retention that has one', async () => {
  const editor = entryForm(new OpenBook('b1', 'all'));
  const form = { ...newEntry(2025), sadrzaj: 'Zakup', kolicina: '2', condition: 'Prestanak zakupa' };
  // The same condition text goes with both choices, so the '60' round shows that read drops it and
  // sends YEARS.
  for (const retention of ['UNTIL_CONDITION', '60'] as const) {
    editor.open({ ...form, retention });
    await editor.save();
  }
  expect(callsOf(addBookEntry).map(({ body }) => [body.rok_cuvanja_tip, body.rok_cuvanja_uslov])).toEqual([
    ['UNTIL_CONDITION', 'Prestanak zakupa'],
    ['YEARS', '']
  ]);
});
