import { platformProvider } from '#platform/provider.ts';

/** To the user's computer. He may change his mind, which is no failure. */
export async function saveBytes(bytes: Uint8Array<ArrayBuffer> | Uint8Array | Blob, fileName: string) {
  const blob = new Blob([bytes as BlobPart], { type: 'application/pdf' });
  const result = await platformProvider.files.saveFile({ blob, fileName });
  if (result === 'failed') throw new Error('The file could not be saved');
}
