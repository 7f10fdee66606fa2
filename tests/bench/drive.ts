import { Readable } from 'node:stream';
import type { DriveWorkspace } from '#contract/drive.ts';
import { nameSortKey } from '#domain/drive-names.ts';
import type { Database } from '#service/core/database.ts';
import { indexNode } from '#service/drive/words.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { signIn } from '../sign-in.ts';
import { middleTime, type Figure } from './figure.ts';

const crowded = 10_000;
const [few, many] = [25_000, 100_000];
const uploads = 400;
const gigabytes = 2;

/** A full drive opens and finds as an empty one does, and takes in whatever is dropped on it. */
export async function measure(): Promise<Figure[]> {
  const { address, service, stop } = await startTemporaryService();
  try {
    const { db } = service;
    const { id } = db.one<{ id: string }>(`SELECT id FROM companies WHERE pib = '108734526'`)!;
    const headers = { ...(await signIn(address, 'milica.saric')), company_id: id };
    const ask = async (path: string, options: RequestInit = {}) => {
      const response = await fetch(`${address}/v1${path}`, {
        ...options,
        headers: { ...headers, ...options.headers }
      });
      const answer = await response.text();
      if (!response.ok) throw new Error(`${path} answered ${answer}`);
      return JSON.parse(answer) as unknown;
    };
    const timed = async (name: string, limit: number, path: string) => {
      const time = await middleTime(() => ask(path), 15);
      return { name, value: `${time.toFixed(1)} ms`, limit: `at most ${limit} ms`, ok: time <= limit, time };
    };
    const drives = (await ask('/drive/workspaces')) as DriveWorkspace[];
    const drive = drives.find((workspace) => !workspace.is_system)!;
    const folder = addFolder(db, drive, 'Sve slike');
    fill(db, drive, folder, 0, crowded);
    const children = `/drive/nodes/${folder}/children?limit=1000`;
    const opened = await timed('first 1,000 of a folder with 10,000 items', 150, children);
    const first = await timed(
      'first 200 of a folder with 10,000 items',
      15,
      `/drive/nodes/${folder}/children?limit=200`
    );
    const { id: last } = db.one<{ id: number }>(
      'SELECT max(id) AS id FROM drive_nodes WHERE parent_id = :folder',
      { folder }
    )!;
    const scrolled = await timed('1,000 from its middle', 150, `${children}&after=${last - 5000}`);

    const searches = { name: 'ugovor 2345', content: 'garancija', beginning: 'fak' };
    const search = (q: string) => `/drive/search?limit=6&q=${encodeURIComponent(q)}`;
    const figures: Figure[] = [first, opened, scrolled];
    const rest = addFolder(db, drive, 'Arhiva svih godina');
    fill(db, drive, rest, crowded, few);
    const before = await timed('', 100, search(searches.content));
    fill(db, drive, rest, few, many);
    for (const [name, words] of Object.entries(searches)) {
      const figure = await timed(`drive search by ${name}, 100,000 files`, 100, search(words));
      figures.push(figure);
      if (name !== 'content') continue;
      const growth = figure.time / Math.max(before.time, 1);
      figures.push({
        name: 'drive search with four times the files',
        value: `${growth.toFixed(1)} times`,
        limit: 'takes less than 4 times as long',
        ok: growth < 4
      });
    }
    figures.push(await timed('root folder beside 100,000 files', 15, `/drive/workspaces/${drive.id}/root`));
    figures.push(await timed('room that 100,000 files take', 15, '/drive/storage'));

    const target = addFolder(db, drive, 'Prevučeno');
    const start = performance.now();
    const send = async (first: number) => {
      for (let number = first; number < uploads; number += 4) {
        const form = new FormData();
        form.set('operation_id', `bench-${number}`);
        form.set('file', new Blob([`Beleška ${number}`]), `Beleška ${number}.txt`);
        await ask(`/drive/nodes/${target}/upload`, { method: 'POST', body: form });
      }
    };
    await Promise.all([0, 1, 2, 3].map(send));
    const each = (performance.now() - start) / uploads;
    figures.push({
      name: 'upload of a small file',
      value: `${each.toFixed(1)} ms`,
      limit: 'at most 50 ms',
      ok: each <= 50
    });
    figures.push(await sendLarge(ask, target));
    return figures;
  } finally {
    await stop();
  }
}

/** The file is made while it is sent, so memory shows only what the way through the service takes. */
async function sendLarge(
  ask: (path: string, options: RequestInit) => Promise<unknown>,
  folder: number
): Promise<Figure> {
  const boundary = 'velmora-bench';
  const chunk = Buffer.alloc(1024 * 1024, 'x');
  const start = process.memoryUsage().rss;
  let highest = start;
  function* form() {
    yield Buffer.from(
      `--${boundary}\r\nContent-Disposition: form-data; name="file"; filename="Snimak.mp4"\r\nContent-Type: video/mp4\r\n\r\n`
    );
    for (let sent = 0; sent < gigabytes * 1024; sent += 1) {
      highest = Math.max(highest, process.memoryUsage().rss);
      yield chunk;
    }
    yield Buffer.from(`\r\n--${boundary}--\r\n`);
  }
  await ask(`/drive/nodes/${folder}/upload`, {
    method: 'POST',
    headers: { 'Content-Type': `multipart/form-data; boundary=${boundary}` },
    body: Readable.toWeb(Readable.from(form())) as unknown as BodyInit,
    duplex: 'half'
  } as RequestInit);
  const used = Math.round((highest - start) / 1024 ** 2);
  return {
    name: `memory for a file of ${gigabytes} GB`,
    value: `${used} MB`,
    limit: 'at most 250 MB',
    ok: used <= 250
  };
}

export function addFolder(db: Database, drive: DriveWorkspace, name: string) {
  const { id } = db.one<{ id: number }>('SELECT max(id) + 1 AS id FROM drive_nodes WHERE id < 2000000000')!;
  insert(db, drive, { id, parent: Number(drive.root_node_id), name, text: '' }, false);
  db.run('UPDATE drive_companies SET last_id = :id WHERE number = 1', { id });
  return id;
}

const subjects = ['Faktura', 'Ugovor', 'Otpremnica', 'Izveštaj', 'Ponuda', 'Zapisnik', 'Nalog'];
const words = [
  'pumpa',
  'ventil',
  'rok',
  'isporuka',
  'cena',
  'magacin',
  'prevoz',
  'uplata',
  'servis',
  'popust',
  'montaža'
];

export function fill(db: Database, drive: DriveWorkspace, parent: number, from: number, to: number) {
  const { last } = db.one<{ last: number }>('SELECT max(id) AS last FROM drive_nodes WHERE id < 2000000000')!;
  db.transaction(() => {
    for (let number = from; number < to; number += 1) {
      const name = `${subjects[number % subjects.length]} ${number} Čačak.pdf`;
      const text = `${Array.from({ length: 40 }, (_, place) => words[(number * 7 + place * place) % words.length]).join(' ')} ${number % 50 ? '' : 'garancija'}`;
      insert(db, drive, { id: last + 1 + number - from, parent, name, text }, true);
    }
    db.run('UPDATE drive_companies SET last_id = :last WHERE number = 1', { last: last + to - from });
  });
}

function insert(
  db: Database,
  drive: DriveWorkspace,
  { id, parent, name, text }: { id: number; parent: number; name: string; text: string },
  isFile: boolean
) {
  const at = '2026-02-01T08:00:00.000Z';
  db.insert('drive_nodes', {
    id,
    parent_id: parent,
    workspace_id: Number(drive.id),
    is_file: isFile,
    name,
    sort_name: nameSortKey(name),
    mime_type: isFile ? 'application/pdf' : '',
    size: 1000,
    content: 1,
    created_at: at,
    modified_at: at,
    updated_at: at
  });
  if (isFile) db.insert('drive_texts', { node_id: id, status: 'ready', text });
  indexNode(db, id);
}
