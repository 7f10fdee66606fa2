import { setTimeout as pause } from 'node:timers/promises';
import { defineTables } from './database.ts';
import { defineFileReference } from './files.ts';
import { defineJob, startJob } from './jobs.ts';
import { Service } from './service.ts';

// A service with work before it, for tests: `node jobs.double.ts FOLDER [END]` ends suddenly in the middle, after END ms.
defineTables('counting', ['CREATE TABLE counted (number INTEGER PRIMARY KEY, hash TEXT)']);
defineFileReference('counted', 'hash');
defineJob<number>('COUNT', async ({ service: { db, files } }, number) => {
  await files.storeDuring(async (store) => {
    const { hash } = await store(Buffer.from(`Number ${number}, written by process ${process.pid}`));
    await pause(Math.random() * 10);
    db.run('INSERT OR IGNORE INTO counted (number, hash) VALUES (:number, :hash)', { number, hash });
  });
});

const service = new Service(process.argv[2]!);
if (!service.db.one("SELECT 1 FROM jobs WHERE type = 'COUNT'")) {
  service.db.transaction(() => {
    for (let number = 0; number < 300; number += 1) startJob(service, 'COUNT', {}, number);
  });
}
service.resume();
const [, , , end] = process.argv;
if (end) setTimeout(() => process.kill(process.pid, 'SIGKILL'), Number(end));
const open = "SELECT 1 FROM jobs WHERE type IN ('COUNT', 'FILE_SETTLING') AND finished_at IS NULL";
while (service.db.one(open)) await pause(20);
service.close();
process.exit(0);
