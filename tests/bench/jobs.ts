import { defineJob, startJob } from '#service/core/jobs.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { signIn } from '../sign-in.ts';
import { longestDuring, type Figure } from './figure.ts';

const pdfCount = 200;
const uploadCount = 250;
const jobCount = 1000;
const limit = 50;

/** How long others wait for their reads while the service has much to do. */
export async function measure(): Promise<Figure[]> {
  const { address, service, stop } = await startTemporaryService();
  try {
    const { db } = service;
    const signedIn = await signIn(address, 'milica.saric');
    const invoices = db.all<{ id: string; company_id: string }>(
      `SELECT invoices.id, company_id FROM invoices JOIN companies ON companies.id = company_id
       WHERE companies.name LIKE 'Sava %' AND sales_type = 'sales' AND invoices.status = 'sent'`
    );
    const headers = { ...signedIn, company_id: invoices[0]!.company_id };
    const { root_id: folder } = db.one<{ root_id: number }>(
      'SELECT root_id FROM drive_workspaces WHERE company_id = :companyId AND NOT is_system',
      { companyId: headers.company_id }
    )!;
    const get = async (path: string) => {
      const response = await fetch(`${address}/v1/company/${invoices[0]!.company_id}${path}`, { headers });
      if (!response.ok) throw new Error(`${path} answered ${response.status}`);
      await response.arrayBuffer();
    };

    const many = (count: number, deed: (number: number) => Promise<void>) =>
      Promise.all(Array.from({ length: count }, (_, number) => deed(number)));
    const drawAll = () =>
      many(pdfCount, (number) => get(`/invoices/${invoices[number % invoices.length]!.id}/document/pdf`));
    const uploadAll = () =>
      many(uploadCount, async (number) => {
        const body = new FormData();
        body.append('file', new File([`Ponuda ${number} `.repeat(5000)], `Ponuda ${number}.txt`));
        const response = await fetch(`${address}/v1/drive/nodes/${folder}/upload`, {
          method: 'POST',
          headers,
          body
        });
        if (!response.ok) throw new Error(`An upload answered ${response.status}`);
      });
    const runAll = () =>
      new Promise<void>((resolve) => {
        let done = 0;
        defineJob('BENCH', async () => {
          if ((done += 1) === jobCount) resolve();
        });
        db.transaction(() => {
          for (let index = 0; index < jobCount; index += 1) startJob(db, 'BENCH', {}, index);
        });
      });
    const read = () => get('/data');
    return [
      figure(`read while ${pdfCount} PDFs are drawn`, await longestDuring(drawAll(), read)),
      figure(`read while ${uploadCount} files come in`, await longestDuring(uploadAll(), read)),
      figure(`read while ${jobCount} jobs run`, await longestDuring(runAll(), read))
    ];
  } finally {
    await stop();
  }
}

const figure = (name: string, time: number): Figure => ({
  name,
  value: `${time.toFixed(0)} ms`,
  limit: `at most ${limit} ms for 99 of 100 reads`,
  ok: time <= limit
});
