import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { atOnce, walk } from '#tests/walk.ts';

const gallery = '/dev/components';

walk.for([
  'Buttons and fields',
  'Menus and dialogs',
  'Small parts',
  'Selects and filters',
  'Data table',
  'Files'
])('no barriers in the gallery: %s', async (part, { open }) => {
  const page = await open(gallery, { theme: 'system' });
  const section = `section:has(> h2:text-is("${part}"))`;
  await page.locator(section).waitFor();
  // The checker reads plain selectors.
  await page.locator(section).evaluate((element) => (element.id = 'checked'));
  expect(await findBarriers(page, '#checked')).toEqual([]);
});

walk.for([
  ['button', /: Početak transporta$/, 'dialog'],
  ['button', 'Više', 'menu'],
  ['button', 'Dijalog', 'dialog'],
  ['button', 'Kalendar', 'dialog'],
  ['combobox', 'Jedinica mere', 'listbox']
] as const)('no barriers in what the %s "%s" opens', async ([role, opener, layer], { open }) => {
  const page = await open(gallery, { theme: 'system' });
  await page.getByRole(role, { name: opener, exact: true }).first().click();
  await page.getByRole(layer).waitFor();
  expect(await findBarriers(page, `[role=${layer}]`)).toEqual([]);
});

walk('no barriers in the cards of narrow tables, nested rows included', async ({ open }) => {
  const page = await open(gallery, { theme: 'system' });
  await page.setViewportSize({ width: 390, height: 900 });
  await page
    .getByRole('button', { name: /^Detalji / })
    .first()
    .click();
  await page.getByText('Hidraulična presa HP 60').waitFor();
  await page
    .locator('main > section')
    .filter({ hasText: 'Data table' })
    .evaluate((element) => (element.id = 'checked'));
  expect(await findBarriers(page, '#checked')).toEqual([]);
});

walk('a date is typed, or chosen with the keys alone', async ({ open }) => {
  const page = await open(gallery);
  const date = page.getByRole('textbox', { name: 'Datum dokumenta' });
  const fault = (words: string) => page.getByRole('alert').filter({ hasText: words });

  await date.fill('31.2.2025');
  await date.press('Enter');
  await fault('Unesite datum').waitFor();
  await date.fill('1.6.25');
  await date.press('Enter');
  await fault('Najkasniji mogući datum je 31.05.2025.').waitFor();
  await date.fill('20/5/25');
  await date.press('Enter');
  expect(await date.inputValue()).toBe('20.05.2025.');

  await page.getByRole('button', { name: /Datum dokumenta$/ }).press('Enter');
  await page.getByRole('dialog').getByRole('grid').waitFor();
  expect(await page.getByRole('button', { name: 'petak, 9. maj' }).isDisabled()).toBe(true);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').getByRole('grid').waitFor({ state: 'detached' });
  expect(await date.inputValue()).toBe('26.05.2025.');
});

walk('a date with time is put together from day, hour and minute', async ({ open }) => {
  const page = await open(gallery);
  const moment = page.getByRole('textbox', { name: 'Početak transporta' });
  await page.getByRole('button', { name: /: Početak transporta$/ }).click();
  await page.getByRole('button', { name: 'petak, 30. maj' }).click();
  await page.getByRole('group', { name: 'Sati' }).getByRole('button', { name: '07' }).click();
  await page.getByRole('group', { name: 'Minuti' }).getByRole('button', { name: '15' }).click();
  await page.getByRole('button', { name: 'Potvrdi' }).click();
  await page.getByRole('dialog').getByRole('grid').waitFor({ state: 'detached' });
  expect(await moment.inputValue()).toBe('30.05.2025. 07:15');
});

walk('Escape closes the calendar before the dialog it stands in', async ({ open }) => {
  const page = await open(gallery);
  await page.getByRole('button', { name: 'Dijalog', exact: true }).click();
  await page.getByRole('button', { name: /: Dan$/ }).click();
  await page.getByRole('dialog').getByRole('grid').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').getByRole('grid').waitFor({ state: 'detached' });
  expect(await page.getByRole('dialog', { name: 'Novi podsetnik' }).isVisible()).toBe(true);
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

walk('two quick Enters don’t open a dialog and answer it as well', async ({ open }) => {
  const page = await open(gallery);
  const save = page.getByRole('button', { name: 'Sačuvaj podsetnik' });
  await atOnce(page, async () => {
    await page.getByRole('button', { name: 'Dijalog', exact: true }).press('Enter');
    await save.press('Enter');
  });
  await page.clock.fastForward(1000);
  await save.press('Enter');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

walk('a list that became shorter shows its last page', async ({ open }) => {
  const page = await open(gallery);
  const pages = page.getByRole('group', { name: 'Stranice' }).first();
  await pages.getByRole('button', { name: 'Poslednja stranica' }).click();
  await pages.getByText('201–214 od 214').waitFor();
  await page.getByRole('button', { name: 'Promeni ukupno' }).click();
  await pages.getByText('21–30 od 30').waitFor();
});

walk('a document opened from a dialog lies above it and takes the keyboard', async ({ open }) => {
  const page = await open(gallery, { theme: 'system' });
  await page.getByRole('button', { name: 'Prilozi' }).click();
  const attachments = page.getByRole('dialog', { name: 'Prilozi' });
  const opener = attachments.getByRole('button', { name: 'Ugovor.pdf' });
  await opener.click();
  const document = page.getByRole('dialog', { name: 'Ugovor.pdf' });
  await document.getByRole('button', { name: 'Zatvori' }).click({ trial: true });
  for (let step = 0; step < 12; step += 1) await page.keyboard.press('Tab');
  expect(await document.locator(':focus').count()).toBe(1);

  await page.keyboard.press('Escape');
  await document.waitFor({ state: 'detached' });
  expect(await attachments.isVisible()).toBe(true);
  await expect.poll(() => opener.evaluate((button) => button === window.document.activeElement)).toBe(true);
  await page.keyboard.press('Escape');
  await attachments.waitFor({ state: 'detached' });
});

walk('when a button goes, the keyboard goes on with what comes next', async ({ open }) => {
  const page = await open(gallery);
  await page.getByRole('heading', { level: 1 }).waitFor();
  const row = page.locator('#rows li').nth(1);
  const showRows = (place: string) => {
    document.querySelector('#rows')?.remove();
    const rows = [1, 2, 3].map((number) => `<li>${number} <button>Potvrdi ${number}</button></li>`).join('');
    const list = `<section id="rows" aria-label="Rows"><ul>${rows}</ul></section>`;
    document.querySelector(place)!.insertAdjacentHTML('beforeend', list);
  };
  const deeds: [(item: Element) => unknown, string][] = [
    [(item) => item.remove(), 'Potvrdi 3'],
    [(item) => item.querySelector('button')!.replaceWith('Potvrđeno'), 'Potvrdi 3'],
    // A list that is sorted anew moves its rows.
    [(item) => item.parentElement!.prepend(item), 'Potvrdi 2'],
    [(item) => (item.parentElement!.innerHTML = '<button>Pošalji</button>'), 'Pošalji'],
    [
      (item) => {
        const button = item.querySelector('button')!;
        button.disabled = true;
        setTimeout(() => (button.disabled = false), 300);
      },
      'Potvrdi 2'
    ]
  ];
  const tryAll = async (place: string) => {
    for (const [deed, next] of deeds) {
      await page.evaluate(showRows, place);
      await row.getByRole('button').focus();
      await row.evaluate(deed);
      await page.locator('#rows button:focus', { hasText: next }).waitFor();
    }
  };
  await tryAll('body');
  // A dialog itself leads a focus that has lost its place to its first control.
  await page.getByRole('button', { name: 'Dijalog', exact: true }).click();
  await page.getByRole('dialog').waitFor();
  await tryAll('[role=dialog]');
});
