import { createHash } from 'node:crypto';

const maxCharacters = 64 * 1024 * 1024;

/** Converted texts by operation and content, the ones used last. */
const texts = new Map<string, string>();
let characters = 0;

export function conversionKey(operation: string, content: Uint8Array): string {
  return `${operation}:${createHash('sha256').update(content).digest('hex')}`;
}

export function findConversion(key: string): string | undefined {
  const text = texts.get(key);
  if (text !== undefined) {
    // A map keeps its order of entry, so the last one used moves to the end.
    texts.delete(key);
    texts.set(key, text);
  }
  return text;
}

export function keepConversion(key: string, text: string): void {
  drop(key);
  texts.set(key, text);
  characters += text.length;
  for (const oldest of texts.keys()) {
    if (characters <= maxCharacters) break;
    drop(oldest);
  }
}

function drop(key: string) {
  characters -= texts.get(key)?.length ?? 0;
  texts.delete(key);
}
