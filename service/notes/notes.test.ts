import { expect, test } from 'vitest';
import type { Note } from '#contract/notes.ts';
import { useVisitors } from '../account/visitors.double.ts';

const { newBrowser, context } = useVisitors();

async function signIn(login: string, companyName: string) {
  const browser = newBrowser();
  await browser.signIn(login);
  const { id } = context().db.one<{ id: string }>('SELECT id FROM companies WHERE name LIKE :name', {
    name: `${companyName}%`
  })!;
  return async (method: string, path = '', body?: object) =>
    (await browser.call(method, `/company/${id}/notes${path}`, body)) as unknown as Note & { status: number };
}

test('colleagues share their notes, and one’s change doesn’t run over another’s', async () => {
  const milica = await signIn('milica.saric', 'Sava');
  const nikola = await signIn('nikola.djukic', 'Sava');
  const form = { title: 'Ključ', text: 'Kod portira', color: 'blue' };
  const note = await milica('POST', '', form);
  expect(note).toMatchObject({ ...form, author_name: 'Milica Šarić' });

  const change = { ...form, text: 'Kod Nikole', version: note.version };
  expect(await nikola('PUT', `/${note.id}`, change)).toMatchObject({
    text: 'Kod Nikole',
    author_name: 'Milica Šarić'
  });
  expect(await milica('PUT', `/${note.id}`, { ...change, text: 'Kod mene' })).toMatchObject({
    status: 409,
    code: 'VERSION_CONFLICT'
  });
  expect(Object.values(await milica('GET'))).toContainEqual(expect.objectContaining({ text: 'Kod Nikole' }));

  const accountant = await signIn('ana.kovac', 'Sava');
  expect(await accountant('GET'), 'door codes are for colleagues').toMatchObject({ status: 403 });
  expect(await accountant('DELETE', `/${note.id}`)).toMatchObject({ status: 403 });
  const stranger = await signIn('vrsac.prodaja', 'Vršac');
  expect(await stranger('PUT', `/${note.id}`, form)).toMatchObject({ status: 404 });
  expect(await stranger('DELETE', `/${note.id}`)).toMatchObject({ status: 404 });
  expect(await nikola('DELETE', `/${note.id}`)).toMatchObject({ status: 200 });
});
