import { gunzipSync, gzipSync } from 'node:zlib';
import type { ReadPage } from '#documents/reading/read-document.ts';

/** Recognised pages, with the places of their words, as they are stored. For worker threads: many take long to pack. */
export const packPages = (pages: ReadPage[]): Uint8Array => gzipSync(JSON.stringify(pages), { level: 4 });

export const unpackPages = (packed: Uint8Array) => JSON.parse(gunzipSync(packed).toString()) as ReadPage[];
