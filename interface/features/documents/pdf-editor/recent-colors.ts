import { readOwn, writeOwn } from '#core/own-storage.ts';

const name = 'pdf_colors';

/** Colours that the user mixed himself, the last one first. */
export const recentColors = {
  get list() {
    const stored = readOwn(name);
    return Array.isArray(stored) ? stored.filter((color) => typeof color === 'string') : [];
  },
  add: (color: string) =>
    writeOwn(name, [color, ...recentColors.list.filter((other) => other !== color)].slice(0, 7))
};
