import { confirmDialog, type ConfirmOptions } from './confirm.svelte.ts';
import {
  failureReason,
  reportFailedDeed,
  reportFailure,
  statusOf,
  type FailureTexts,
  type PlainMessageKey
} from './failures.ts';
import { translate } from './language.svelte.ts';
import { LastFailures, reportSuccess } from './toasts.svelte.ts';

type Declaration<Subject, Result> = {
  label: PlainMessageKey;
  icon: `lucide:${string}` | `mdi:${string}`;
  /** Asked first; the deed then runs inside the dialog, whose button is named by `label`. */
  question?: (subject: Subject) => Omit<ConfirmOptions, 'onConfirm' | 'onCancel'>;
  /** Nothing is said where the text is missing, for instance because the user backed out. */
  success?: PlainMessageKey | ((result: Result, subject: Subject) => string | undefined);
  /** What wasn't done; `failures` then say why, below it. */
  failed?: PlainMessageKey;
  failures?: FailureTexts;
  /** Loads again what the deed has changed. */
  refreshes?: (subject: Subject) => unknown;
  run: (subject: Subject) => Promise<Result>;
};

/**
 * Something the user can do, declared once and placed in headers, menus and shortcuts alike:
 *
 *     const moveToTrash = new Action({ label: 'drive.moveToTrash', icon: 'lucide:trash-2', run: … });
 *     <Button icon={moveToTrash.icon} busy={moveToTrash.isBusy(node)} onclick={() => moveToTrash.start(node)}>
 */
export class Action<Subject = void, Result = unknown> {
  readonly icon: Declaration<Subject, Result>['icon'];
  readonly #declaration: Declaration<Subject, Result>;
  readonly #started = new Set<Subject>();
  #running = $state.raw<Subject[]>([]);
  readonly #failures = new LastFailures();

  constructor(declaration: Declaration<Subject, Result>) {
    this.#declaration = declaration;
    this.icon = declaration.icon;
  }

  get label() {
    return translate(this.#declaration.label);
  }

  isBusy(subject: Subject) {
    return this.#running.includes(subject);
  }

  /** Answers whether the deed was done. A second start for the same subject does nothing. */
  async start(subject: Subject): Promise<boolean> {
    if (this.#started.has(subject)) return false;
    this.#started.add(subject);
    const failure = this.#failures.of(subject);
    failure.takeBack();
    try {
      const { question } = this.#declaration;
      const done = question ? await this.#ask(question(subject), subject) : await this.#run(subject);
      if (done) await this.#refresh(subject);
      return done;
    } catch (error) {
      const { failed, failures } = this.#declaration;
      failure.keep(failed ? reportFailedDeed(failed, error, failures) : reportFailure(error, failures));
      return false;
    } finally {
      this.#started.delete(subject);
    }
  }

  #ask(question: ConfirmOptions, subject: Subject) {
    return confirmDialog({
      confirmText: this.label,
      ...question,
      onConfirm: () =>
        this.#run(subject).catch((error: unknown) => {
          console.error(error);
          // The dialog stays open and shows the message as it stands.
          throw new Error(failureReason(error, this.#declaration.failures));
        })
    });
  }

  async #run(subject: Subject) {
    const { run, success } = this.#declaration;
    this.#running = [...this.#running, subject];
    try {
      const result = await run(subject);
      const text = typeof success === 'function' ? success(result, subject) : success;
      if (text) reportSuccess(text);
      return true;
    } catch (error) {
      // In another window somebody was faster, and what is gone doesn't stay in the list.
      if (statusOf(error) === 404) void this.#refresh(subject);
      throw error;
    } finally {
      this.#running = this.#running.filter((other) => other !== subject);
    }
  }

  /** What is done stays done, whether or not the list can be loaded again. */
  async #refresh(subject: Subject) {
    try {
      await this.#declaration.refreshes?.(subject);
    } catch (error) {
      reportFailure(error);
    }
  }
}
