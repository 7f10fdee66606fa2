import { isMarkedAsUntransferable } from 'node:worker_threads';

/**
 * The files in a record that goes to another thread. They are moved there, since everybody would wait while a large one is
 * copied. Records hold them at most in a list.
 */
export function bytesIn(record: unknown, depth = 3): ArrayBuffer[] {
  if (record instanceof Uint8Array) {
    const { buffer, byteLength } = record;
    // Small ones share their memory with others.
    const isWhole = buffer.byteLength === byteLength && !isMarkedAsUntransferable(buffer);
    return isWhole ? [buffer as ArrayBuffer] : [];
  }
  if (typeof record !== 'object' || !record || depth === 0) return [];
  return [...new Set(Object.values(record).flatMap((part) => bytesIn(part, depth - 1)))];
}
