import sharp, { type Sharp } from 'sharp';
import { expect, test } from 'vitest';
import { getCompanyData } from '#contract/company.ts';
import { getSettingsOverview, saveCompanySettings } from '#contract/company-settings.ts';
import { useService } from '../core/service.double.ts';

const { person, address, db } = useService();

test('the company’s record: saved over nobody’s head, and never without a name', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const data = await call(getCompanyData);
  const body = { ...data, phone: ' 011 555 333 ', default_currency: 'EUR', pib: '100000016' };
  const saved = await call(saveCompanySettings, { body });
  expect(saved).toMatchObject({ phone: '011 555 333', default_currency: 'EUR', pib: data.pib });
  expect(await call(saveCompanySettings, { body })).toMatchObject({ code: 'VERSION_CONFLICT' });
  expect(await call(saveCompanySettings, { body: { ...saved, name: ' ' } })).toMatchObject({
    code: 'COMPANY_NAME_REQUIRED',
    field: 'name'
  });
  const nikola = await person('nikola.djukic', 'Sava');
  expect(await nikola.call(saveCompanySettings, { body: saved })).toMatchObject({ code: 'FORBIDDEN' });
});

const picture = (width: number, height = width) =>
  sharp({ create: { width, height, channels: 3, background: '#c00' } });

test('a logo is uploaded, shown in any size, replaced, and its old file goes', async () => {
  const { send, headers, companyId } = await person('milica.saric', 'Sava');
  const upload = async (content?: Uint8Array<ArrayBuffer>) => {
    const form = new FormData();
    if (content) form.append('file', new Blob([content], { type: 'image/png' }), 'logo.png');
    return (await send('POST', '/company/logo', form)) as { status: number; body: { code?: string } };
  };
  const show = (query: string) => fetch(`${address()}/v1/company/${companyId}/logo${query}`, { headers });
  expect((await show('')).status).toBe(404);

  const bytes = async (image: Sharp) => new Uint8Array(await image.toBuffer());
  expect(await upload(await bytes(picture(800, 200).jpeg()))).toMatchObject({ status: 200 });
  const small = await sharp(await (await show('?size=256&v=1')).arrayBuffer()).metadata();
  expect(small).toMatchObject({ format: 'png', width: 256, height: 64 });
  expect(await sharp(await (await show('')).arrayBuffer()).metadata()).toMatchObject({ width: 800 });

  const first = db().one<{ hash: string }>('SELECT hash FROM company_logos')!;
  expect(await upload(await bytes(picture(300).png()))).toMatchObject({ status: 200 });
  expect(db().one('SELECT hash FROM company_logos')).not.toEqual(first);

  for (const [content, code] of [
    [undefined, 'LOGO_REQUIRED'],
    [new Uint8Array(), 'LOGO_EMPTY'],
    [new TextEncoder().encode('<svg xmlns="http://www.w3.org/2000/svg"/>'), 'LOGO_FORMAT'],
    [await bytes(picture(4200, 10).png()), 'LOGO_DIMENSIONS'],
    [(await bytes(picture(200).jpeg())).slice(0, 300), 'LOGO_INVALID']
  ] as const) {
    expect(await upload(content)).toMatchObject({ body: { code } });
  }
  expect((await show('')).status, 'what was refused changes nothing').toBe(200);
});

test('the overview has a figure for every card', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const overview = await call(getSettingsOverview);
  expect(overview).toMatchObject({
    missing_facts: ['email'],
    has_logo: true,
    bank_accounts: { count: 3, foreign_currency_count: 1 },
    people: { count: 2, administrator_count: 1, without_second_factor_count: 2, invited_count: 1 },
    exchange: { syncs: [] }
  });
  expect(overview.invoices.issued_count).toBeGreaterThan(0);
  expect(overview.last_changes[0]).toMatchObject({ username: 'Milica Šarić' });
});
