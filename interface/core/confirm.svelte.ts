import { translate } from './language.svelte.ts';

export type ConfirmTone = 'danger' | 'success' | 'info' | 'neutral';

export type ConfirmOptions = {
  title: string;
  message?: string;
  /** Another name for `message`. */
  text?: string;
  confirmText?: string;
  cancelText?: string;
  tone?: ConfirmTone;
  /** Short for the tone "danger". */
  danger?: boolean;
  /** The deed itself: it runs inside the dialog, and its failure stays there. */
  onConfirm?: () => unknown;
  /** Runs when the user declines, for instance to put back a choice. */
  onCancel?: () => unknown;
};

class ConfirmState {
  open = $state(false);
  title = $state('');
  message = $state('');
  confirmText = $state('');
  cancelText = $state('');
  tone = $state<ConfirmTone>('neutral');
  loading = $state(false);
  loadingAction = $state<'confirm' | 'cancel'>();
  error = $state<string>();

  #options: ConfirmOptions = { title: '' };
  #answer?: (confirmed: boolean) => void;

  ask(options: ConfirmOptions) {
    // A new question takes the place of one still open, whose caller hears "no".
    this.#answer?.(false);
    this.#options = options;
    this.title = options.title;
    this.message = options.message ?? options.text ?? '';
    this.confirmText = options.confirmText ?? translate('common.confirm');
    this.cancelText = options.cancelText ?? '';
    this.tone = options.danger ? 'danger' : (options.tone ?? 'neutral');
    this.loading = false;
    this.loadingAction = undefined;
    this.error = undefined;
    this.open = true;
    return new Promise<boolean>((resolve) => (this.#answer = resolve));
  }

  async confirm() {
    if (this.loading) return;
    const answer = this.#answer;
    this.#work('confirm');
    try {
      await this.#options.onConfirm?.();
      if (answer === this.#answer) this.#close(true);
    } catch (error) {
      if (answer !== this.#answer) return;
      this.error = error instanceof Error ? error.message : String(error);
      this.loading = false;
      this.loadingAction = undefined;
    }
  }

  async decline() {
    if (this.loading) return;
    const answer = this.#answer;
    this.#work('cancel');
    try {
      await this.#options.onCancel?.();
    } catch (error) {
      console.error('Failed to undo a declined choice:', error);
    }
    if (answer === this.#answer) this.#close(false);
  }

  #work(action: 'confirm' | 'cancel') {
    this.loading = true;
    this.loadingAction = action;
    this.error = undefined;
  }

  #close(confirmed: boolean) {
    this.open = false;
    this.loading = false;
    this.loadingAction = undefined;
    this.#answer?.(confirmed);
    this.#answer = undefined;
  }
}

export const confirmState = new ConfirmState();

/** Asks a question before a deed that matters; answers true when the user confirmed. */
export function confirmDialog(options: ConfirmOptions) {
  return confirmState.ask(options);
}
