import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { access, readFile, realpath, stat } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import type { SaveViewerFileResult, ViewerFile } from '#contract/bridge.ts';
import { FreshFile } from './fresh-file.ts';
import { handOut } from './handed-out-paths.ts';
import { byteCaps, ValidationError } from './validation.ts';

const sessionLifetimeMs = 7 * 24 * 60 * 60 * 1000;

type PdfViewerSession = {
  id: string;
  path: string;
  canWrite: boolean;
  expiresAt: number;
  /** How the file was when the page got it, to see whether another program has written it since. */
  state: string;
};
const sessions = new Map<string, PdfViewerSession>();

/** Reads a PDF for the page's viewer. By the session's id the page puts the edited file back in its place. */
export async function openViewerSession(
  path: string,
  options: { canWrite?: boolean } = {}
): Promise<ViewerFile> {
  for (const { id, expiresAt } of sessions.values()) if (Date.now() >= expiresAt) sessions.delete(id);

  if (!/\.pdf$/i.test(path)) {
    throw new ValidationError('filePath: only PDF files can be opened in viewer');
  }
  const facts = await stat(path);
  if (!facts.isFile()) throw new ValidationError('filePath: expected file');
  if (facts.size === 0 || facts.size > byteCaps.pdf) {
    throw new ValidationError('filePath: empty or too large');
  }

  const [state, buffer] = [await readState(path), await readFile(path)];
  // What a link leads to is written, not the link.
  const place = await realpath(path);
  const canWrite = options.canWrite ?? true;
  // Whoever opens a file twice gets one document: two would each refuse the other's edits.
  const known = [...sessions.values()].find(
    (other) => other.path === place && other.state === state && other.canWrite === canWrite
  );
  const session = Object.assign(known ?? { id: randomUUID(), path: place, canWrite, state }, {
    expiresAt: Date.now() + sessionLifetimeMs
  });
  sessions.set(session.id, session);
  return {
    id: session.id,
    canWrite: session.canWrite,
    name: basename(path),
    path: handOut(path, sessionLifetimeMs),
    buffer,
    size: buffer.length
  };
}

/** Whether an edited copy can take the file's place. */
export async function isReplaceable(path: string): Promise<boolean> {
  const own = await realpath(path);
  const checks = [own, dirname(own)].map((place) => access(place, constants.W_OK));
  return Promise.all(checks).then(
    () => true,
    () => false
  );
}

/** A file that can't be written where it lies gets a new place, at which it stays from then on. */
export async function saveToSession(
  id: string,
  pdf: Buffer,
  askWhereToSave: (fileName: string) => Promise<string | undefined>
): Promise<SaveViewerFileResult> {
  const session = sessions.get(id);
  if (!session || Date.now() >= session.expiresAt) return 'failed';
  if (!session.canWrite) {
    const place = await askWhereToSave(basename(session.path));
    if (!place) return 'cancelled';
    await (await FreshFile.for(place)).write(pdf);
    Object.assign(session, { path: await realpath(place), canWrite: true, state: await readState(place) });
    return { savedAs: basename(place) };
  }
  const { path } = session;
  // A file that was moved or deleted meanwhile is written anew; one that changed is somebody's work.
  const state = await readState(path).catch(() => undefined);
  if (state !== undefined && state !== session.state) return 'changed';

  const file = await FreshFile.for(path);
  await file.write(pdf);
  Object.assign(session, { state: await readState(path), expiresAt: Date.now() + sessionLifetimeMs });
  return 'success';
}

async function readState(path: string) {
  const { mtimeMs, size } = await stat(path);
  return `${mtimeMs} ${size}`;
}
