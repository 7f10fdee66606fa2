import { TOTP } from 'otpauth';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Fault } from '#service/core/faults.ts';
import { walk } from '#tests/walk.ts';

const loginName = 'Korisničko ime ili e-pošta';
const companyPage = /\/rs\/company\//;

async function signIn(page: Page, login: string, password = 'velmora2026') {
  await page.getByLabel(loginName).fill(login);
  await page.getByLabel('Lozinka', { exact: true }).fill(password);
  await page.keyboard.press('Enter');
}

/** The newest mail to an address, as it lies in the outbox. */
async function readMail({ outbox }: { outbox: string }, recipient: string) {
  const mails = await (await fetch(outbox)).text();
  return mails.split('<article>').find((mail) => mail.includes(recipient)) ?? '';
}
const linkIn = (mail: string) => /href="([^"]+)"/.exec(mail)?.[1] ?? '';

walk('every failed sign-in says why and keeps what was typed', async ({ open, order }) => {
  const page = await open('/login');
  // The answer comes once the user has been told that it takes long.
  await page.route(
    '**/user/login',
    async (route) => {
      await page.getByText('Server odgovara sporije nego obično.').waitFor();
      await route.continue();
    },
    { times: 1 }
  );
  await signIn(page, 'milica.saric', 'pogresna');
  await page.getByRole('alert').waitFor();

  const failures: [login: string, password: string, text: string, fault?: Omit<Fault, 'path'>][] = [
    ['milica.saric', 'pogresna', 'Korisničko ime ili lozinka nisu tačni.'],
    ['kancelarija@vrsacmetal.rs', 'velmora2026', 'Prijavite se korisničkim imenom.'],
    ['marko.stojic', 'velmora2026', 'Ovaj nalog je isključen.'],
    ['milica.saric', 'velmora2026', 'Previše neuspelih pokušaja.', { kind: 'error', status: 429 }],
    ['milica.saric', 'velmora2026', 'Server trenutno ne može', { kind: 'error', status: 502 }],
    // The browser repeats a call by itself when its answer was lost.
    ['milica.saric', 'velmora2026', 'Prijava nije uspela.', { kind: 'lost-answer', times: 20 }]
  ];
  for (const [login, password, text, fault] of failures) {
    if (fault) await order({ path: '/user/login', ...fault });
    await signIn(page, login, password);
    await page.getByRole('alert').filter({ hasText: text }).waitFor();
    expect(await page.getByLabel(loginName).inputValue()).toBe(login);
    expect(await page.getByLabel('Lozinka', { exact: true }).inputValue()).toBe(password);
  }
});

walk(
  'the code of a mail is pasted in one piece and leads back to where the user was going',
  async ({ open, running }) => {
    const page = await open('/login?return_to=%2Fnotifications');
    await signIn(page, 'petar.ilic');
    await page.getByLabel('Digit 1').waitFor();
    const [code = ''] = /\b\d{6}\b/.exec(await readMail(running, 'petar.ilic@vrsacmetal.rs')) ?? [];
    await page.keyboard.type('12');
    await page.evaluate(
      (text) => {
        const clipboardData = new DataTransfer();
        clipboardData.setData('text', text);
        document.activeElement?.dispatchEvent(
          new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
        );
      },
      `${code.slice(0, 3)} ${code.slice(3)}`
    );
    await page.keyboard.press('Enter');
    await page.waitForURL('/notifications');
  }
);

walk('a new user registers, and his choices stay with the account', async ({ open }) => {
  const page = await open('/login');
  await page.getByRole('button', { name: 'Registruj se' }).click();
  await page.getByLabel('Ime', { exact: true }).fill('Đorđe');
  await page.getByLabel('Prezime').fill('Žikić');
  await page.getByLabel('E-pošta').fill('djordje@primer.rs');
  expect(await page.getByLabel('Korisničko ime').inputValue()).toBe('dorde_zikic');
  await page.getByLabel('Korisničko ime').fill('milica.saric');
  await page.getByLabel('Lozinka', { exact: true }).fill('duga lozinka');
  await page.getByText('Prihvatam uslove').click();
  await page.getByRole('button', { name: 'Napravi nalog' }).click();
  await page.getByRole('alert').filter({ hasText: 'zauzeto' }).waitFor();
  await page.getByLabel('Korisničko ime').fill('djole');
  await page.keyboard.press('Enter');

  await page.getByRole('radio', { name: 'Deutsch' }).click();
  await page.getByRole('button', { name: 'Weiter' }).click();
  await page.getByRole('radio', { name: /^Dokumente/ }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('radio', { name: 'Dunkel' }).click();
  await page.keyboard.press('Enter');
  await page.getByRole('radio', { name: 'Nicht jetzt' }).click();
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').waitFor({ state: 'detached' });

  const elsewhere = await open('/login');
  await signIn(elsewhere, 'djole', 'duga lozinka');
  await elsewhere.locator('html[lang=de].dark').waitFor();
  expect(await elsewhere.getByRole('dialog').count()).toBe(0);
});

walk('a mailed link sets a new password for the chosen account', async ({ open, order, running }) => {
  const page = await open('/login');
  await page.getByRole('button', { name: 'Zaboravljena lozinka' }).click();
  await page.getByLabel(loginName).fill('kancelarija@vrsacmetal.rs');
  await page.keyboard.press('Enter');
  await page.getByText('link stiže na njegovu adresu').waitFor();

  await page.goto(linkIn(await readMail(running, 'kancelarija@vrsacmetal.rs')));
  await page.getByRole('combobox', { name: 'Nalog' }).click();
  await page.getByRole('option', { name: 'vrsac.prodaja' }).click();
  await page.getByLabel('Nova lozinka').fill('nova lozinka');
  await page.getByLabel('Ponovite lozinku').fill('nova');
  await page.keyboard.press('Enter');
  await page.getByText('Lozinke se ne poklapaju.').waitFor();
  await page.getByLabel('Ponovite lozinku').fill('nova lozinka');
  await order({ path: '/user/password-links', method: 'POST', kind: 'lost-answer', times: 20 });
  await page.keyboard.press('Enter');
  await page.getByRole('alert').filter({ hasText: 'Server nije odgovorio' }).waitFor();
  await page.getByRole('link', { name: 'Proveri na prijavi' }).click();
  await signIn(page, 'vrsac.prodaja', 'nova lozinka');
  await page.waitForURL(companyPage);
});

walk('an invited person gets a password and works in the company', async ({ open, running }) => {
  const page = await open('/login');
  await page.goto(linkIn(await readMail(running, 'iva.ilic@savaoprema.rs')));
  await page.getByRole('heading', { name: 'Poziv je prihvaćen' }).waitFor();
  await page.getByRole('link', { name: 'Izaberi lozinku' }).click();
  await page.getByLabel('Nova lozinka').fill('prva lozinka');
  await page.getByLabel('Ponovite lozinku').fill('prva lozinka');
  await page.keyboard.press('Enter');
  await page.getByRole('link', { name: 'Prijavi se' }).click();
  await signIn(page, 'iva.ilic', 'prva lozinka');
  await page.waitForURL('/');

  await page.goto('/invite?token=stara');
  await page.getByRole('heading', { name: 'Poziv više ne važi' }).waitFor();
});

walk('an authenticator app is set up, asked for, and replaced by a recovery code', async ({ open }) => {
  const page = await open('/', { user: 'nikola.djukic' });
  await page.waitForURL(companyPage);
  await page.goto('/rs/company/security');
  await page.getByRole('button', { name: 'Dodaj aplikaciju za potvrdu' }).click();
  await page.getByRole('dialog').getByLabel('Lozinka').fill('velmora2026');
  await page.getByRole('button', { name: 'Počni' }).click();
  await page.getByAltText('QR Code').waitFor();
  const secret = (await page.locator('code').innerText()).replaceAll(' ', '');
  // The field for it has the focus.
  await page.keyboard.type(new TOTP({ secret }).generate());
  await page.keyboard.press('Enter');
  const recoveryCode = await page
    .getByRole('listitem')
    .filter({ hasText: '1. ' })
    .locator('code')
    .first()
    .innerText();
  await page.getByRole('button', { name: 'Gotovo' }).click();
  await page.getByText('Uključeno').waitFor();

  const elsewhere = await open('/login');
  await signIn(elsewhere, 'nikola.djukic');
  await elsewhere.getByRole('button', { name: 'Rezervni kod' }).click();
  await elsewhere.getByRole('textbox', { name: 'Rezervni kod' }).fill(recoveryCode);
  await elsewhere.keyboard.press('Enter');
  await elsewhere.waitForURL(companyPage);

  await page.reload();
  await page.getByRole('button', { name: 'Odjavi ostale' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Odjavi ostale' }).click();
  await page.getByText('Uređaji su odjavljeni').waitFor();
  await elsewhere.reload();
  await elsewhere.waitForURL(/\/login/);
});
