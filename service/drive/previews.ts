import { mkdtemp, rm } from 'node:fs/promises';
import { createWriteStream } from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { getDriveThumbnail } from '#contract/drive-files.ts';
import type { Language } from '#contract/shapes.ts';
import { previewKind } from '#domain/preview-kinds.ts';
import { findEngines } from '#documents/conversion/libre-office.ts';
import type { Database } from '../core/database.ts';
import { during, emit } from '../core/events.ts';
import { FileAnswer, handleSlowly } from '../core/handle.ts';
import { defineJob, startJob } from '../core/jobs.ts';
import { companyLanguageOf } from '../core/language.ts';
import { notFound } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { inThreads } from '../core/workers.ts';
import { findNode, visitOf } from './nodes.ts';
import type * as drawing from './preview-drawing.ts';
import { currentHash } from './tree.ts';
import { companyOfId } from './workspaces.ts';

const artist = new URL('./preview-drawing.ts', import.meta.url);
const draw = inThreads<typeof drawing>(artist, { seconds: 30 });
const { drawOfficePage } = inThreads<typeof drawing>(artist, { seconds: 180, startsProgram: true });
const job = 'DRIVE_PREVIEW';
/** A tile isn't worth the memory that a larger file takes. */
const largestDrawn = 100 * 1024 * 1024;

type Preview = { status: 'drawing' | 'ready' | 'none'; picture: string | null };

const findPreview = (db: Database, hash: string) =>
  db.one<Preview>('SELECT status, picture FROM drive_previews WHERE hash = :hash', { hash });

/** Of a file whose content nobody has any more, nothing is kept. */
async function keep({ db, files }: Service, hash: string, picture: Uint8Array | undefined) {
  await files.storeDuring(async (store) => {
    const stored = picture && (await store(picture));
    db.run(
      `INSERT INTO drive_previews (hash, status, picture)
       SELECT :hash, :status, :picture WHERE EXISTS (SELECT 1 FROM drive_versions WHERE hash = :hash)
       ON CONFLICT (hash) DO UPDATE SET status = excluded.status, picture = excluded.picture`,
      { hash, status: stored ? 'ready' : 'none', picture: stored?.hash ?? null }
    );
  });
}

during('file.dropped', (db, { hash }) => {
  const preview = findPreview(db, hash);
  if (!preview || db.one('SELECT 1 FROM drive_versions WHERE hash = :hash', { hash })) return;
  db.run('DELETE FROM drive_previews WHERE hash = :hash', { hash });
  if (preview.picture) emit(db, 'file.dropped', { hash: preview.picture });
});

const underWay = new Map<string, Promise<void>>();

/** Whoever asks while it is being drawn gets the same picture. */
function drawOnce(service: Service, hash: string, kind: 'picture' | 'pdf') {
  const known = underWay.get(hash);
  if (known) return known;
  const bytes = () => service.files.bytes(hash);
  const work = async () =>
    keep(service, hash, await (kind === 'pdf' ? draw.drawFirstPage(bytes) : draw.drawPicture(bytes)));
  const drawn = work().finally(() => underWay.delete(hash));
  underWay.set(hash, drawn);
  return drawn;
}

handleSlowly(getDriveThumbnail, async (call) => {
  const { db, service, params, query } = call;
  const { row } = findNode(visitOf(call), params.nodeId);
  const kind = row.is_file ? previewKind(row.mime_type) : undefined;
  const revision = Number(query.revision);
  const content = kind && currentHash(db, row, revision);
  if (!content || content.size === 0 || content.size > largestDrawn) throw notFound('A preview of this file');
  const { hash } = content;
  if (!findPreview(db, hash)) {
    if (kind !== 'office') await drawOnce(service, hash, kind);
    else if ((await findEngines()).office) {
      db.transaction(() => {
        if (findPreview(db, hash)) return;
        db.insert('drive_previews', { hash, status: 'drawing' });
        const companyId = companyOfId(db, row.id)!;
        const language = companyLanguageOf(db, companyId);
        startJob(db, job, {}, { hash, extension: extname(row.name), language }, { line: companyId });
      });
    }
  }
  const preview = findPreview(db, hash);
  const name = `${row.name}.webp`;
  if (preview?.status === 'drawing') return new FileAnswer(name, 'image/webp', new Uint8Array(), true);
  if (!preview?.picture) throw notFound('A preview of this file');
  return new FileAnswer(name, 'image/webp', { hash: preview.picture }, true);
});

defineJob<{ hash: string; extension: string; language?: Language }>(
  job,
  async ({ service }, { hash, extension, language }) => {
    if (!findPreview(service.db, hash)) return;
    const folder = await mkdtemp(join(tmpdir(), 'velmora-preview-'));
    try {
      const input = join(folder, `input${extension}`);
      await pipeline(service.files.read(hash), createWriteStream(input));
      const page = { input, output: join(folder, 'output.pdf'), language };
      await keep(service, hash, await drawOfficePage(page));
    } catch (error) {
      if (service.closed) return;
      console.error('[drive] a preview failed:', error);
      await keep(service, hash, undefined);
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  },
  { atOnce: 3, inLine: 2, canStop: false }
);
