import { foldLetters } from './search-text.ts';

/** How page and service order names alike: "file2" before "file10", "Čačak" beside "cacak". Compared as plain text. */
export const nameSortKey = (name: string) =>
  foldLetters(name.normalize('NFC'))
    .replaceAll('_', ' ')
    // A number's length in front of it makes longer numbers larger.
    .replace(
      /0*(\d+)/g,
      (_, digits: string) => String.fromCharCode(48 + Math.min(digits.length, 48)) + digits
    );

/** Signs that turn the direction of writing: "fdp.exe" would be read as "exe.pdf". */
const turningSigns = /[\u202A-\u202E\u2066-\u2069]/g;

/** A letter can be stored in two ways, and blanks at the ends can't be seen. */
export const cleanName = (name: string) => name.replace(turningSigns, '').normalize('NFC').trim();

const longestName = 255;

/** Whether every file system of our users takes this name: folders are downloaded and handed on. */
export function isFileName(name: string) {
  return name.length > 0 && name.length <= longestName && !/[/\\\p{Cc}]/u.test(name) && !/^\.+$/.test(name);
}

export const isSameName = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

/** "Ugovor.pdf" becomes "Ugovor (2).pdf", or a number further on. Few tries find one among thousands of copies. */
export function findFreeName(name: string, isTaken: (name: string) => boolean) {
  const [, stem = name, ending = ''] = /^(.+?)((?:\.tar)?\.[^.\s]{1,10})?$/s.exec(name) ?? [];
  const start = stem.replace(/ \(\d+\)$/, '');
  const numbered = (number: number) => {
    const addition = ` (${number})${ending}`;
    return start.slice(0, longestName - addition.length) + addition;
  };
  let [taken, free] = [1, 2];
  while (isTaken(numbered(free))) [taken, free] = [free, free * 2];
  while (free - taken > 1) {
    const middle = Math.floor((taken + free) / 2);
    if (isTaken(numbered(middle))) taken = middle;
    else free = middle;
  }
  return numbered(free);
}
