import { expect, test } from 'vitest';
import { addPartner, changePartner, deletePartner, listPartners } from '#contract/partners.ts';
import { useService } from '../core/service.double.ts';

const { person, db } = useService();
const partner = {
  firm_name: 'Pekara Kod Lipe',
  pib: '108936429',
  mb: '20872152',
  address: 'Trg slobode 2',
  city: 'Sombor',
  zip: '25000',
  country: 'RS'
};

test('a partner is added once, though the wish came twice', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const body = { ...partner, company_id: companyId, operation_id: 'the same' };
  const first = await call(addPartner, { body });
  expect(await call(addPartner, { body })).toEqual(first);
  const found = (await call(listPartners)).filter(({ pib }) => pib === partner.pib);
  expect(found).toEqual([first]);
});

test('a buyer abroad stays abroad when a domestic company corrects his data', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const { id } = await call(addPartner, { body: { ...partner, company_id: companyId } });
  db().run(`UPDATE partners SET country = 'HU' WHERE id = :id`, { id });
  const changed = await call(changePartner, {
    body: { ...partner, id, company_id: companyId, pib: 'HU11111111', mb: '', city: 'Baja' }
  });
  expect(changed).toMatchObject({ city: 'Baja', country: 'HU' });
});

test('what somebody else has changed meanwhile, and what is faulty, is refused', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const { id, version } = await call(addPartner, { body: { ...partner, company_id: companyId } });
  const body = { ...partner, id, version, company_id: companyId };
  await call(changePartner, { body });
  expect(await call(changePartner, { body })).toMatchObject({ code: 'VERSION_CONFLICT' });
  expect(await call(changePartner, { body: { ...body, pib: '1' } })).toMatchObject({ fault: 'pib_length' });

  await call(deletePartner, { body: { company_id: companyId, partner_id: id } });
  expect((await call(listPartners)).map((listed) => listed.id)).not.toContain(id);
});

test('partners of another company are out of reach', async () => {
  const milica = await person('milica.saric', 'Sava');
  const stranger = await person('vrsac.nabavka', 'Vršac');
  const [theirs] = await milica.call(listPartners);
  const forged = { company_id: milica.companyId, partner_id: theirs!.id };
  const moved = { company_id: stranger.companyId, partner_id: theirs!.id };
  expect(await stranger.call(deletePartner, { body: forged })).toMatchObject({ code: 'FORBIDDEN' });
  expect(await stranger.call(deletePartner, { body: moved })).toMatchObject({ code: 'NOT_FOUND' });
});

test('a body can name another of the user’s companies, but not a stranger’s', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const addTo = ({ companyId }: { companyId: string }) =>
    call(addPartner, { body: { ...partner, company_id: companyId, pib: 'HU12345678' } });
  const triglav = await person('milica.saric', 'Triglav');
  expect(await addTo(triglav)).toMatchObject({ company_id: triglav.companyId });
  expect(await addTo(await person('vrsac.prodaja', 'Vršac'))).toMatchObject({ code: 'FORBIDDEN' });
});
