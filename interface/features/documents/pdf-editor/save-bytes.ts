import { saveToComputer } from '#core/save-to-computer.ts';

/** To the user's computer. He may change his mind, which is no failure. */
export async function saveBytes(bytes: Uint8Array<ArrayBuffer> | Uint8Array | Blob, fileName: string) {
  const blob = new Blob([bytes as BlobPart], { type: 'application/pdf' });
  await saveToComputer(blob, fileName);
}
