import { existsSync } from 'node:fs';
import { resolve } from 'node:path';

export type HandedOver = { paths: string[]; links: string[] };

/** Splits what the user or the system gave to a start into files and "velmora:" links; switches are Chromium's. */
export function readStartArguments(given: string[], workingDirectory: string): HandedOver {
  const words = given.filter((argument) => !argument.startsWith('-'));
  const isLink = (word: string) => /^velmora:/i.test(word);
  return {
    links: words.filter(isLink),
    paths: words
      .filter((word) => !isLink(word))
      .map((word) => resolve(workingDirectory, word))
      .filter((path) => existsSync(path))
  };
}
