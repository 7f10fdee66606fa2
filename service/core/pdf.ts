import type * as drawing from './drawing.ts';
import { inThreads } from './workers.ts';

/** Draws documents as PDF, in a thread of its own. */
export const pdf = inThreads<typeof drawing>(new URL('./drawing.ts', import.meta.url));
