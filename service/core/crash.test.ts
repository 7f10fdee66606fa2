import { fork, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database, defineTables } from './database.ts';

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
}, 90_000);

test('an older version of the system makes a newer one repeat none of its steps', () => {
  defineTables('shelf', ['CREATE TABLE boxes (id TEXT)']);
  const folder = join(dataFolder, 'newer');
  const open = (work: (db: Database) => void) => {
    const db = new Database(folder);
    work(db);
    db.close();
  };
  open((db) => db.run('UPDATE table_steps SET done = 2'));
  open((db) => expect(db.one('SELECT done FROM table_steps')).toMatchObject({ done: 2 }));
});

test.skipIf(process.platform === 'win32')('other users of the machine can not read the data', async () => {
  const folder = join(dataFolder, 'fresh');
  new Database(folder).close();
  expect((await stat(folder)).mode & 0o077).toBe(0);
});
