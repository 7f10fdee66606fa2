import { readFile } from 'node:fs/promises';
import { createPdfBuilder } from '#pdf-templates/builder.ts';
import { sampleInvoice } from '#pdf-templates/sample-invoice.ts';
import { invoiceTemplates } from '#pdf-templates/templates.ts';
import { middleTime, type Figure } from './figure.ts';

const limit = 150;
const lineCount = 60;

/** How long somebody waits for the PDF of a long invoice, in the slowest of the templates. */
export async function measure(): Promise<Figure[]> {
  const { generateInvoice } = createPdfBuilder((file) => readFile(file));
  const sample = sampleInvoice('rs');
  const items = Array.from({ length: lineCount }, (_, index) => ({
    ...sample.items[index % sample.items.length]!,
    name: `${sample.items[index % sample.items.length]!.name} ${index + 1}`
  }));
  const times: { id: string; time: number }[] = [];
  for (const { id } of invoiceTemplates) {
    const draw = () => generateInvoice({ ...sample, items, style: { template_id: id } });
    // The first one reads the fonts.
    await draw();
    times.push({ id, time: await middleTime(draw, 7) });
  }
  const slowest = times.reduce((slow, other) => (other.time > slow.time ? other : slow));
  return [
    {
      name: `invoice PDF of ${lineCount} lines`,
      value: `${slowest.time.toFixed(0)} ms`,
      limit: `at most ${limit} ms in each template; slowest is "${slowest.id}"`,
      ok: slowest.time <= limit
    }
  ];
}
