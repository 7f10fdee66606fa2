import { existsSync } from 'node:fs';
import { extname, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

export type HandedOver = { paths: string[]; links: string[] };

/** Splits what the user or the system gave to a start into files and "velmora:" links; switches are Chromium's. */
export function readStartArguments(given: string[], workingDirectory: string): HandedOver {
  const words = given.filter((argument) => !argument.startsWith('-'));
  const isLink = (word: string) => /^velmora:/i.test(word);
  return {
    links: words.filter(isLink),
    paths: words
      .filter((word) => !isLink(word))
      .map((word) => toPath(word, workingDirectory))
      // Of a file that is gone the user hears; other words were meant for nobody.
      .filter((path) => existsSync(path) || extname(path) !== '')
  };
}

function toPath(word: string, workingDirectory: string) {
  if (!/^file:/i.test(word)) return resolve(workingDirectory, word);
  // File managers of Linux name files by their addresses.
  try {
    return fileURLToPath(word);
  } catch {
    return '';
  }
}
