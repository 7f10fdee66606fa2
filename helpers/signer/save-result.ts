import { randomUUID } from 'node:crypto';
import { rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { inStage } from './signing-failure.ts';

/** Writes the PDF under a name of its own beside the input, or as a whole to the place that the caller named. */
export function saveResult(pdf: Uint8Array, inputPath: string, outputPath?: string | null): Promise<string> {
  return inStage('save', 'SIGN_SAVE_FAILED', async () => {
    const path = join(dirname(outputPath || inputPath), `${randomUUID()}.pdf`);
    try {
      await writeFile(path, pdf, { flag: 'wx' });
      if (!outputPath) return path;
      await rename(path, outputPath);
      return outputPath;
    } catch (error) {
      await rm(path, { force: true });
      throw error;
    }
  });
}
