import { Refusal } from './refusal.ts';
import type { Order, Outcome } from './workers.ts';

/** What each thread runs. An error loses its class on the way back, so a refusal travels as a record. */
export default async function work({ module, name, input }: Order): Promise<Outcome> {
  const functions = (await import(module)) as Record<string, (input: unknown) => unknown>;
  try {
    return { value: await functions[name]!(input) };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const { status, code, message, details } = error;
    return { refusal: { status, code, message, details } };
  }
}
