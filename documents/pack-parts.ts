import { unzipSync, zipSync } from 'fflate';

/** The same parts give the same bytes at any time: by them a save is known that is sent again after a lost answer. */
export const packParts = (parts: Record<string, Uint8Array>) =>
  zipSync(parts, { mtime: new Date(1980, 0, 1) });

/** Far beyond any real document. A small file can be made to unpack to more than the machine has memory. */
const largestUnpacked = 500e6;

/** The parts of an office file, or those of them that are wanted. */
export function unpackParts(file: Uint8Array, isWanted: (name: string) => boolean = () => true) {
  let unpacked = 0;
  return unzipSync(file, {
    filter: ({ name, originalSize }) => {
      if (!isWanted(name)) return false;
      unpacked += originalSize;
      if (unpacked > largestUnpacked) throw new Error('The file unpacks to too much');
      return true;
    }
  });
}
