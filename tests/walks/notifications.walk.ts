import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Service } from '#service/core/service.ts';
import { notify } from '#service/notifications/notify.ts';
import { membersOf } from '#service/notifications/receivers.ts';
import { walk } from '#tests/walk.ts';

const user = 'nikola.djukic';

/** Tells everybody in a company something; `path` is the page where it leads. */
function tell({ db }: Service, subtitle: string, { type = 'user_note', path = '' } = {}) {
  const { id } = db.one<{ id: string }>("SELECT id FROM companies WHERE name = 'Sava Oprema d.o.o.'")!;
  notify(
    db,
    {
      type,
      title: 'notifications.events.memberJoined',
      company: () => id,
      receivers: () => membersOf(db, id),
      groupKey: () => subtitle,
      content: () => ({ subtitle, ...(path && { data: { path } }) })
    },
    undefined
  );
}

const row = (page: Page, text: string) => page.getByRole('listitem').filter({ hasText: text });

walk('the page shows, narrows and reads what the user was told', async ({ open, running }) => {
  tell(running.service, 'Prva');
  tell(running.service, 'Druga', { type: 'deadline_near' });
  const page = await open('/', { user });
  await page.waitForURL('**/company/**');
  await page.goto('/notifications');
  await row(page, 'Prva').getByText('Novi član tima').waitFor();

  await page.getByRole('tab', { name: 'Rokovi' }).click();
  await row(page, 'Druga').waitFor();
  await row(page, 'Prva').waitFor({ state: 'detached' });
  await page.getByRole('tab', { name: 'Sve vrste' }).click();

  await row(page, 'Prva').getByRole('button').click();
  await page.getByRole('radio', { name: /^Nepročitana/ }).click();
  await row(page, 'Druga').waitFor();
  await row(page, 'Prva').waitFor({ state: 'detached' });

  await page.getByRole('button', { name: 'Označi sve kao pročitano' }).click();
  await page.getByText('Nema takvih obaveštenja').waitFor();
  await page.reload();
  await row(page, 'Prva').waitFor();
  expect(await page.getByRole('button', { name: 'Označi sve kao pročitano' }).isDisabled()).toBe(true);
});

walk('the bell counts, reads all without closing, and leads on', async ({ open, running }) => {
  tell(running.service, 'Za zvono');
  const page = await open('/', { user });
  await page.waitForURL('**/company/**');
  await page.getByRole('button', { name: /^Obaveštenja, \d+ neproč/ }).click();
  const list = page.getByRole('dialog', { name: 'Obaveštenja' });
  await list.getByText('Za zvono').waitFor();
  await list.getByRole('button', { name: 'Označi sve kao pročitano' }).click();
  await page.getByRole('button', { name: 'Obaveštenja', exact: true }).waitFor();
  await list.getByRole('link', { name: 'Prikaži sva obaveštenja' }).click();
  await page.waitForURL('**/notifications');
});

walk('a new notification comes to the desktop and leads to its page', async ({ open, running }) => {
  const page = await open('/notifications', { user });
  await page.addInitScript(() => {
    const shown: { title: string; body: string; onclick?: () => void }[] = [];
    class DesktopNotice {
      static permission = 'granted';
      title: string;
      body: string;
      constructor(title: string, { body }: { body: string }) {
        [this.title, this.body] = [title, body];
        shown.push(this);
      }
      close() {}
    }
    Object.assign(window, { Notification: DesktopNotice, shownNotices: shown });
  });
  await page.reload();
  await page.getByRole('heading', { name: 'Šta da vam javljamo' }).waitFor();
  const firstLoad = page.waitForResponse(/\/notifications\?/);
  await page.getByRole('button', { name: 'Osveži' }).click();
  await firstLoad;

  tell(running.service, 'Vest', { path: '/notifications?novo=1' });
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await row(page, 'Vest').waitFor();
  const notices = () =>
    page.evaluate(() => {
      const { shownNotices } = window as unknown as { shownNotices: { title: string; body: string }[] };
      return shownNotices.map(({ title, body }) => [title, body]);
    });
  expect(await notices()).toEqual([['Novi član tima', 'Vest']]);

  await page.evaluate(() => {
    const { shownNotices } = window as unknown as { shownNotices: { onclick: () => void }[] };
    shownNotices[0]?.onclick();
  });
  await page.waitForURL('**/notifications?novo=1');
});

walk('a list that fails to load can be asked for again', async ({ open, order }) => {
  await order({ path: '/notifications', kind: 'error', status: 503 });
  const page = await open('/notifications', { user });
  const failure = page.getByRole('alert').filter({ hasText: 'Obaveštenja nisu učitana' });
  await failure.waitFor();
  await page.getByRole('button', { name: 'Osveži' }).click();
  await failure.waitFor({ state: 'detached' });
  await page.getByRole('listitem').first().waitFor();
});

walk('the choice of what to hear is kept', async ({ open }) => {
  const page = await open('/', { user });
  await page.waitForURL('**/company/**');
  await page.goto('/notifications');
  const deadlines = page.getByRole('radiogroup', { name: 'Rokovi' });
  const saved = page.waitForResponse((answer) => answer.request().method() === 'PATCH');
  await deadlines.getByRole('radio', { name: 'Samo u listi' }).click();
  await saved;
  await page.reload();
  await deadlines.getByRole('radio', { name: 'Samo u listi', checked: true }).waitFor();
});
