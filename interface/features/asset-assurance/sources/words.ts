import type { PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';

const failures: Partial<Record<string, PlainMessageKey>> = {
  encrypted: 'assetAssurance.sourceInventory.failures.encrypted',
  damaged: 'assetAssurance.sourceInventory.failures.damaged',
  unsupported: 'assetAssurance.sourceInventory.failures.unsupported',
  'too-large': 'assetAssurance.sourceInventory.failures.tooLarge',
  'too-slow': 'assetAssurance.sourceInventory.failures.tooSlow',
  'no-program': 'assetAssurance.sourceInventory.failures.noProgram'
};

/** Why a file, or one of its pages, gives no text. */
export const failureOf = (code: string) =>
  translate(failures[code] ?? 'assetAssurance.sourceInventory.failures.other');
