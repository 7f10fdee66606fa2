import { fork } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { Agent, get } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { signIn } from '../sign-in.ts';
import type { Figure } from './figure.ts';

const callers = 16;
const roundMilliseconds = 1500;

/** A read with session, rights and database against the same server's constant answer. */
export async function measure(): Promise<Figure[]> {
  const dataFolder = await mkdtemp(join(tmpdir(), 'velmora-bench-'));
  const service = fork(join(import.meta.dirname, '../../service/main.ts'), {
    env: { ...process.env, PORT: '0', VELMORA_DATA: dataFolder, VELMORA_SAMPLES: '1', VELMORA_TEST: '0' }
  });
  const { address } = await new Promise<{ address: string }>((resolve) =>
    service.once('message', resolve as never)
  );
  try {
    const headers = await signIn(address, 'milica.saric');
    const access = await fetch(`${address}/v1/user/access`, { headers });
    const [company] = ((await access.json()) as { accesses: { company_id: string }[] }).accesses;

    const constant = `${address}/v1/health`;
    const read = `${address}/v1/company/${company?.company_id}/data`;
    await rate(read, headers);
    // In turns, so that a busy machine slows both alike.
    const rates = { constant: 0, read: 0 };
    for (let round = 0; round < 3; round += 1) {
      rates.constant += await rate(constant, headers);
      rates.read += await rate(read, headers);
    }
    const share = rates.read / rates.constant;
    return [
      {
        name: 'checked read against a constant answer',
        value: `${Math.round(share * 100)} %`,
        limit: `at least 50 %; ${Math.round(rates.read / 3)} reads a second`,
        ok: share >= 0.5
      }
    ];
  } finally {
    service.kill();
    await rm(dataFolder, { recursive: true, force: true });
  }
}

async function rate(address: string, headers: Record<string, string>) {
  const agent = new Agent({ keepAlive: true, maxSockets: callers });
  const end = performance.now() + roundMilliseconds;
  let answers = 0;
  const call = () =>
    new Promise<void>((resolve, reject) => {
      get(address, { agent, headers }, (response) => {
        if (response.statusCode !== 200) reject(new Error(`${address} answered ${response.statusCode}`));
        response.resume().once('end', resolve);
      }).once('error', reject);
    });
  await Promise.all(
    Array.from({ length: callers }, async () => {
      for (; performance.now() < end; answers += 1) await call();
    })
  );
  agent.destroy();
  return (answers / roundMilliseconds) * 1000;
}
