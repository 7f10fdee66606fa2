import { platformProvider } from '#platform/provider.ts';
import type { PlainMessageKey } from './failures.ts';
import { translate } from './language.svelte.ts';
import { reportSuccess } from './toasts.svelte.ts';

/** Says where the file went, or `saved` where that isn't known. Answers false when the user backed out of the file dialog. */
export async function saveToComputer(blob: Blob, fileName: string, saved?: PlainMessageKey) {
  const result = await platformProvider.files.saveFile({ blob, fileName });
  if (result === 'failed') {
    throw new Error(translate('errors.savingToComputer', { values: { name: fileName } }));
  }
  if (result !== 'success') return false;
  const place = await platformProvider.files.savedPlace();
  if (place) reportSuccess(translate('preview.savedAs', { values: { place } }));
  else if (saved) reportSuccess(saved);
  return true;
}
