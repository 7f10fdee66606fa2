import { move, transferableSymbol, valueSymbol } from 'piscina';
import { bytesIn } from './moving.ts';
import { Refusal } from './refusal.ts';
import type { Order, Outcome } from './workers.ts';

/** What each thread runs. An error loses its class on the way back, so a refusal travels as a record. */
export default async function work({ module, name, input }: Order) {
  const functions = (await import(module)) as Record<string, (input: unknown) => unknown>;
  try {
    return moved({ value: await functions[name]!(input) });
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const { status, code, message, details } = error;
    return { refusal: { status, code, message, details } } satisfies Outcome;
  }
}

const moved = (outcome: Outcome) => move({ [transferableSymbol]: bytesIn(outcome), [valueSymbol]: outcome });
