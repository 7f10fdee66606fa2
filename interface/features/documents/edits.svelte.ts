import { confirmDialog } from '#core/confirm.svelte.ts';
import { translate } from '#core/language.svelte.ts';
import type { EditorProps } from './preview/editors.ts';
import { timeLimitFor } from './preview/saves.ts';

/** Counts what the user has changed, and knows how much of it is stored. */
export class Edits {
  #count = $state(0);
  #stored = $state(0);
  /** The count at which the user agreed to lose the rest, or has it in a copy. */
  #givenUp = -1;
  #question?: Promise<boolean>;
  #running?: Promise<void>;
  #savesAgain = false;
  saving = $state<'running' | 'failed'>();
  /** Somebody else has saved meanwhile: from here on only copies leave the editor. */
  isOutdated = $state(false);
  /** Something is half typed that isn't part of the document yet. */
  isTyping = $state(false);
  readonly isUnsaved = $derived(this.isTyping || this.#count !== this.#stored);

  add = () => void this.#count++;
  get count() {
    return this.#count;
  }

  /**
   * What is typed while this runs stays unsaved, unless somebody asks for that meanwhile. `commit` takes over what is
   * half typed.
   */
  save(
    write: () => Promise<Uint8Array>,
    fileName: string,
    onsave: EditorProps['onsave'],
    commit?: () => Promise<void> | undefined
  ) {
    this.noteWish();
    return (this.#running ??= this.#saveAll(() => this.#store(write, fileName, onsave), commit));
  }

  /** To be told when a save is asked for: one that runs already lacks what was typed since it began. */
  noteWish = () => void (this.#savesAgain = this.#running !== undefined);

  async #saveAll(store: () => Promise<void>, commit?: () => Promise<void> | undefined) {
    try {
      do {
        this.#savesAgain = false;
        await commit?.();
        if (this.isUnsaved && !this.isOutdated) await store();
      } while (this.#savesAgain);
    } finally {
      this.#running = undefined;
    }
  }

  async #store(write: () => Promise<Uint8Array>, fileName: string, onsave: EditorProps['onsave']) {
    const count = this.#count;
    this.saving = 'running';
    try {
      await handOver(onsave, await write(), fileName);
      this.#stored = count;
      this.saving = undefined;
    } catch (error) {
      this.saving = 'failed';
      this.isOutdated ||= (error as { code?: string }).code === 'REVISION_CONFLICT';
      throw error;
    }
  }

  /** To be told of a copy with all edits. What the document itself can't take isn't lost any more. */
  noteCopy = () => {
    if (this.saving === 'failed') this.#givenUp = this.#count;
  };

  /** Asked again while the question stands, it waits for the same answer. */
  mayClose = (name = '') => (this.#question ??= this.#ask(name).finally(() => (this.#question = undefined)));

  async #ask(name: string) {
    await endOfSave(this.#running);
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

/**
 * Has a document stored, and fails where nobody answers. An earlier save whose answer got lost is sent along, and what
 * follows a save takes its time, too.
 */
async function handOver(onsave: EditorProps['onsave'], buffer: Uint8Array, fileName: string) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    await new Promise<void>((resolve, reject) => {
      const failure = new Error('Save confirmation timed out');
      timer = setTimeout(() => reject(failure), 3 * timeLimitFor(buffer.byteLength));
      onsave({ buffer, fileName, resolve, reject });
    });
  } finally {
    clearTimeout(timer);
  }
}

/** People save and close without waiting. What takes longer than this they are asked about. */
const longestWait = 10_000;
const endOfSave = (saving: Promise<unknown> | undefined) =>
  Promise.race([
    Promise.resolve(saving).catch(() => {}),
    new Promise((resolve) => setTimeout(resolve, longestWait))
  ]);
