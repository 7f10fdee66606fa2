import { signedInUser } from '#core/tokens.svelte.ts';

/** Guides that have offered themselves, tours that were begun, and those that were taken to their end. */
type Kind = 'promptedGuides' | 'startedTours' | 'finishedTours';

/** People who share a computer each get their own offers. */
const storageKey = () => `guidance:${signedInUser()}`;

function read(): Partial<Record<Kind, string[]>> {
  try {
    return JSON.parse(localStorage.getItem(storageKey()) ?? '{}') ?? {};
  } catch {
    return {};
  }
}

export const isRemembered = (kind: Kind, id: string) => read()[kind]?.includes(id) ?? false;

export function remember(kind: Kind, id: string) {
  if (isRemembered(kind, id)) return;
  const memory = read();
  try {
    localStorage.setItem(storageKey(), JSON.stringify({ ...memory, [kind]: [...(memory[kind] ?? []), id] }));
  } catch {
    // Without storage a guide may offer itself again.
  }
}
