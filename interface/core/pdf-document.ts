import boldFont from '@expo-google-fonts/nunito/700Bold/Nunito_700Bold.ttf?url';
import regularFont from '@expo-google-fonts/nunito/500Medium/Nunito_500Medium.ttf?url';
import type { PdfDrawing, PdfOrder } from './pdf-drawing.ts';

/** Lays out a document as a PDF, beside the page: thousands of rows take seconds. */
export async function buildPdf(drawing: PdfDrawing): Promise<Uint8Array<ArrayBuffer>> {
  const [regular, bold] = await Promise.all([readFont(regularFont), readFont(boldFont)]);
  const worker = new Worker(new URL('./pdf-worker.ts', import.meta.url), { type: 'module' });
  try {
    return await new Promise((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<Uint8Array<ArrayBuffer> | string>) =>
        typeof data === 'string' ? reject(new Error(data)) : resolve(data);
      worker.onerror = ({ message }) => reject(new Error(message || 'The PDF could not be drawn.'));
      worker.postMessage({ drawing, regular, bold } satisfies PdfOrder);
    });
  } finally {
    worker.terminate();
  }
}

async function readFont(address: string) {
  const answer = await fetch(address);
  if (!answer.ok) throw new Error(`The font ${address} could not be loaded.`);
  return new Uint8Array(await answer.arrayBuffer());
}
