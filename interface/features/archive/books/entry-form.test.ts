import { expect, test } from 'vitest';
import type { DocumentType } from '#contract/company.ts';
import { newEntry, takeType } from './entry-form.ts';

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
