export type IconName = `lucide:${string}` | `mdi:${string}`;

const drawings = new Map<string, string>();

/** Called by the bundler for every icon name that a loaded module holds. */
export function registerIcon(name: string, drawing: string) {
  drawings.set(name, drawing);
}

export function drawingOf(name: string) {
  return drawings.get(name) ?? '';
}
