import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { defaultSamplePassword } from '#service/samples.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { findHeadlessChromium } from '../../scripts/chromium.mjs';
import { middleOf, type Figure } from './figure.ts';

const lineCount = 200;
const limit = 16;

/** How long a key press keeps the page busy in an invoice with many lines. */
export async function measure(): Promise<Figure[]> {
  const running = await startTemporaryService({ pageFolder: join(import.meta.dirname, '../../build') });
  const browser = await chromium.launch({ executablePath: findHeadlessChromium() });
  try {
    const context = await browser.newContext({ baseURL: running.address });
    const login = { login: 'milica.saric', password: defaultSamplePassword };
    const signIn = await context.request.post('/v1/user/login', { data: login });
    const { access_token: token } = (await signIn.json()) as { access_token: string };
    const page = await context.newPage();
    await page.goto('/?manual=true');
    await page.getByText('Sava Oprema d.o.o.').click();
    await page.waitForURL(/\/company/);

    const companyId = await page.evaluate(() => sessionStorage.getItem('company_id') ?? '');
    const draft = await context.request.post(`/v1/company/${companyId}/invoices`, {
      headers: { Authorization: `Bearer ${token}` },
      data: longDraft()
    });
    const { id } = (await draft.json()) as { id: string };
    await page.goto(`/rs/company/invoices/edit/${id}`);
    const time = await keyPressIn(page, `[data-column="jm_price"] >> nth=${lineCount / 2}`);
    return [
      {
        name: `invoice of ${lineCount} lines: one key press`,
        value: `${time.toFixed(1)} ms`,
        limit: `at most ${limit} ms`,
        ok: time <= limit
      }
    ];
  } finally {
    await browser.close();
    await running.stop();
  }
}

function longDraft() {
  const items = Array.from({ length: lineCount }, (_, index) => ({
    name: `Stavka ${index + 1}`,
    jm_price: 100 + index,
    quantity: 1 + (index % 7),
    jm: 'H87',
    tax_category: 'S20',
    tax: '20'
  }));
  const invoice = {
    type: '380',
    invoice_date: '2025-05-28',
    currency: 'RSD',
    client_firm_name: 'Vršac Metal'
  };
  return { operation_id: crypto.randomUUID(), for_approval: true, invoice, items };
}

/** Script, styles and layout of one typed letter. */
async function keyPressIn(page: Page, cell: string) {
  await page.locator(cell).click();
  const times = await page.evaluate(async () => {
    const field = document.activeElement as HTMLInputElement;
    const taken: number[] = [];
    for (let press = 0; press < 40; press += 1) {
      const start = performance.now();
      field.value = String(1000 + press);
      field.dispatchEvent(new InputEvent('input', { bubbles: true }));
      // The page answers in microtasks.
      await Promise.resolve().then(() => {});
      field.getBoundingClientRect();
      taken.push(performance.now() - start);
      await new Promise(requestAnimationFrame);
    }
    return taken;
  });
  return middleOf(times);
}
