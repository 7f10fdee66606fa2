import { fork, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from './database.ts';

let dataFolder: string;
beforeAll(async () => {
  dataFolder = await mkdtemp(join(tmpdir(), 'velmora-crash-'));
});
afterAll(() => rm(dataFolder, { recursive: true, force: true }));

async function start(): Promise<{ process: ChildProcess; address: string }> {
  const service = fork(join(import.meta.dirname, '../main.ts'), {
    execArgv: [],
    env: { ...process.env, PORT: '0', VELMORA_DATA: dataFolder, VELMORA_PAGE: '0', VELMORA_SAMPLES: '0' }
  });
  const [{ address }] = (await once(service, 'message')) as [{ address: string }];
  return { process: service, address };
}

test('what was answered as done is there after a sudden end', async () => {
  const account = {
    first_name: 'Vera',
    last_name: 'Novak',
    username: 'vera.novak',
    email: 'vera@primer.rs',
    password: 'prva lozinka',
    terms_accepted: true
  };
  const send = (address: string, path: string, body: object) =>
    fetch(`${address}/v1${path}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body)
    });

  const first = await start();
  expect((await send(first.address, '/user/register', account)).status).toBe(200);
  first.process.kill('SIGKILL');
  await once(first.process, 'exit');

  const second = await start();
  const login = { login: account.username, password: account.password };
  expect((await send(second.address, '/user/login', login)).status).toBe(200);
  second.process.kill();
});

test('jobs that were cut short again and again are all done, and leave no file without a record', async () => {
  const folder = join(dataFolder, 'jobs');
  for (const isLast of [false, false, false, true]) {
    // It ends itself: on a busy machine a signal from here could come after all the work.
    const end = isLast ? [] : [String(100 + Math.random() * 200)];
    const service = fork(join(import.meta.dirname, 'jobs.double.ts'), [folder, ...end], { execArgv: [] });
    const [code] = (await once(service, 'exit')) as [number | null];
    expect(code).toBe(isLast ? 0 : null);
  }
  const db = new Database(folder);
  expect(db.all("SELECT status, COUNT(*) AS number FROM jobs WHERE type = 'COUNT' GROUP BY status")).toEqual([
    { status: 'completed', number: 300 }
  ]);
  const hashes = db.all<{ hash: string }>('SELECT hash FROM counted').map(({ hash }) => hash);
  expect(hashes).toHaveLength(300);
  expect(db.all('SELECT * FROM unsettled_files')).toEqual([]);
  db.close();
  const files = (await readdir(join(folder, 'files'), { recursive: true })).map((path) => basename(path));
  expect(files.filter((name) => name.length === 64).sort()).toEqual(hashes.sort());
});
