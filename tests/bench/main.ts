import { readdir } from 'node:fs/promises';
import type { Figure } from './figure.ts';

const helpers = ['main.ts', 'figure.ts', 'flood.ts'];
/** Every file beside this one that measures something exports `measure`. */
const files = (await readdir(import.meta.dirname)).filter((file) => !helpers.includes(file));
const figures: Figure[] = [];
for (const file of files.sort()) {
  const { measure } = (await import(`./${file}`)) as { measure: () => Promise<Figure[]> };
  figures.push(...(await measure()));
}

const width = Math.max(...figures.map(({ name }) => name.length));
for (const { name, value, limit, ok } of figures) {
  console.log(`${ok ? '✓' : '✗'} ${name.padEnd(width)}  ${value.padStart(10)}  (${limit})`);
}
process.exit(figures.every(({ ok }) => ok) ? 0 : 1);
