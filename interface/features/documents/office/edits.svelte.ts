import { confirmDialog } from '#core/confirm.svelte.ts';
import { translate } from '#core/language.svelte.ts';
import { endOfSave, type EditorProps } from '../preview/editors.ts';

/** Large documents take a while over a slow line; after this nobody answers any more. */
const longestSave = 5 * 60_000;

/** Counts what the user has changed, and knows how much of it is stored. */
export class Edits {
  #count = $state(0);
  #stored = $state(0);
  /** The count at which the user agreed to lose the rest. */
  #givenUp = -1;
  #question?: Promise<boolean>;
  #lastSave?: Promise<void>;
  saving = $state<'running' | 'failed'>();
  /** Somebody else has saved meanwhile: from here on only copies leave the editor. */
  isOutdated = $state(false);
  /** Something is half typed that isn't part of the document yet. */
  isTyping = $state(false);
  readonly isUnsaved = $derived(this.isTyping || this.#count !== this.#stored);

  add = () => void this.#count++;

  /** What is typed while this runs stays unsaved. */
  save = (write: () => Promise<Uint8Array>, fileName: string, onsave: EditorProps['onsave']) =>
    (this.#lastSave = this.#store(write, fileName, onsave));

  async #store(write: () => Promise<Uint8Array>, fileName: string, onsave: EditorProps['onsave']) {
    const count = this.#count;
    this.saving = 'running';
    let timer: ReturnType<typeof setTimeout> | undefined;
    try {
      const buffer = await write();
      await new Promise<void>((resolve, reject) => {
        timer = setTimeout(() => reject(new Error('Save confirmation timed out')), longestSave);
        onsave({ buffer, fileName, resolve, reject });
      });
      this.#stored = count;
      this.saving = undefined;
    } catch (error) {
      this.saving = 'failed';
      this.isOutdated = (error as { code?: string }).code === 'REVISION_CONFLICT';
      throw error;
    } finally {
      clearTimeout(timer);
    }
  }

  /** Asked again while the question stands, it waits for the same answer. */
  mayClose = (name = '') => (this.#question ??= this.#ask(name).finally(() => (this.#question = undefined)));

  async #ask(name: string) {
    await endOfSave(this.#lastSave);
    const count = this.#count;
    if (!this.isUnsaved || this.#givenUp === count) return true;
    const agreed = await confirmDialog({
      title: translate('confirm.leaveTitle'),
      message: translate('confirm.leaveForm', { values: { form: name } }),
      confirmText: translate('confirm.leave'),
      cancelText: translate('confirm.stay'),
      danger: true
    });
    if (!agreed || this.#count !== count) return false;
    this.#givenUp = count;
    return true;
  }
}
