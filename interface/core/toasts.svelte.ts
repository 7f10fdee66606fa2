import { normalizeErrorDiagnostics, type ErrorDiagnostics } from './diagnostics.ts';
import { translateAny } from './language.svelte.ts';

export type Toast = {
  id: number;
  kind: 'success' | 'error' | 'diagnostic';
  message: string;
  /** What failed, also where the message only says that nobody knows. */
  deed: string;
  /** Why it happened, or a stack that only support reads. */
  details: string;
  statusCode: number | null;
  /** What the user tells support: the id of the failed request. */
  reference: string;
  actionLabel?: string;
  action?: () => unknown;
  diagnostics: ErrorDiagnostics | null;
};

/** Texts may be message keys or plain words. */
type ErrorReport = {
  text: string;
  deed?: string;
  details?: string | null;
  statusCode?: number | null;
  requestId?: string | null;
  diagnostics?: unknown;
};

let lastId = 0;

class ToastStore {
  shown = $state.raw<Toast[]>([]);

  success(text: string) {
    this.#add({ kind: 'success', message: text });
  }

  error(text: string) {
    this.#add({ kind: 'error', message: text });
  }

  /** A success with one button, for instance to undo what just happened. */
  action(text: string, actionLabel: string, action: () => unknown) {
    this.#add({ kind: 'success', message: text, actionLabel: translateAny(actionLabel), action });
  }

  report({ text, deed = text, details, statusCode, requestId, diagnostics: given }: ErrorReport) {
    const diagnostics = normalizeErrorDiagnostics(given);
    return this.#add({
      kind: diagnostics ? 'diagnostic' : 'error',
      message: text || 'errors.generic',
      deed: translateAny(deed),
      details: details ? translateAny(details) : '',
      statusCode: statusCode ?? diagnostics?.statusCode ?? null,
      reference: requestId || diagnostics?.requestId || '',
      diagnostics
    });
  }

  remove(toast: Toast) {
    this.shown = this.shown.filter((other) => other.id !== toast.id);
  }

  /** Takes back what no longer holds. */
  withdraw(texts: string[]) {
    const withdrawn = texts.map((text) => translateAny(text));
    this.shown = this.shown.filter(
      ({ deed, message }) => !withdrawn.includes(deed) && !withdrawn.includes(message)
    );
  }

  #add(given: Pick<Toast, 'kind' | 'message'> & Partial<Toast>) {
    const toast: Toast = {
      deed: '',
      details: '',
      statusCode: null,
      reference: '',
      diagnostics: null,
      ...given,
      id: (lastId += 1),
      message: translateAny(given.message)
    };
    // A page that loads five things during an outage says so once.
    const isSaid = (other: Toast) =>
      toast.kind === 'error' &&
      (['kind', 'message', 'deed', 'details'] as const).every((part) => other[part] === toast[part]);
    this.shown = [...this.shown.filter((other) => !isSaid(other)), toast];
    return toast;
  }
}

export const toastStore = new ToastStore();

/** What was last said against a deed. The next try takes it back: beside a success it would say the opposite. */
export class LastFailure {
  #toast?: Toast;

  keep(toast?: Toast) {
    this.takeBack();
    this.#toast = toast;
  }

  takeBack() {
    if (this.#toast) toastStore.remove(this.#toast);
  }
}

/** The same for many records: that the deed is done to one of them says nothing of another. */
export class LastFailures {
  readonly #known = new Map<unknown, LastFailure>();

  of(record: unknown) {
    const id = record instanceof Object && 'id' in record ? record.id : undefined;
    const failure = this.#known.get(id) ?? new LastFailure();
    this.#known.set(id, failure);
    return failure;
  }
}

export function reportSuccess(message: string | { text: string }) {
  toastStore.success(typeof message === 'string' ? message : message.text);
}

export const reportError = (report: string | ErrorReport) =>
  toastStore.report(typeof report === 'string' ? { text: report } : report);
