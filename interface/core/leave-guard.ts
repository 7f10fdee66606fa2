import { onDestroy } from 'svelte';
import { beforeNavigate, goto } from '$app/navigation';
import { navigating, page } from '$app/state';
import { confirmDialog } from './confirm.svelte.ts';
import { translate } from './language.svelte.ts';
import { writtenText } from './own-changes.ts';

type OpenForm = { isChanged: () => boolean };

/** The forms whose changes the user hasn't given up yet. */
const openForms = new Set<OpenForm>();
/** Those that hold the user back while he is asked: once for all of them. */
const holding = new Set<OpenForm>();

/**
 * Asks before unsaved changes are left behind; before the window closes the browser asks in its own words.
 * What lies beside the company's pages keeps its changes until the company itself is left.
 */
export function askBeforeLeaving(isChanged: () => boolean, { besidePages = false } = {}) {
  const form = { isChanged };
  openForms.add(form);
  onDestroy(() => openForms.delete(form));
  beforeNavigate((navigation) => {
    const { to, willUnload, cancel } = navigation;
    const isKept = besidePages && !willUnload && Boolean(to?.params && 'region' in to.params);
    if (!openForms.has(form) || isKept || !isChanged()) return;
    cancel();
    if (willUnload || !to) return;
    const isAsked = holding.size > 0;
    holding.add(form);
    if (!isAsked) void leaveFor(to.url, navigation.type === 'popstate' ? navigation.delta : 0);
  });
}

async function leaveFor(url: URL, steps: number) {
  const mayLeave = await askToDiscard();
  const givenUp = [...holding];
  holding.clear();
  if (!mayLeave) return;
  for (const form of givenUp) openForms.delete(form);
  // A step back stays one: from a new entry, the next step back would lead into the form again.
  if (steps) history.go(steps);
  else await goto(url);
}

/**
 * Whether the next page is on its way, which takes long on a slow line. Nobody asks any more before this one is gone, so
 * nothing may be written in it.
 */
export const isLeavingPage = () =>
  Boolean(navigating.to) && navigating.to?.url.pathname !== page.url.pathname;

/** For a form that leads on once it is saved: who has gone elsewhere meanwhile stays there. */
export function gotoFromHere(): typeof goto {
  let isHere = true;
  onDestroy(() => (isHere = false));
  return async (...place) => {
    if (isHere && !isLeavingPage()) await goto(...place);
  };
}

/** What lies beside the pages, such as open documents, and may hold edits of the company. */
type Companion = OpenForm & {
  /** Asks before the company or the session is left; it answers false when the user stays. */
  mayLeave: () => Promise<boolean>;
};
const companions = new Set<Companion>();

export function askBeforeLeavingCompany(companion: Companion) {
  companions.add(companion);
  return () => void companions.delete(companion);
}

export const holdsChanges = () => [...openForms, ...companions].some(({ isChanged }) => isChanged());

/** For ends that aren't the way to another page: without a session, nothing can be saved any more. */
export async function mayLeaveCompany() {
  for (const { mayLeave } of companions) if (!(await mayLeave())) return false;
  if (holdsChanges() && !(await askToDiscard())) return false;
  openForms.clear();
  return true;
}

/** Answers whether unsaved changes may be lost. A form inside a page or a panel gives its own name. */
export function askToDiscard(form = shownForm()) {
  return confirmDialog({
    title: translate('confirm.leaveTitle'),
    message: form ? translate('confirm.leaveForm', { values: { form } }) : translate('confirm.leaveMessage'),
    confirmText: translate('confirm.leave'),
    cancelText: translate('confirm.stay'),
    danger: true
  });
}

/** By the name that the user reads above it: of the topmost dialog, else of the page. */
function shownForm() {
  const dialog = [...document.querySelectorAll('[role="dialog"]:has(h2)')].at(-1);
  return (dialog?.querySelector('h2') ?? document.querySelector('h1'))?.textContent?.trim() ?? '';
}

/** Knows whether a form has changed since it was opened, and asks before that is lost. */
export class FormChanges {
  readonly #read: () => unknown;
  #opened = '';

  constructor(read: () => unknown) {
    this.#read = read;
  }

  /** To be called once the form is filled. */
  start() {
    this.#opened = this.written();
  }

  /**
   * For a form that stays open while it is saved: `fill` shows what the service has stored, unless the user has typed
   * on since it was `sent`.
   */
  settle(sent: string, fill: () => void) {
    if (this.written() === sent) {
      fill();
      this.start();
    } else this.#opened = sent;
  }

  exist = () => this.written() !== this.#opened;
  mayBeLost = () => !this.exist() || askToDiscard();

  /** What the form holds now. */
  written() {
    return writtenText(this.#read());
  }
}
