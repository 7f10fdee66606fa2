import { chmodSync, closeSync, existsSync, mkdirSync, openSync } from 'node:fs';

/** For this user of the machine alone, whoever has made the folder. */
export function makePrivateFolder(folder: string) {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  restrict(folder, 0o700);
}

/** An existing file isn't opened: closing it again would take a running database's lock away. */
export function makePrivateFile(file: string) {
  if (existsSync(file)) restrict(file, 0o600);
  else closeSync(openSync(file, 'a', 0o600));
}

function restrict(path: string, mode: number) {
  try {
    chmodSync(path, mode);
  } catch (error) {
    // The folder may belong to another user who lets this one write into it.
    if ((error as NodeJS.ErrnoException).code !== 'EPERM') throw error;
    console.warn(`Other users of this machine may be able to read ${path}`);
  }
}
