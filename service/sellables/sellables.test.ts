import { expect, test } from 'vitest';
import { addSellable, changeSellable, deleteSellable, listSellables } from '#contract/sellables.ts';
import { useService } from '../core/service.double.ts';

const { person, db } = useService();

test('the catalogue fills in what a saved invoice line leaves open', async () => {
  const { call, companyId: company_id } = await person('milica.saric', 'Sava');
  const article = { company_id, name: 'Ležaj 6204', jm: 'H87', jm_price: 312.5, currency: '' };
  const added = await call(addSellable, { body: article });
  expect(added).toMatchObject({ type: 'proizvod', currency: 'RSD', tax_category: 'S20', tax: '20' });
  const changed = await call(changeSellable, {
    body: { ...article, id: added.id, tax_category: 's10', tax: 10 }
  });
  expect(changed).toMatchObject({ tax_category: 'S10', tax: '10' });
  const odd = { ...article, id: added.id, tax_category: 'S', tax: '9,5' };
  expect(await call(changeSellable, { body: odd })).toMatchObject({ tax: '9.5' });
  await call(deleteSellable, { body: { company_id, item_id: added.id } });
  expect((await call(listSellables)).map(({ id }) => id)).not.toContain(added.id);
});

test('a code means one article, and those that have shared one since long can still be changed', async () => {
  const { call, companyId: company_id } = await person('milica.saric', 'Sava');
  const article = { company_id, name: 'Klin', sifra: 'KV-5', jm: 'H87', jm_price: 10 };
  await call(addSellable, { body: article });
  const taken = { code: 'SKU_TAKEN', field: 'sifra' };
  expect(await call(addSellable, { body: { ...article, sifra: ' KV-5' } })).toMatchObject(taken);
  const { id } = await call(addSellable, { body: { ...article, sifra: '' } });
  expect(await call(changeSellable, { body: { ...article, id } })).toMatchObject(taken);
  db().run("UPDATE sellables SET sifra = 'KV-5' WHERE id = :id", { id });
  expect(await call(changeSellable, { body: { ...article, id, name: 'Klin 5' } })).toMatchObject({
    name: 'Klin 5'
  });
});
