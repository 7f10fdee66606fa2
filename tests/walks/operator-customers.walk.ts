/*
 * Drives the operator's console through creating a company, giving a person access to it and
 * changing a user's password. The company and password forms are sent once with a bad value, then
 * corrected in the same open dialog. Order matters in the first walk: access, removal and the
 * module switch all act on the company page that creation leads to.
 */
import { walk } from '#tests/walk.ts';

walk('an operator sets a company up and gives it its people', async ({ open }) => {
  const page = await open('/admin/companies', { user: 'operator' });
  // Without exact, the name would match any button whose label merely contains "Dodaj".
  const add = page.getByRole('button', { name: 'Dodaj', exact: true });
  await add.click();
  const company = page.getByRole('dialog', { name: 'Nova firma' });
  await company.getByLabel('Naziv').fill('Nova Firma d.o.o.');
  await company.getByLabel('PIB').fill('100002888');
  const send = company.getByRole('button', { name: 'Dodaj', exact: true });
  await send.click();
  await company.getByText('Ovaj PIB nije ispravan').first().waitFor();
  // Only the last digit changes, 8 to 7. The name typed earlier must survive the refusal, as it is
  // not filled again.
  await company.getByLabel('PIB').fill('100002887');
  await send.click();
  await page.getByRole('heading', { name: 'Nova Firma d.o.o.' }).waitFor();

  await page.getByRole('button', { name: 'Daj pristup' }).click();
  const access = page.getByRole('dialog', { name: 'Daj pristup' });
  await access.getByRole('combobox').first().click();
  // The search field is looked up on the page, not inside the dialog, and "djukic" must find
  // "Đukić".
  await page.getByPlaceholder('Traži').last().fill('djukic');
  await page.getByRole('option', { name: /Nikola/ }).click();
  await access.getByRole('combobox', { name: /Uloga/ }).click();
  await page.getByRole('option', { name: /Administrator/ }).click();
  await access.getByRole('button', { name: 'Daj pristup' }).click();
  await page.getByRole('link', { name: 'Nikola Đukić' }).waitFor();

  await page.getByRole('button', { name: 'Radnje: Nikola Đukić' }).click();
  await page.getByRole('menuitem', { name: 'Ukloni' }).click();
  const question = page.getByRole('dialog');
  await question.getByRole('button', { name: 'Ukloni' }).click();
  // Removal ends in an alert with the question still open. Cancelling keeps Nikola in the company,
  // which the last step relies on when it signs in as him.
  await question.getByRole('alert').waitFor();
  await question.getByRole('button', { name: 'Odustani' }).click();

  await page.getByRole('switch', { name: 'Nekretnine' }).click();
  await page.getByText('Modul je promenjen').waitFor();
  // The company's own people see all of it in their log.
  const owner = await open('/?manual=true', { user: 'nikola.djukic' });
  await owner.getByText('Nova Firma d.o.o.').waitFor();
});

walk('a new password holds only where it was typed twice alike', async ({ open }) => {
  const page = await open('/admin/users', { user: 'operator' });
  await page.getByPlaceholder('Traži').fill('djukic');
  await page.getByText('Nikola Đukić').click();
  await page.getByRole('button', { name: 'Promeni lozinku' }).click();
  const dialog = page.getByRole('dialog', { name: 'Promeni lozinku' });
  const [first, second] = [dialog.locator('input').first(), dialog.locator('input').last()];
  await first.fill('druga-lozinka-9');
  await second.fill('druga-lozinka-8');
  const send = dialog.getByRole('button', { name: 'Promeni lozinku' });
  await send.click();
  await dialog.getByText('Lozinke se ne poklapaju.').waitFor();
  // Only the repeat is retyped, so the first field must still hold its value after the mismatch.
  await second.fill('druga-lozinka-9');
  await send.click();
  await page.getByText('Lozinka je promenjena').waitFor();
  await dialog.waitFor({ state: 'hidden' });
});
