import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { during, emit } from '../core/events.ts';
import type { Service } from '../core/service.ts';
import { inThreads } from '../core/workers.ts';
import type * as marking from './marking.ts';

const { mark } = inThreads<typeof marking>(new URL('./marking.ts', import.meta.url));

export const canBeMarked = (type: string) => /^(application\/pdf|image\/(png|jpeg|webp))$/.test(type);

type Source = { hash: string; mime_type: string };
type Marked = { marked: string };

const underWay = new Map<string, Promise<{ hash: string }>>();

/**
 * The file with its sender and the day across it. That takes much time and memory, so it is made once a day, however
 * many ask for it at once.
 */
export function markedFile(service: Service, { hash, mime_type: type }: Source, sender: string) {
  const day = dayOf(new Date().toISOString());
  const text = `${sender} · ${day.split('-').reverse().join('.')}.`;
  const known = service.db.one<Marked>(
    'SELECT marked FROM share_marked_files WHERE hash = :hash AND text = :text',
    { hash, text }
  );
  if (known) return { hash: known.marked };
  const key = `${hash} ${text}`;
  const work = underWay.get(key) ?? make().finally(() => underWay.delete(key));
  underWay.set(key, work);
  return work;

  async function make() {
    const bytes = await mark(async () => ({ bytes: await service.files.bytes(hash), type, text }));
    return service.files.storeDuring(async (store) => {
      const marked = await store(bytes);
      service.db.transaction(() => {
        forget(service.db, 'day < :day', { day });
        service.db.insert('share_marked_files', { hash, text, day, marked: marked.hash });
      });
      return { hash: marked.hash };
    });
  }
}

// What its owner deletes doesn't live on with a mark.
during('file.dropped', (db, { hash }) => forget(db, 'hash = :hash', { hash }));

function forget(db: Database, which: string, values: Record<string, string>) {
  const old = db.all<Marked>(`SELECT marked FROM share_marked_files WHERE ${which}`, values);
  if (old.length === 0) return;
  db.run(`DELETE FROM share_marked_files WHERE ${which}`, values);
  for (const { marked } of old) emit(db, 'file.dropped', { hash: marked });
}
