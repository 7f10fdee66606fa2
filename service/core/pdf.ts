import type * as drawing from './drawing.ts';
import { Refusal } from './refusal.ts';
import { inThreads } from './workers.ts';

/** Draws documents as PDF, in a thread of its own. */
export const pdf = inThreads<typeof drawing>(new URL('./drawing.ts', import.meta.url));

/** For work on many documents: one that can't be drawn is refused, and holds up none of the others. */
export async function drawOne<Drawn>(draw: () => Promise<Drawn>) {
  try {
    return await draw();
  } catch (error) {
    if (error instanceof Refusal) throw error;
    console.error('[pdf]', error);
    throw new Refusal(422, 'NOT_DRAWN', "This document can't be drawn");
  }
}
