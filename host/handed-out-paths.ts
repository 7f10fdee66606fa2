import { existsSync, realpathSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { temporaryFolder } from './folders.ts';
import { validatePath, validateString, ValidationError } from './validation.ts';

/** Real paths with the time until which the page may name them. */
const handedOut = new Map<string, number>();

/** Notes a path that the page gets from the host, and answers it. */
export function handOut(path: string, lifetimeMs = Infinity): string {
  const place = realpathSync.native(path);
  handedOut.set(place, Date.now() + lifetimeMs);
  if (isWorkingCopy(place)) removeLater(place);
  return path;
}

const isWorkingCopy = (path: string) => path.startsWith(realpathSync.native(temporaryFolder) + sep);

/** The page doesn't say when it has finished with a copy. Between two uses of one it waits for nobody. */
const longestPauseMs = 2 * 60 * 1000;
const removals = new Map<string, NodeJS.Timeout>();

function removeLater(path: string) {
  clearTimeout(removals.get(path));
  const removal = setTimeout(() => {
    removals.delete(path);
    handedOut.delete(path);
    rm(path, { force: true }).catch((error) => console.warn(`[signing] ${path} stays: ${error.message}`));
  }, longestPauseMs);
  removals.set(path, removal.unref());
}

/** Working copies stay for as long as something is done with them, and go some time after their last use. */
export async function whileUsed<Result>(paths: string[], work: () => Promise<Result>): Promise<Result> {
  const copies = paths.filter(isWorkingCopy);
  for (const copy of copies) clearTimeout(removals.get(copy));
  try {
    return await work();
  } finally {
    copies.forEach(removeLater);
  }
}

/** The page may name any path, so only those count that it got from here; links are followed first. */
export function validateHandedOutPath(value: unknown, name: string): string {
  const path = validatePath(value, name);
  if (Date.now() >= (handedOut.get(path) ?? 0)) {
    throw new ValidationError(`${name}: not a file of this application`);
  }
  return path;
}

/** For programs that write beside their input: never beside the user's own file. */
export function validateWorkingCopy(value: unknown, name: string): string {
  return validateHandedOutPath(validatePath(value, name, { root: temporaryFolder }), name);
}

/** A place for a new working copy; what is there already may be signed, and signed bytes stay as they are. */
export function validateNewWorkingPath(value: unknown, name: string): string {
  const given = validateString(value, name);
  const folder = validatePath(dirname(given), name);
  const path = join(folder, basename(given));
  if (folder !== realpathSync.native(temporaryFolder) || existsSync(path)) {
    throw new ValidationError(`${name}: not a new file in the application's temporary folder`);
  }
  return path;
}
