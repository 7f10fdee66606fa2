import { SvelteMap } from 'svelte/reactivity';
import { hasCoordinates, type Location, type Property } from './placing.ts';

export type ResolveLocation = (propertyId: string, options: { signal: AbortSignal }) => Promise<Location>;

/** Finds out where properties are that have only an address. Each appears as soon as it is found. */
export class Locating {
  readonly found = new SvelteMap<string, Location>();
  isRunning = $state(false);
  hasFailed = $state(false);

  /** One after another, so that no service of addresses has to bear more. Answers whether it came to its end. */
  async run(properties: readonly Property[], resolve: ResolveLocation | undefined, signal: AbortSignal) {
    this.found.clear();
    this.hasFailed = false;
    this.isRunning = Boolean(resolve) && properties.length > 0;
    if (!resolve || !this.isRunning) return true;
    try {
      for (const property of properties) {
        if (hasCoordinates(property)) continue;
        const location = await resolve(property.id, { signal });
        if (signal.aborted) return false;
        this.found.set(property.id, location);
      }
    } catch {
      if (signal.aborted) return false;
      this.hasFailed = true;
    }
    this.isRunning = false;
    return true;
  }
}
