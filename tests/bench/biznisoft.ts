import { setTimeout as pause } from 'node:timers/promises';
import { startTemporaryService } from '#service/temporary.ts';
import { signIn } from '../sign-in.ts';
import type { Figure } from './figure.ts';

/** Nobody waits while a large catalogue comes in, nor while its stock does. */
export async function measure(): Promise<Figure[]> {
  const { address, service, stop } = await startTemporaryService();
  try {
    const { id } = service.db.one<{ id: string }>(`SELECT id FROM companies WHERE pib = '108734526'`)!;
    const headers = { ...(await signIn(address, 'milica.saric')), company_id: id };
    const ask = async <Answer>(path: string, method = 'GET') => {
      const response = await fetch(`${address}/v1/company/${id}${path}`, { headers, method });
      const answer = await response.text();
      if (!response.ok) throw new Error(`${path} answered ${answer}`);
      return JSON.parse(answer) as Answer;
    };
    // It has 20,000 articles. All of its places get a warehouse.
    service.db.run("UPDATE inventory_settings SET connection_host = 'veliko.example'");
    service.db.run(
      `UPDATE biznisoft_locations SET warehouse_id = (SELECT id FROM warehouses WHERE code = external_id)
       WHERE company_id = :id`,
      { id }
    );

    const measureRun = async (name: string, path: string): Promise<Figure> => {
      const { run } = await ask<{ run: { id: string } }>(path, 'POST');
      let longest = 0;
      for (let status = 'queued'; status !== 'completed'; await pause(5)) {
        const start = performance.now();
        await ask('/partners');
        longest = Math.max(longest, performance.now() - start);
        const { runs } = await ask<{ runs: { id: string; status: string }[] }>('/inventory/biznisoft/runs');
        status = runs.find((known) => known.id === run.id)!.status;
        if (status === 'failed') throw new Error(`${path} failed`);
      }
      return { name, value: `${longest.toFixed(0)} ms`, limit: 'at most 50 ms', ok: longest <= 50 };
    };
    return [
      await measureRun('longest read while 20,000 articles come in', '/inventory/biznisoft/catalog/import'),
      await measureRun('longest read while their stock comes in', '/inventory/sync')
    ];
  } finally {
    await stop();
  }
}
